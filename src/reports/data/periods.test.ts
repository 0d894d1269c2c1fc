/*
 * Checks that periodOf keeps both ends within the bounds of ALWAYS, so that a mistyped year
 * becomes the nearest bound.
 */
import { expect, test } from 'vitest'
import { periodOf } from './periods.ts'

test.each([
  ['2026-01-01T00:00', '2026-12-31T23:59', '2026-01-01 2026-12-31'],
  // a slip of the finger
  ['2026-01-01T00:00', '+020266-12-31T23:59', '2026-01-01 2999-12-31'],
  ['0026-01-01T00:00', '2026-12-31T23:59', '1970-01-01 2026-12-31'],
])('from %s to %s are the days %s', (from, to, days) => {
  const period = periodOf({ from: new Date(from), to: new Date(to) })
  expect(`${period.from} ${period.to}`).toBe(days)
})
