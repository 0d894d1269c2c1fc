/*
 * Tests the detection of work from single moments up to finished works. A day written as a short
 * script is turned into visits by the same function that follows a real machine, and the works
 * found in them are read back as short text in minutes. Further tables look at how often a field
 * was visited, at small fields that a callback accepts, and at what may still change while the day
 * goes on.
 */
import { expect, test } from 'vitest'
import { follow, type Visit } from './visits.ts'
import { isOver, type Limits, openSince, worksOf } from './works.ts'

/**
 * These are seconds, while visits are in milliseconds. A field may rest for 20 minutes and a ride
 * for 3, the same 3 minutes that are given to `follow` below.
 */
const limits: Limits = {
  only_transports: false,
  scout_min_activity_time: 600,
  scout_min_transport_time: 120,
  new_activity_break_time: 1200,
  new_track_break_time: 180,
}
const MINUTE = 60_000

/** Minutes spent on the fields A and B, just beside A (a), on the road (-) or standing (.), told every 20 s at 6 km/h. */
function driven(day: string): Visit[] {
  const visits: Visit[] = []
  let lng = 15
  let time = 0
  for (const [, minutes, where] of day.matchAll(/(\d+)([ABa.-])/g)) {
    // Time runs on from piece to piece, so in `5- 60A` the field begins at minute 5. The last
    // moment of a piece lies 20 s before its end, which the rounding to minutes hides later.
    for (const end = time + Number(minutes) * MINUTE; time < end; time += 20_000) {
      const speed = where === '.' ? 0 : 6
      // At 6 km/h, 20 s make about 33 m, and so does 6 / 13 000 of a degree of longitude at this
      // latitude. Speed and distance must agree, as rides shorter than 300 m are dropped.
      lng += speed / 13_000
      follow(
        visits,
        { time, lat: 49.6, lng, speed },
        () => (where === 'A' || where === 'B' ? where : undefined),
        180_000,
        () => (where === 'a' ? 'A' : undefined),
      )
    }
  }
  return visits
}

test.each<[string, string, string, Partial<Limits>?]>([
  ['a ride to a field, work there, and home', '5- 60A 10-', 'ride 0-5, A 5-65, ride 65-75'],
  ['turns outside the field, and a lunch, belong to the work', '20A 1- 20A 15. 30A', 'A 0-86'],
  ['a longer break ends it', '20A 25. 30A', 'A 0-20, A 45-75'],
  ['a machine that may rest for hours', '20A 200. 20A', 'A 0-240', { new_activity_break_time: 14_400 }],
  [
    'the same, that crosses its field again on the way to another',
    '20A 200. 1A 20B 200. 1A 20B',
    'A 0-20, B 221-462',
    { new_activity_break_time: 14_400 },
  ],
  [
    'the same, home across the field that was worked before lunch',
    '60A 40. 60B 2A 5-',
    'A 0-60, B 100-160, ride 160-167',
    { new_activity_break_time: 7200 },
  ],
  ['the same, home across it from a small one', '60A 14B 2A 5-', 'A 0-60, B 60-74, ride 74-81'],
  [
    'the same, that does the last corner after a long rest',
    '40A 200. 8A',
    'A 0-248',
    { new_activity_break_time: 14_400 },
  ],
  ['to and fro between two fields is one work', '15A 15B 15A', 'A+B 0-45'],
  ['one field after the other are two', '30A 2- 30B', 'A 0-30, B 32-62'],
  ['across a field on the way', '5- 2A 5-', 'ride 0-12'],
  [
    'loads that are carried from a field',
    '8- 2A 12. 8- 2A 12. 8- 2A 12. 8- 2A 12. 8- 2A 12. 8- 2A',
    'ride 0-10, ride 22-32, ride 44-54, ride 66-76, ride 88-98, ride 110-120',
  ],
  [
    'the first and the last round beside an outline that is too small',
    '5- 6a 30A 4a 5-',
    'ride 0-5, A 5-45, ride 45-50',
  ],
  ['along a field that is not worked', '5- 15a 5-', 'ride 0-25'],
  ['moved about in the yard', '1- 10. 1-', ''],
  ['a machine that only carries things', '5- 60A 5-', 'ride 0-70', { only_transports: true }],
  ['a farm that wants short work too', '5A', 'A 0-5', { scout_min_activity_time: 120 }],
])('%s', (_, day, expected, own = {}) => {
  const works = worksOf(driven(day), { ...limits, ...own })
  const minutes = (time: number) => Math.round(time / MINUTE)
  const told = works.map(({ from, to, fields }) => {
    const what = fields.map(field => field.id).join('+') || 'ride'
    return `${what} ${minutes(from)}-${minutes(to)}`
  })
  expect(told.join(', ')).toBe(expected)
})

// In the first case each minute on A is only 40 s of driving, less than the 180 s needed to add it
// to the work, so A keeps one visit. In the second the 10 minutes away are more than 3, which
// makes a second visit, but less than 20, so it is one work.
test.each([
  ['turns on the field beside', `30A 2- ${'4B 1A '.repeat(10)}`, 'A 1, B 1'],
  ['back in the afternoon', '20A 10- 15A', 'A 2'],
])('how often a machine comes to a field: %s', (_, day, expected) => {
  const fields = worksOf(driven(day), limits).flatMap(work => work.fields)
  expect(fields.map(({ id, visits }) => `${id} ${visits.length}`).join(', ')).toBe(expected)
})

test.each([
  ['most of it with a wide sprayer', '3- 6A 3-', {}, 'A'],
  ['a part of it', '3- 4A 3-', {}, ''],
  ['most of it, but less than the farmer wants to be told of', '3- 6A 3-', { scout_min_activity_time: 900 }, ''],
])('a small field is proposed by how much of it was worked: %s', (_, day, own, fields) => {
  // The callback accepts more than 500 m. Six minutes on the field make about 600 m and four about
  // 400 m. With a least time other than the usual 600 s it is not asked at all.
  const works = worksOf(driven(day), { ...limits, ...own }, ({ metres }) => metres * 24 > 12_000)
  expect(works.flatMap(work => work.fields.map(field => field.id)).join()).toBe(fields)
})

// Work on A ends near minute 65 and stays open for 20 minutes: at 80 everything since minute 5 may
// change, at 90 only what comes from now on. A ride too short to be told still holds its beginning
// open.
test.each([
  ['the machine works', '5- 60A', 65, 'open', 5],
  ['it had its lunch', '5- 60A', 80, 'open', 5],
  ['it has gone', '5- 60A', 90, 'over', 90],
  ['it is on its way home, and may yet come back', '5- 60A 10-', 75, 'open', 5],
  ['a ride that has only begun', '1-', 1, '', 0],
])('what may still change while %s', (_, day, now, state, since) => {
  const visits = driven(day)
  const works = worksOf(visits, limits)
  const onField = works.find(work => work.fields.length)
  expect(onField ? (isOver(onField, visits, limits, now * MINUTE) ? 'over' : 'open') : '').toBe(state)
  expect(openSince(visits, works, limits, now * MINUTE) / MINUTE).toBeCloseTo(since, 0)
})
