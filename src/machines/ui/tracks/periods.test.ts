/*
 * Turns each name into its range at a fixed moment and back again, so `rangeOf` and `periodOf`
 * have to agree.
 */
import { expect, test } from 'vitest'
import { type TracksPeriod, periodOf, rangeOf } from './periods.ts'

// the day after clocks have gone forward
const now = new Date('2026-03-30T06:30:20.500Z')

// The expected times belong to a zone one hour ahead of UTC in winter and two in summer. Yesterday
// lasts only 23 hours here, so going back by 24 hours would miss where a day starts.
test.each<[TracksPeriod, string, string]>([
  ['today', '2026-03-29T22:00:00.000Z', '2026-03-30T21:59:59.999Z'],
  ['yesterday', '2026-03-28T23:00:00.000Z', '2026-03-29T21:59:59.999Z'],
  ['last24h', '2026-03-29T06:30:00.000Z', '2026-03-30T06:30:59.999Z'],
  ['last7days', '2026-03-22T23:00:00.000Z', '2026-03-30T06:30:59.999Z'],
])('%s is known by its range', (period, from, to) => {
  const range = rangeOf(period, now)
  expect(range).toEqual({ fromDate: new Date(from), toDate: new Date(to) })
  expect(periodOf(range, now)).toBe(period)
  expect(periodOf({ ...range, toDate: new Date(range.toDate.getTime() - 60_000) }, now)).toBeUndefined()
})

test('a period that ends now is another one a minute later', () => {
  const range = rangeOf('last24h', now)
  expect(periodOf(range, new Date(now.getTime() + 30_000))).toBe('last24h')
  expect(periodOf(range, new Date(now.getTime() + 60_000))).toBeUndefined()
})
