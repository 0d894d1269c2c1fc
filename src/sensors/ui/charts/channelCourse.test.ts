import { expect, test, vi } from 'vitest'
import { type ChartPoint, pointsOf, thinned, withGaps } from './channelCourse.ts'

vi.mock('../../../widgets/offers.ts', () => ({}))

const HOUR = 3_600_000
const record = (hour: number, data: object, rest = {}) =>
  ({ _id: '', addr: '', date: new Date(hour * HOUR), data, ...rest }) as never

test('values stand in the unit that people know, each with its extremes', () => {
  const records = [
    record(
      1,
      { pressure: 97_312, min_pressure: 97_000, max_pressure: 97_500, soil1: { temp: 8.5 } },
      { min_temp1: -1, max_temp1: 4, rain: { volumeMm: 0 } },
    ),
    record(2, { temp1: 0 }),
  ]
  const found = (channel: string) => pointsOf(records, channel).map(({ mean, min, max }) => [mean, min, max])
  expect(found('pressure')[0]).toEqual([973.12, 970, 975])
  expect(found('tempSoil1')[0]![0]).toBe(8.5)
  expect(found('temp1')).toEqual([
    [undefined, -1, 4],
    [0, undefined, undefined],
  ])
  expect(found('rainVolume')[0]![0]).toBe(0)
})

test('a pause breaks the line, and the clock change does not', () => {
  const at = (...times: number[]) => times.map(hour => ({ time: hour * HOUR, mean: 1 }))
  const breaks = (points: ReturnType<typeof at>, aggType: 'all' | 'hourly' | 'daily') =>
    withGaps(points, aggType).filter(({ mean }) => mean === undefined).length
  expect([
    breaks(at(1, 2, 3, 9, 10), 'hourly'),
    breaks(at(0, 24, 49, 73), 'daily'),
    breaks(at(1, 1.25, 1.5, 1.75, 4), 'all'),
    // once an hour, then each quarter of one
    breaks(at(1, 2, 3, 4, 5, 6, 7, 7.25, 7.5, 7.75, 8, 8.25, 8.5), 'all'),
  ]).toEqual([1, 0, 1, 0])
})

test('a long line is drawn with few points, and shows each peak and each gap', () => {
  const points: ChartPoint[] = Array.from({ length: 30_000 }, (_, i) => ({
    time: i * HOUR,
    mean: Math.sin(i),
    min: -2,
    max: 2,
  }))
  points[7001] = { time: 7001 * HOUR, mean: 40, min: 39, max: 41 }
  points[7005] = { time: 7005 * HOUR, mean: 1, min: -50, max: 2 }
  for (let i = 9001; i < 9060; i++) points[i] = { time: i * HOUR }
  const shown = thinned(points)
  expect(shown.length).toBeLessThan(6000)
  expect(shown).toEqual(expect.arrayContaining([points[7001], points[7005]]))
  expect(shown.filter(({ mean }) => mean === undefined).length).toBeGreaterThan(0)
  expect(shown).toEqual([...shown].sort((one, other) => one.time - other.time))
})

test('a steady line of a station that is often silent for a moment is drawn', () => {
  const points: ChartPoint[] = Array.from({ length: 30_000 }, (_, i) => ({
    time: i * HOUR,
    mean: i % 6 ? 70 : undefined,
  }))
  expect(thinned(points).filter(({ mean }, i) => mean === undefined && i)).toEqual([])
})
