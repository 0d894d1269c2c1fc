import type { Polygon, Position } from 'geojson'
import { expect, test } from 'vitest'
import { hectares, JstsFieldHelpers, oturf } from '../../../core/data/geometry/index.ts'
import { dayOfWork, reportAt } from './days.ts'
import { fieldWay, wayOf } from './ways.ts'

const field = (...ring: Position[]): Polygon => ({ type: 'Polygon', coordinates: [[...ring, ring[0]!]] })
const slanting = field([15.6, 49.6], [15.606, 49.602], [15.604, 49.605], [15.598, 49.603])
const bent = field([15.6, 49.6], [15.608, 49.6], [15.608, 49.604], [15.605, 49.604], [15.605, 49.602], [15.6, 49.602])

test.each([
  ['a slanting field', slanting, 6],
  ['a bent field', bent, 6],
  ['a wide implement', slanting, 24],
])('%s is worked nearly whole, and the machine stays on it', (_, land, width) => {
  const worked = JstsFieldHelpers.getBufferGeoJsonFromLineCoords([...fieldWay(land, width).points], width / 2)
  const inside = hectares(oturf.intersect(worked, land)!.geometry)
  expect(inside / hectares(land)).toBeGreaterThan(0.93)
  expect(hectares(worked) / inside).toBeLessThan(1.03)
})

test('a day is one unbroken drive from the yard and back, as fast as machines go', () => {
  const ground = { yard: [15.59, 49.59], fields: [slanting, bent] }
  const habits = { unit: 'one', from: 7, to: 16, width: 6, pace: 10, road: 30 }
  const midnight = new Date(2026, 4, 5).getTime()
  const legs = dayOfWork(habits, ground, midnight)
  const reports = Array.from({ length: 24 * 720 }, (_, i) => reportAt(habits, legs, ground, midnight + i * 5000))
  const placed = reports.flatMap(report => (report?.lat ? [report] : []))
  const steps = placed.slice(1).map((report, i) => {
    const before = placed[i]!
    const { length } = wayOf([before, report].map(({ lng = 0, lat = 0 }) => [lng, lat]))
    return { speed: (length / (report.time.getTime() - before.time.getTime())) * 3600, told: before.speed! }
  })
  expect(Math.max(...steps.map(({ speed }) => speed))).toBeLessThan(32)
  expect(steps.filter(({ told }) => told > 20).length).toBeGreaterThan(20)
  expect(steps.filter(({ told }) => told > 5 && told < 12).length).toBeGreaterThan(2000)
  expect(legs.at(-1)!.to).toBeLessThan(midnight + 16.5 * 3_600_000)
  // the day after comes out alike however often it is asked for
  expect(dayOfWork(habits, ground, midnight)).toEqual(legs)
})
