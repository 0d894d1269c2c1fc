/*
 * Checks the simulated machines in three steps: the way over one field, one day of reports, and
 * the works recognised from such reports. The first test measures the ground that fieldWay covers.
 * The others build legs with dayOfWork and ask reportAt for one moment after another, with the
 * time handed in. The last also sends the positions, slightly displaced, through follow and
 * worksOf, so the simulator and the detection are held to each other.
 */
import type { Polygon, Position } from 'geojson'
import { expect, test } from 'vitest'
import { hectares, JstsFieldHelpers, oturf } from '../../../core/data/geometry/index.ts'
import { follow, type Visit } from '../../data/detection/visits.ts'
import { worksOf } from '../../data/detection/works.ts'
import { chance, dayOfWork, reportAt } from './days.ts'
import { fieldWay, wayOf } from './ways.ts'

/**
 * A GeoJSON ring must end where it begins, so the first corner is added again at the end.
 */
const field = (...ring: Position[]): Polygon => ({ type: 'Polygon', coordinates: [[...ring, ring[0]!]] })
const slanting = field([15.6, 49.6], [15.606, 49.602], [15.604, 49.605], [15.598, 49.603])
const bent = field([15.6, 49.6], [15.608, 49.6], [15.608, 49.604], [15.605, 49.604], [15.605, 49.602], [15.6, 49.602])

test.each([
  ['a slanting field', slanting, 6],
  ['a bent field', bent, 6],
  ['a wide implement', slanting, 24],
])('%s is worked nearly whole, and the machine stays on it', (_, land, width) => {
  // Half a width to either side of the driven line is the ground that the implement covers.
  const worked = JstsFieldHelpers.getBufferGeoJsonFromLineCoords([...fieldWay(land, width).points], width / 2)
  const inside = hectares(oturf.intersect(worked, land)!.geometry)
  expect(inside / hectares(land)).toBeGreaterThan(0.93)
  // What is covered beyond the boundary may be at most 3% of what is covered within it.
  expect(hectares(worked) / inside).toBeLessThan(1.03)
})

test('a day is one unbroken drive from the yard and back, as fast as machines go', () => {
  const ground = { yard: [15.59, 49.59], fields: [slanting, bent] }
  const habits = { unit: 'one', from: 7, to: 16, width: 6, pace: 10, road: 30 }
  const midnight = new Date(2026, 4, 5).getTime()
  const legs = dayOfWork(habits, ground, midnight)
  // 24 × 720 moments of five seconds make a whole day. Five seconds is also the step of a moving
  // unit, and the longer steps are multiples of it, so no report is passed over.
  const reports = Array.from({ length: 24 * 720 }, (_, i) => reportAt(habits, legs, ground, midnight + i * 5000))
  const placed = reports.flatMap(report => (report?.lat ? [report] : []))
  const steps = placed.slice(1).map((report, i) => {
    const before = placed[i]!
    // Metres per millisecond times 3600 are km/h: 50 m in 5000 ms make 36.
    const { length } = wayOf([before, report].map(({ lng = 0, lat = 0 }) => [lng, lat]))
    return { speed: (length / (report.time.getTime() - before.time.getTime())) * 3600, told: before.speed! }
  })
  expect(Math.max(...steps.map(({ speed }) => speed))).toBeLessThan(32)
  expect(steps.filter(({ told }) => told > 20).length).toBeGreaterThan(20)
  // 2000 reports of five seconds are about 2.8 hours at working speed.
  expect(steps.filter(({ told }) => told > 5 && told < 12).length).toBeGreaterThan(2000)
  // The last ride home has no time limit, so the day may run past 16:00, here by less than half an
  // hour.
  expect(legs.at(-1)!.to).toBeLessThan(midnight + 16.5 * 3_600_000)
  // the day after comes out alike however often it is asked for
  expect(dayOfWork(habits, ground, midnight)).toEqual(legs)
})

/** Some 1 to 24 ha, a few hundred metres from each other. */
const farm = Array.from({ length: 12 }, (_, i) => {
  const [west, south] = [15.58 + (i % 4) * 0.012, 49.58 + Math.floor(i / 4) * 0.009]
  // The largest field is 0.0086 by 0.0042 degrees, less than the spacing of 0.012 by 0.009, so no
  // two overlap.
  const [width, height] = [0.0014 + (i % 5) * 0.0018, 0.001 + (i % 3) * 0.0016]
  return field([west, south], [west + width, south], [west + width, south + height], [west, south + height])
})
/**
 * Two chances less one lie between -1 and 1, mostly near 0; in latitude that is at most about 4.5
 * m.
 */
const off = (text: string) => (chance(text) + chance(`${text}'`) - 1) * 0.00004

test.each([
  ['a plough', { from: 6.5, to: 18, width: 2.4, pace: 7.5, road: 38 }, 8],
  ['a spreader', { from: 7, to: 12, width: 24, pace: 11, road: 28 }, 2],
  ['a loader', { from: 7, to: 11, road: 18 }, 0],
  ['a lorry', { from: 6, to: 16, road: 52, market: 11 }, 0],
])('the day of %s is told as a few rides and long work, though its unit is metres off', (unit, hours, least) => {
  const ground = { yard: [15.6, 49.592], fields: farm }
  const habits = { unit, ...hours }
  const midnight = new Date(2026, 4, 5).getTime()
  const legs = dayOfWork(habits, ground, midnight)
  const visits: Visit[] = []
  for (let time = midnight; time < midnight + 24 * 3_600_000; time += 5000) {
    const { lat, lng, speed } = reportAt(habits, legs, ground, time) ?? {}
    if (lat === undefined || lng === undefined) continue
    const seen = { time, lat: lat + off(`lat ${time}`), lng: lng + off(`lng ${time}`), speed }
    // Outside the fields the index is -1. Field 0 is a real one, so the test must be for less than
    // 0.
    const fieldAt = (place: Position) => farm.findIndex(land => oturf.booleanPointInPolygon(place, land))
    follow(visits, seen, place => (fieldAt(place) < 0 ? undefined : `${fieldAt(place)}`), 180_000)
  }
  const works = worksOf(visits, {
    only_transports: !('width' in hours),
    scout_min_activity_time: 600,
    scout_min_transport_time: 120,
    new_activity_break_time: 1200,
    new_track_break_time: 180,
  })
  const onFields = works.filter(work => work.fields.length)
  expect(works.length).toBeGreaterThan(1)
  expect(works.length - onFields.length).toBeLessThanOrEqual(10)
  // As many different fields as works means that no field was split into two works.
  expect(new Set(onFields.map(work => work.fields[0]!.id)).size).toBe(onFields.length)
  expect(onFields.reduce((sum, { from, to }) => sum + to - from, 0) / 3_600_000).toBeGreaterThanOrEqual(least)
})
