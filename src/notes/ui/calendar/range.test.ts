/*
 * Checks the calendar's date arithmetic: the range a view loads, where the arrows lead, how far an
 * entry is drawn and how many stand side by side. The cases sit at the edges, such as month ends,
 * leap days and midnight. Dates are built and compared in local time.
 */
import { expect, test } from 'vitest'
import { writeDate } from '../../../core/data/dates.ts'
import { drawnUntil, mostAtOnce, moved, rangeOf } from './range.ts'

const written = (date: Date) => writeDate(date, 'yyyy-MM-dd HH:mm')

test.each([
  // its last day is a Sunday, and the clock changes on it
  ['2024-03-10', 'month', '2024-02-26 00:00', '2024-03-31 23:59'],
  ['2026-03-31', 'week', '2026-02-23 00:00', '2026-04-05 23:59'],
  ['2026-06-01', 'day', '2026-06-01 00:00', '2026-07-05 23:59'],
  ['2026-12-24', 'agenda', '2026-01-01 00:00', '2026-12-31 23:59'],
] as const)('%s by %s', (day, view, from, to) => {
  // Noon without a zone is read as local time. A bare date would be midnight UTC, which is still
  // the day before in zones behind it.
  const range = rangeOf(new Date(`${day}T12:00`), view)
  expect([written(range.from), written(range.to)]).toEqual([from, to])
})

test.each([
  ['2026-03-28', 'day', 1, '2026-03-29'],
  ['2026-03-28', 'week', 1, '2026-04-04'],
  ['2026-03-31', 'month', 1, '2026-04-01'],
  ['2026-03-31', 'month', -1, '2026-02-28'],
  ['2024-02-29', 'agenda', 1, '2025-02-28'],
] as const)('from %s by %s %i', (day, view, by, there) => {
  expect(writeDate(moved(new Date(`${day}T12:00`), view, by), 'yyyy-MM-dd')).toBe(there)
})

/**
 * Month 3 is April. Hours past 23 run on: at(26) is 2:00 on the 2nd, at(48) midnight as the 3rd
 * begins.
 */
const at = (hour: number, minute = 0) => new Date(2026, 3, 1, hour, minute)

test.each([
  ['as long as it takes', at(8), at(12), true, '2026-04-01 12:00'],
  ['without an end of its own a line', at(8), at(8), true, '2026-04-01 08:30'],
  ['late in the evening no further than its day', at(23, 50), at(23, 50), true, '2026-04-01 23:59'],
  ['to midnight', at(20), at(24), true, '2026-04-01 23:59'],
  ['through the night', at(20), at(26), true, '2026-04-02 02:00'],
  ['a day without hours', at(0), at(0), false, '2026-04-01 00:00'],
  ['days that end at midnight', at(0), at(48), false, '2026-04-02 23:59'],
] as const)('drawn %s', (_, start, end, timed, until) => {
  expect(written(drawnUntil(start, end, timed))).toBe(until)
})

test('work that ends as other work begins stands in its place, and work without an end beside other such work', () => {
  const work = (from: number, to: number) => ({ start: at(from), until: drawnUntil(at(from), at(to), true) })
  // At 8:00 one ends before two begin, at 9:00 one ends before one begins, so the count never
  // passes 2.
  expect(mostAtOnce([work(6, 8), work(8, 10), work(9, 12), work(8, 9)])).toBe(2)
  // Each is drawn until 10:30, the shortest length, and so all six overlap.
  expect(mostAtOnce(Array.from({ length: 6 }, () => work(10, 10)))).toBe(6)
  expect(mostAtOnce([])).toBe(0)
})
