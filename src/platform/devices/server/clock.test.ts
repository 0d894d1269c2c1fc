/*
 * Feeds invented times to a device's clock and compares the minutes that are taken off each. The
 * first table tells them one by one through `clockAhead`, each with the moment at which it is
 * heard; the second tells a whole list at once through `clocksAhead`. What is known of a clock
 * stays in the module and in a collection between calls, so the pairs of a row build on each other
 * and their order counts. The name of a row is also its device, so no two rows may share one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testServer } from '../../testing.ts'
import { clockAhead, clocksAhead } from './clock.ts'

let server: Awaited<ReturnType<typeof testServer>>
// Vitest calls a function that `beforeAll` returns as its cleanup; `void` lets nothing be
// returned.
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const MINUTE = 60_000
/**
 * A fixed moment that is handed over as now, so that no result hangs on when the test runs.
 */
const begun = 1_800_000_000_000

// Each pair is the time told and the moment of hearing, in minutes after `begun`. When summer
// ends, 70 heard at 10 is 60 ahead, but two hours still come off; 73 heard at 13 is 60 ahead
// again, three minutes later, and from then on it is one hour.
test.each([
  ['a clock that is right', [[0, 0]], [0]],
  ['a clock a little ahead, and its repeat', [[4, 0], [4, 3]], [0, 0]], // prettier-ignore
  ['local time in winter, also of what had to wait', [[60, 0], [50, 0]], [60, 60]], // prettier-ignore
  ['local time in summer', [[120, 0.1]], [120]],
  ['a repeat that comes when its time has passed', [[60, 0], [60, 58]], [60, 60]], // prettier-ignore
  ['positions that come one by one after hours of silence', [[60, 0], [63, 3], [120, 300], [121, 300], [360, 301]], [60, 60, 60, 60, 60]], // prettier-ignore
  ['a clock that somebody has set right', [[60, 0], [63, 3], [5, 5], [8, 8]], [60, 60, 60, 0]], // prettier-ignore
  ['a clock set right that tells several times at once', [[200, 0], [203, 3], [10, 20], [20, 20], [30, 40], [40, 40], [41, 41]], [200, 200, 0, 0, 0, 0, 0]], // prettier-ignore
  ['local time of what is kept for a while each time', [[40, 0], [50, 0], [60, 0], [70, 30], [90, 30], [1040, 1000], [1060, 1000]], [40, 50, 60, 60, 60, 60, 60]], // prettier-ignore
  ['a clock set right that sends slowly', [[60, 0], [63, 3], [10, 20], [20, 21], [30, 40], [40, 41], [41, 42]], [60, 60, 0, 0, 0, 0, 0]], // prettier-ignore
  ['a clock ten minutes fast that tells what it kept, one by one', [[15, 15], [20, 15], [25, 15], [30, 30], [35, 30], [40, 30], [45, 45], [50, 45], [55, 45]], [0, 0, 10, 0, 0, 10, 10, 10, 10]], // prettier-ignore
  ['local time when summer ends', [[120, 0], [123, 3], [70, 10], [73, 13]], [120, 120, 120, 60]], // prettier-ignore
  ['a clock six minutes fast', [[6, 0], [6, 0.1], [9, 3], [19, 13]], [6, 6, 6, 6]], // prettier-ignore
  ['one wrong time, also when it is told again', [[1200, 0], [1, 1], [1200, 90], [103, 103]], [1200, 0, 1200, 0]], // prettier-ignore
  ['one wrong time, until it has come', [[1200, 0], [1199, 1199], [1200, 1200]], [1200, 0, 0]], // prettier-ignore
  ['a clock that is twenty hours wrong for a while', [[1200, 0], [1210, 10], [1220, 20], [30, 30]], [1200, 1200, 1200, 0]], // prettier-ignore
  ['a wrong time long before summer', [[1200, 0], [10, 10], [90_060, 90_000]], [1200, 0, 60]], // prettier-ignore
  ['local time of what was told once, and late when that had come', [[60, 0], [111, 61]], [60, 60]], // prettier-ignore
  ['local time with a repeat between', [[60, 0], [60, 1], [62, 2], [2, 2]], [60, 60, 60, 60]], // prettier-ignore
  ['local time told twice within a minute, which may be one fault', [[60, 0], [61, 1], [1, 1]], [60, 60, 0]], // prettier-ignore
  ['the same with older times between', [[60, 0], [50, 0], [61, 1], [1, 1]], [60, 60, 60, 0]], // prettier-ignore
  ['local time of what is kept for a minute each time', [[60, 0], [50, 0], [61.2, 1.2], [51, 1.2], [62.4, 2.4], [2, 2.4]], [60, 60, 60, 60, 60, 60]], // prettier-ignore
  ['local time of what is kept and told from the newest on', [[70, 10], [65, 10], [60, 10], [100, 40], [35, 40]], [60, 60, 60, 60, 60]], // prettier-ignore
  ['local time told from the newest on, every few seconds', [[60, 0], [59.7, 0], [59.4, 0], [63, 3], [3, 3]], [60, 60, 60, 60, 60]], // prettier-ignore
  ['local time, also of what waited longer than a newer message', [[60, 0], [63, 3], [150, 90], [70, 100]], [60, 60, 60, 60]], // prettier-ignore
  ['summer that ends for what is kept for a while', [[121, 1], [124, 4], [70, 30], [80, 30], [90, 30], [100, 60], [110, 60], [120, 60]], [120, 120, 120, 120, 120, 120, 120, 60]], // prettier-ignore
  ['a clock ten minutes fast that tells a little later', [[10, 0], [13, 3], [17, 10], [20, 13]], [10, 10, 10, 10]], // prettier-ignore
  ['a clock set right that tells all ten minutes late', [[60, 0], [63, 3], [0, 10], [3, 13]], [60, 60, 60, 0]], // prettier-ignore
])('%s', (name, told, shifts) => {
  // Must run in order, as `map` does: every call leaves the clock that the next one starts from.
  const found = told.map(
    ([time = 0, now = 0]) => clockAhead(name, begun + time * MINUTE, begun + now * MINUTE) / MINUTE,
  )
  expect(found).toEqual(shifts)
})

// All are heard at `begun`, so no time passes that could confirm a lead. In the first row 50 and
// 60 are both still to come and ten minutes apart, which is enough to take an hour off -10 too. A
// lone 1200 is only doubted, and its neighbours keep their time.
test.each([
  ['local time', [40, 50, 60, 0, -10], [60, 60, 60, 60, 60]],
  ['one wrong time among right ones', [-10, 1200, 0], [0, 1200, 0]],
  ['one time that is hours ahead among right ones', [-10, 300, 0], [0, 300, 0]],
  ['some wrong times before the right ones', [1180, 1190, -10, 0], [1190, 1190, 0, 0]],
])('a list with %s', (name, told, shifts) => {
  // The clock is judged once, by the whole list; the function that comes back only applies the
  // result.
  const ahead = clocksAhead(name, told.map(time => begun + time * MINUTE), begun) // prettier-ignore
  expect(told.map(time => ahead(begun + time * MINUTE) / MINUTE)).toEqual(shifts)
})
