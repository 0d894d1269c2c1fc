/*
 * Checks which day `probablyPaid` proposes when payments are marked as made on 10 January 2027.
 */
import { expect, test } from 'vitest'
import { startOfDay } from '../../core/data/dates.ts'
import { probablyPaid } from './payments.ts'

// Due and ordered days are pooled and the latest counts, unless it isn't before today. Due on 20
// January gives 10 January; in the last row 5 January, a due day, beats both orders.
test.each<[what: string, payments: [due: string, ordered?: string][], day: string]>([
  ['it was due a month ago', [['2026-12-15']], '2026-12-15'],
  ['it is due next week', [['2027-01-20']], '2027-01-10'],
  ['the bank was told of it after New Year', [['2026-12-15', '2027-01-01']], '2027-01-01'],
  ['the bank was told in advance', [['2026-12-15', '2026-12-01']], '2026-12-15'],
  [
    'of several orders the last one decides',
    [
      ['2026-12-15', '2027-01-01'],
      ['2027-01-05', '2027-01-02'],
    ],
    '2027-01-05',
  ],
])('a payment that is marked on 10 January: %s', (_, payments, day) => {
  const listed = payments.map(([due, ordered]) => {
    return { payment_date: startOfDay(due), ...(ordered && { ordered: startOfDay(ordered) }) }
  })
  expect(probablyPaid(listed, '2027-01-10')).toBe(day)
})
