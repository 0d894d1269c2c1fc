import type { Polygon } from 'geojson'
import { expect, test } from 'vitest'
import { bordersOn } from './parallels.ts'
import { zoneOutlines } from './zones.ts'

test('a comb is shown with some of its teeth, and has no zones', () => {
  const teeth = Array.from({ length: 9000 }, (_, i) => [15 + i / 4.5e5, i % 2 ? 49.012 : 49 + (i % 7) / 1e4])
  const comb: Polygon = { type: 'Polygon', coordinates: [[...teeth, [15.02, 48.999], [15, 48.999], teeth[0]!]] }
  const middle = bordersOn(comb, 101)[50]!
  expect(middle.length).toBeGreaterThan(100)
  expect(middle.length).toBeLessThan(1000)
  expect(() => zoneOutlines(comb, longitude => longitude, 3)).toThrow('common.outline.tangled')
})
