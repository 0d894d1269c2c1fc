/*
 * Checks the four states of an inspection against one fixed moment, so the results don't depend on
 * the day the tests run.
 */
import { expect, test } from 'vitest'
import { inspectionState } from './inspections.ts'

const now = Date.parse('2026-05-04T12:00:00+02:00')
const inDays = (days: number) => new Date(now + days * 86_400_000)

// Without a number of days the limit is 90: 100 days ahead is fine, 89 is near.
test.each([
  ['without a date', null, undefined, 'unknown'],
  ['a hundred days ahead', inDays(100), undefined, 'fine'],
  ['89 days ahead', inDays(89), undefined, 'near'],
  ['with a warning of 30 days', inDays(31), 30, 'fine'],
  ['within these 30 days', inDays(29), 30, 'near'],
  ['without any warning ahead', inDays(1), 0, 'fine'],
  ['on its last day', new Date('2026-05-04'), 0, 'near'],
  ['the day after', new Date('2026-05-03'), 0, 'overdue'],
])('an inspection %s', (_, due, daysAhead, state) => expect(inspectionState(due, daysAhead, now)).toBe(state))
