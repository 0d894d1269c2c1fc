import { expect, test } from 'vitest'
import { writeDate } from '../../../core/data/dates.ts'
import { mostAtOnce, moved, rangeOf } from './range.ts'

const written = (date: Date) => writeDate(date, 'yyyy-MM-dd HH:mm')

test.each([
  // its last day is a Sunday, and the clock changes on it
  ['2024-03-10', 'month', '2024-02-26 00:00', '2024-03-31 23:59'],
  ['2026-03-31', 'week', '2026-02-23 00:00', '2026-04-05 23:59'],
  ['2026-06-01', 'day', '2026-06-01 00:00', '2026-07-05 23:59'],
  ['2026-12-24', 'agenda', '2026-01-01 00:00', '2026-12-31 23:59'],
] as const)('%s by %s', (day, view, from, to) => {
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

test('work that ends as other work begins stands in its place', () => {
  const hours = (from: number, to: number) => ({ start: new Date(2026, 3, 1, from), end: new Date(2026, 3, 1, to) })
  expect(mostAtOnce([hours(6, 8), hours(8, 10), hours(9, 12), hours(8, 9)])).toBe(2)
  expect(mostAtOnce([])).toBe(0)
})
