/*
 * These tests check how registry answers become premises, which span of time a record is opened
 * with, and which stored stalling clashes with a new one. Months count from 0 in these dates, so
 * month 2 is March and 4 is May.
 */
import { expect, test } from 'vitest'
import type { Activity } from '../../data/activities.ts'
import { premisesIn, recordOf, stalledAlready, timeIn } from './herds.ts'

const category = { attributes: { Kod: '9', Popis: 'Dojnice' } }
const told = (Provozovna: object) => ({ status: 'fulfilled', value: { KrmneDnyResult: { Provozovna } } }) as never
const failed = { status: 'rejected', reason: new Error('The registry is down') } as const

test('one premise that answers is shown, though another fails', () => {
  const premise = { RegistracniCislo: 'CZ1', Staj: { Staj: '1', Kategorie: category } }
  // A lone Staj or Kategorie arrives as a plain object and must come out as an array of one.
  expect(premisesIn([failed, told(premise)])).toEqual([
    { RegistracniCislo: 'CZ1', Staj: [{ Staj: '1', Kategorie: [category] }] },
  ])
  expect(premisesIn([failed])).toBeUndefined()
})

// The end is the earlier of the last day's end and now, here 2 June 9:30.
test.each([
  ['days that have passed, to their end', new Date(2026, 2, 31), new Date(2026, 2, 31, 23, 59, 59, 999)],
  ['today, until now', new Date(2026, 5, 2), new Date(2026, 5, 2, 9, 30)],
])('a record covers %s', (_, last, end) => {
  const record = recordOf('CZ1/1-9', new Date(2026, 2, 1, 14), last, new Date(2026, 5, 2, 9, 30))
  expect(timeIn(record.f)).toEqual(new Date(2026, 2, 1))
  expect(timeIn(record.t)).toEqual(end)
})

// The stored record runs from 3 to 5 May with both ends counted, so 1 to 3 shares a day with it
// and 6 to 7 doesn't.
test.each([
  ['the same herd on the same day', 'cows', 4, 4, 'May'],
  ['days that reach into the other record', 'cows', 1, 3, 'May'],
  ['the day after', 'cows', 6, 7, undefined],
  ['another herd', 'heifers', 4, 4, undefined],
])('stalled already: %s', (_, herd, first, last, found) => {
  const stalling = (_id: string, feeding_category_id: string, from: number, to: number) => ({
    _id,
    activity_type: 'stalling',
    from_date: new Date(2026, 4, from),
    to_date: new Date(2026, 4, to, 23, 59),
    inputs: [{ id: '', input_type: 'stalling', livestock: { feeding_category_id } }],
  })
  const work = stalling('new', herd, first, last)
  // The work stands first among the records and overlaps itself, so only the check of _id keeps it
  // from being found.
  const records = [work, stalling('May', 'cows', 3, 5)] as unknown as Activity[]
  expect(stalledAlready(work, records)?._id).toBe(found)
})
