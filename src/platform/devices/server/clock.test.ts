import { afterAll, beforeAll, expect, test } from 'vitest'
import { testServer } from '../../testing.ts'
import { clockAhead, clocksAhead } from './clock.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const MINUTE = 60_000
const begun = 1_800_000_000_000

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
  ['one wrong time, also when it is told again', [[1200, 0], [1, 1], [1200, 2], [13, 13]], [1200, 0, 1200, 0]], // prettier-ignore
  ['one wrong time, until it has come', [[1200, 0], [1199, 1199], [1200, 1200]], [1200, 0, 0]], // prettier-ignore
  ['a clock that is twenty hours wrong for a while', [[1200, 0], [1210, 10], [1220, 20], [30, 30]], [1200, 1200, 1200, 0]], // prettier-ignore
  ['a wrong time long before summer', [[1200, 0], [10, 10], [90_060, 90_000]], [1200, 0, 60]], // prettier-ignore
])('%s', (name, told, shifts) => {
  const found = told.map(
    ([time = 0, now = 0]) => clockAhead(name, begun + time * MINUTE, begun + now * MINUTE) / MINUTE,
  )
  expect(found).toEqual(shifts)
})

test.each([
  ['local time', [40, 50, 60, 0, -10], [60, 60, 60, 60, 60]],
  ['one wrong time among right ones', [-10, 1200, 0], [0, 1200, 0]],
  ['some wrong times before the right ones', [1180, 1190, -10, 0], [1190, 1190, 0, 0]],
])('a list with %s', (name, told, shifts) => {
  const ahead = clocksAhead(name, told.map(time => begun + time * MINUTE), begun) // prettier-ignore
  expect(told.map(time => ahead(begun + time * MINUTE) / MINUTE)).toEqual(shifts)
})
