/*
 * Checks which days a rule still has to be booked, given its first date, the day it was last
 * booked to and the day to book up to.
 */
import { expect, test } from 'vitest'
import { dueDates } from './storeScheduledMoveRules.ts'
import type { RepeatType } from './tables/types.ts'

/**
 * Without an offset the text is read as local time, so the cases follow the clock of the machine.
 */
const day = (text: string) => new Date(`${text}T08:00:00`)

test.each<[RepeatType, string, string | undefined, string, string[]]>([
  ['no_repeat', '2024-05-10', undefined, '2024-05-09', []],
  ['no_repeat', '2024-05-10', undefined, '2024-06-01', ['2024-05-10']],
  ['no_repeat', '2024-05-10', '2024-05-10', '2024-06-01', []],
  ['daily', '2024-03-30', '2024-03-30', '2024-04-01', ['2024-03-31', '2024-04-01']], // the clock changes between them
  ['weekly', '2024-05-01', '2024-05-08', '2024-05-23', ['2024-05-15', '2024-05-22']],
  ['monthly', '2024-01-31', undefined, '2024-04-30', ['2024-01-31', '2024-02-29', '2024-03-31', '2024-04-30']],
  ['yearly', '2024-02-29', '2024-02-29', '2028-03-01', ['2025-02-28', '2026-02-28', '2027-02-28', '2028-02-29']],
  ['custom', '2024-05-10', '2024-05-10', '2024-06-01', []],
])('%s from %s, booked to %s, by %s', (repeat_type, date, after, by, due) => {
  // The day booked to is left out and the last day is included. The monthly case returns to 31
  // March after 29 February, so a short month doesn't shift later ones.
  expect(dueDates({ date: day(date), repeat_type }, after ? day(after) : undefined, day(by))).toEqual(due.map(day))
})

test('a first date with a slip in the year does not flood the store', () => {
  // Daily from the year 204 would be over 600,000 dates; the list ends at 400.
  expect(dueDates({ date: day('0204-05-10'), repeat_type: 'daily' }, undefined, day('2024-05-10'))).toHaveLength(400)
})
