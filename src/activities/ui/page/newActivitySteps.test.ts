/*
 * Checks the way from an address to a new record. What beginningOf reads from path and query feeds
 * newWork, stepOf decides what is asked next, and movedTo and plannedAhead adjust the times to the
 * chosen day.
 */
import { expect, test } from 'vitest'
import { addDays, startOfDay } from '../../../core/data/dates.ts'
import { beginningOf, movedTo, newWork, plannedAhead, stepOf } from './newActivitySteps.ts'

const at = (params: object, query: object = {}) => beginningOf({ params: { ...params }, query: { ...query } })

// Digits are read as milliseconds and other text as a date. A time of 0 or an unreadable one
// becomes undefined, and a query's type wins over the path's.
test.each([
  [
    'nothing that is left out',
    { activity_type: '_', land_areas_ids: 'a,b' },
    {},
    { type: undefined, fieldIds: ['a', 'b'] },
  ],
  ['no group that another page had no id for', {}, { lagids: 'undefined' }, { groupIds: [] }],
  ['a day, as the calendar names it', {}, { f: '1772319600000' }, { from: new Date(1_772_319_600_000) }],
  ['no day in the year 1970', {}, { f: '0', t: 'zítra' }, { from: undefined, to: undefined }],
  ['a day on its path', { from_date: '2026-03-01' }, {}, { from: new Date('2026-03-01') }],
  ['the kind that was picked later', { activity_type: 'tilling' }, { type: 'spraying' }, { type: 'spraying' }],
])('an address says %s', (_, params, query, said) => expect(at(params, query)).toMatchObject(said))

// The view is judged before the kind, so going back to 'type' asks again although a kind is
// already known.
test.each([
  ['asked for its kind first', undefined, undefined, 'type'],
  ['asked for fields if it has any', undefined, 'spraying', 'fields'],
  ['entered by its fields, as grazing is', undefined, 'pasturing', 'fields'],
  ['written down at once if it lies on none', undefined, 'stalling', 'form'],
  ['written down once all is chosen', 'form', 'spraying', 'form'],
  ['given another kind by whoever goes back', 'type', 'spraying', 'type'],
])('a new work is %s', (_, view, type, step) => expect(stepOf(view, type)).toBe(step))

test('work begins on the day that its fields were chosen for, and keeps its hours', () => {
  const on = (day: number, hour: number) => new Date(2026, 11, day, hour)
  const work = { from_date: on(24, 8), to_date: on(25, 6) }
  // From the 24th to the 20th is four days back, so both ends move by four; the late hour of the
  // chosen day plays no part.
  expect(movedTo(new Date(2026, 11, 20, 23, 59, 59, 999), work)).toEqual({ from_date: on(20, 8), to_date: on(21, 6) })
  // On the same day nothing is to be changed, hence an empty object.
  expect(movedTo(new Date(2026, 11, 24, 23, 59, 59, 999), work)).toEqual({})
})

test('work for a coming day is a plan that is due on it, and today’s is done', () => {
  // Late in the evening on purpose: the day decides whether work is ahead, not the hour.
  const today = new Date(new Date().setHours(23, 0, 0, 0))
  const tomorrow = addDays(today, 1)
  expect(plannedAhead({ from_date: tomorrow })).toEqual({ done: false, deadline: tomorrow })
  expect(plannedAhead({ from_date: today })).toEqual({})
  // nobody plans the minute in which he writes that down
  const day = { from_date: startOfDay(tomorrow), to_date: startOfDay(tomorrow) }
  expect(plannedAhead({ from_date: tomorrow, to_date: tomorrow })).toMatchObject(day)
})

test('a herd and its days go into the record', () => {
  const [f, t] = [new Date(2026, 2, 1), new Date(2026, 2, 31, 23, 59)]
  // The address carries times as text in milliseconds, and the duration is their difference.
  const work = newWork(at({ activity_type: 'stalling' }, { fcid: 'CZ1/4-71', f: String(+f), t: String(+t) }))
  expect(work).toMatchObject({ from_date: f, to_date: t, duration: +t - +f })
  expect(work.inputs).toMatchObject([{ input_type: 'stalling', livestock: { feeding_category_id: 'CZ1/4-71' } }])
})
