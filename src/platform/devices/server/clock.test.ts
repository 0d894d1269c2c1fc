import { expect, test } from 'vitest'
import { clockAhead } from './clock.ts'

const MINUTE = 60_000

test.each([
  ['a clock that is right', [[0, 0]], [0]],
  ['a clock a little ahead, and its repeat', [[4, 0], [4, 3]], [0, 0]], // prettier-ignore
  ['local time in winter, also of what had to wait', [[60, 0], [50, 0]], [60, 60]], // prettier-ignore
  ['local time in summer', [[120, 0.1]], [120]],
  ['a repeat that comes when its time has passed', [[60, 0], [60, 58]], [60, 60]], // prettier-ignore
])('%s', (name, told, shifts) => {
  const begun = 1_800_000_000_000
  const found = told.map(
    ([time = 0, now = 0]) => clockAhead(name, begun + time * MINUTE, begun + now * MINUTE) / MINUTE,
  )
  expect(found).toEqual(shifts)
})
