/*
 * Checks the next date of something repeated and the list of dates due up to a day. Both count
 * from the first date, not from the previous one, so a short month doesn't shift those after it.
 * The instant after which one asks is itself excluded, while the day by which things are due is
 * included.
 */
import { expect, test } from 'vitest'
import { writeDate } from './dates.ts'
import { dueDates, nextDate } from './repetition.ts'

/**
 * Without a zone the text is read as local time, which the rows about the clock's change rely on.
 */
const at = (text: string) => new Date(`${text}:00`)

// "once" is no known repetition, so its date counts a single time, and an empty text stands for no
// next date.
test.each([
  ['once', '2026-03-05T08:00', '2026-03-04T08:00', '05.03.2026 08:00'],
  ['once', '2026-03-05T08:00', '2026-03-05T08:00', ''],
  // the hour stays the same across the clock's change
  ['daily', '2026-03-01T08:00', '2026-03-28T12:00', '29.03.2026 08:00'],
  ['weekly', '2026-03-05T08:00', '2026-03-05T08:00', '12.03.2026 08:00'],
  ['monthly', '2026-01-31T08:00', '2026-01-31T08:00', '28.02.2026 08:00'],
  ['monthly', '2026-01-31T08:00', '2026-02-28T08:00', '31.03.2026 08:00'],
  ['monthly', '2000-01-31T08:00', '2028-02-01T08:00', '29.02.2028 08:00'],
  ['quarterly', '2020-06-15T08:00', '2026-02-01T08:00', '15.03.2026 08:00'],
  ['semi-annually', '2020-08-15T08:00', '2026-03-01T08:00', '15.08.2026 08:00'],
  ['yearly', '2024-02-29T08:00', '2026-03-01T08:00', '28.02.2027 08:00'],
  ['yearly', '2030-02-28T08:00', '2026-03-01T08:00', '28.02.2030 08:00'],
])('%s from %s, after %s', (repeats, first, after, next) => {
  expect(writeDate(nextDate(at(first), repeats, at(after)), 'dd.MM.yyyy HH:mm')).toBe(next)
})

const day = (text: string) => new Date(`${text}T08:00:00`)

// An undefined third value sets no lower bound, so the first date itself can be due.
test.each<[string, string, string | undefined, string, string[]]>([
  ['no_repeat', '2024-05-10', undefined, '2024-05-09', []],
  ['no_repeat', '2024-05-10', undefined, '2024-06-01', ['2024-05-10']],
  ['no_repeat', '2024-05-10', '2024-05-10', '2024-06-01', []],
  ['daily', '2024-03-30', '2024-03-30', '2024-04-01', ['2024-03-31', '2024-04-01']], // the clock changes between them
  ['weekly', '2024-05-01', '2024-05-08', '2024-05-23', ['2024-05-15', '2024-05-22']],
  ['monthly', '2024-01-31', undefined, '2024-04-30', ['2024-01-31', '2024-02-29', '2024-03-31', '2024-04-30']],
  ['yearly', '2024-02-29', '2024-02-29', '2028-03-01', ['2025-02-28', '2026-02-28', '2027-02-28', '2028-02-29']],
  ['custom', '2024-05-10', '2024-05-10', '2024-06-01', []],
])('%s from %s, booked to %s, by %s', (repeat_type, date, after, by, due) => {
  expect(dueDates(day(date), repeat_type, after ? day(after) : undefined, day(by))).toEqual(due.map(day))
})

test('a first date with a slip in the year does not flood the store', () => {
  // Counting runs back from the last day and stops at MOST_AT_ONCE, so the newest dates are the
  // ones kept.
  expect(dueDates(day('0204-05-10'), 'daily', undefined, day('2024-05-10'))).toHaveLength(400)
})
