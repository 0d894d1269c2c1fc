/*
 * Checks where a note stands to its due date and which filters let it through. Every check is
 * given the same fixed moment, so the results don't depend on when the tests run.
 */
import { expect, test } from 'vitest'
import { dueFilters, dueState, noFilter, passes } from './due.ts'
import type { Note } from './notes.ts'

const [NOW, DAY] = [Date.UTC(2026, 3, 23, 10), 86_400_000]
/**
 * The time left is in milliseconds from NOW, negative when the date has passed; undefined leaves
 * the note without a date.
 */
const note = (left: number | undefined, completed?: boolean) =>
  ({ title: 'Olej', labels: ['a'], completed, ...(left !== undefined && { dueDate: new Date(NOW + left) }) }) as Note

// The edges matter: exactly one day left is still soon, one millisecond more is later. With
// nothing left a note is soon, yet neither expired nor due within any number of days.
test.each([
  [note(DAY), 'soon', 'due-in-1-day due-in-7-days due-in-31-days due-date-uncompleted'],
  [note(DAY + 1), 'later', 'due-in-7-days due-in-31-days due-date-uncompleted'],
  [note(0), 'soon', 'due-date-uncompleted'],
  [note(-1), 'late', 'due-date-expired due-date-uncompleted'],
  [note(-1, true), 'done', 'due-date-completed'],
  [note(undefined, true), 'done', 'no-due-date due-date-completed'],
])('%# a note stands to its date', (given, state, filters) => {
  expect(dueState(given, NOW)).toBe(state)
  const passed = dueFilters.filter(dueDateFilter => passes(given, { ...noFilter(), dueDateFilter }, NOW))
  expect(passed.join(' ')).toBe(filters)
})

// Accents and case don't count in titles, and one matching label is enough.
test('a filter asks for all that is set', () => {
  const shown = (filter: object) => passes(note(1), { ...noFilter(), ...filter }, NOW)
  expect([{}, { titleFilter: 'ÓL' }, { labelFilter: ['b', 'a'] }].map(shown)).toEqual([true, true, true])
  expect([{ titleFilter: 'x' }, { labelFilter: ['b'] }].map(shown)).toEqual([false, false])
})
