import { afterAll, beforeAll, expect, test } from 'vitest'
import { testServer } from '../../testing.ts'
import { clockAhead } from './clock.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const MINUTE = 60_000

test.each([
  ['a clock that is right', [[0, 0]], [0]],
  ['a clock a little ahead, and its repeat', [[4, 0], [4, 3]], [0, 0]], // prettier-ignore
  ['local time in winter, also of what had to wait', [[60, 0], [50, 0]], [60, 60]], // prettier-ignore
  ['local time in summer', [[120, 0.1]], [120]],
  ['a repeat that comes when its time has passed', [[60, 0], [60, 58]], [60, 60]], // prettier-ignore
  ['positions that come one by one after hours of silence', [[60, 0], [120, 300], [121, 300], [360, 301]], [60, 60, 60, 60]], // prettier-ignore
  ['a clock that somebody has set right', [[60, 0], [10, 10], [13, 13]], [60, 60, 0]], // prettier-ignore
  ['local time when summer ends', [[120, 0], [70, 10], [73, 13]], [120, 120, 60]], // prettier-ignore
  ['a clock ten minutes fast', [[10, 0], [13, 3]], [60, 10]], // prettier-ignore
])('%s', (name, told, shifts) => {
  const begun = 1_800_000_000_000
  const found = told.map(
    ([time = 0, now = 0]) => clockAhead(name, begun + time * MINUTE, begun + now * MINUTE) / MINUTE,
  )
  expect(found).toEqual(shifts)
})
