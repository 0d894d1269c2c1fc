/*
 * Tests aerialView with one small four-cornered field: its size and middle in the picture, the
 * cover by photographs, and a corner without a latitude. The SVG path is turned back into numbers,
 * so the tests measure what would really be drawn.
 */
import { expect, test, vi } from 'vitest'
import { type AerialLand, aerialView } from './aerialView.ts'

const land = (...positions: number[][]): AerialLand => ({
  polygon: { type: 'Polygon', coordinates: [positions] },
})
const field = land([15.75, 49.6], [15.756, 49.6], [15.756, 49.604], [15.75, 49.604], [15.75, 49.6])
/**
 * Takes off the M and the Z and splits at L, which works for a path of one ring only.
 */
const corners = (path: string) =>
  path
    .slice(1, -1)
    .split('L')
    .map(corner => corner.split(' ').map(Number) as [number, number])
const extent = (values: number[]) => Math.max(...values) - Math.min(...values)

test('one level farther out, the field takes half of the picture and lies in its middle', () => {
  const places = corners(aerialView([field], 250, 250, 1).shapes[0]!.path)
  const [across, down] = [places.map(([x]) => x), places.map(([, y]) => y)]
  // Each level halves the size, so with `zoomOut` 1 the longer side takes 250 / 2 = 125. Precision
  // 0 allows a difference below 0.5, which leaves room for the path's one decimal.
  expect(Math.max(extent(across), extent(down))).toBeCloseTo(125, 0)
  expect((Math.min(...across) + Math.max(...across)) / 2).toBeCloseTo(125, 0)
  expect((Math.min(...down) + Math.max(...down)) / 2).toBeCloseTo(125, 0)
  // the north is above
  expect(places[0]![1]).toBeGreaterThan(places[2]![1])
})

test('photographs cover the whole picture without a gap', () => {
  const { tiles } = aerialView([field], 240, 160)
  const [first] = tiles
  expect(Math.min(...tiles.map(({ x }) => x))).toBeLessThanOrEqual(0)
  expect(Math.min(...tiles.map(({ y }) => y))).toBeLessThanOrEqual(0)
  expect(Math.max(...tiles.map(({ x, size }) => x + size))).toBeGreaterThanOrEqual(240)
  expect(Math.max(...tiles.map(({ y, size }) => y + size))).toBeGreaterThanOrEqual(160)
  // of Vysočina, where the field lies: column and row from the usual formula of web maps
  const [level, row, column] = first!.address.split('/').slice(-3).map(Number) as [number, number, number]
  const latitude = (49.602 * Math.PI) / 180
  // The nearest whole level differs from the exact zoom, and the first tile is the top left one,
  // so a few columns are allowed.
  expect(Math.abs(column - ((15.753 + 180) / 360) * 2 ** level)).toBeLessThan(3)
  expect(Math.abs(row - ((1 - Math.asinh(Math.tan(latitude)) / Math.PI) / 2) * 2 ** level)).toBeLessThan(3)
})

test('a spoilt corner is left out and the rest is drawn', () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  const spoilt = land([15.75, 49.6], [15.756], [15.756, 49.604], [15.75, 49.604])
  expect(corners(aerialView([spoilt], 250, 250).shapes[0]!.path)).toHaveLength(3)
  expect(warned).toHaveBeenCalledOnce()
  warned.mockRestore()
})
