/*
 * Checks which reminders `movedReminders` removes and which it adds when the days of a lease move.
 * A row of the table gives the reminders, the former and new days and the outcome; unless it says
 * otherwise, the day moves from 1 October 2026 to 1 March 2027. The clock is held, as
 * `sendingPlan` reckons the next sending from the current time.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { writeDate } from '../../core/data/dates.ts'
import type { ReminderEvent } from '../../notes/data/reminders.ts'
import { movedReminders } from './movedReminders.ts'
import type { DayToKnow } from './reminders.ts'
import type { Rental } from './rentals.ts'

// Only `Date` is faked, so real timers still run. The days and sendings below all lie after this
// moment.
vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-06-15T09:00Z') })
afterAll(() => void vi.useRealTimers())

const yearly = (day: string): DayToKnow => ({ date: new Date(`${day}T00:00Z`), repetition: 'yearly' })
const monthly = (day: string): DayToKnow => ({ ...yearly(day), repetition: 'monthly' })
const october = yearly('2026-10-01')
const march = yearly('2027-03-01')

const rent = 'landRegistryBeforeRentalPayment'
const end = 'landRegistryBeforeRentalExp'
/**
 * A time without `Z` is read as local time, whereas the days above are midnight in UTC.
 */
const reminder = (name: string, sent: string, more: Partial<ReminderEvent> = {}) => ({
  _id: name,
  name,
  template: rent,
  repetition: 'yearly',
  first_send_date: new Date(sent),
  next_send_date: new Date(sent),
  ...more,
})
const week = reminder('week', '2026-09-24T08:00')
const nextWeek = reminder('other', '2027-02-22T09:00')
const month = reminder('month', '2026-09-01T08:00')
const late = reminder('late', '2026-10-02T08:00')
/**
 * Rent, `once` and no next sending together make `isOver` true, so this one joins no set and
 * stays.
 */
const over = reminder('over', '2026-09-24T08:00', { repetition: 'once', next_send_date: undefined })
/**
 * It has no next sending either, but repeats yearly, so it isn't over and moves.
 */
const ended = reminder('ended', '2026-09-24T08:00', { next_send_date: undefined })
/**
 * A sending is still to come, so it moves, and takes `yearly` from the new day.
 */
const former = reminder('former', '2026-09-24T08:00', { repetition: 'once' })
/**
 * Zero days ahead still counts as ahead.
 */
const onDay = reminder('day', '2026-10-01T08:00')
/**
 * Like `over` but for its template: only rent can be over, and other kinds keep their own
 * repetition.
 */
const sentOfEnd = reminder('sent', '2026-09-24T08:00', { template: end, repetition: 'once', next_send_date: undefined })
const ofEnd = reminder('end', '2026-09-24T08:00', { template: end, repetition: 'monthly' })

// Reminders of one set are matched to new days by position, and the first stands in where the set
// is too short. With halves in another order both come 7 days ahead, so `week` gets 1 March and
// `other` 1 October, each at its own hour.
test.each([
  { what: 'a later day', sent: [week], to: [yearly('2026-11-01')], now: ['week 2026-10-25 08:00 yearly'] },
  {
    what: 'a rent in halves',
    sent: [week],
    to: [march, october],
    now: ['week 2027-02-22 08:00 yearly', 'week 2026-09-24 08:00 yearly'],
  },
  {
    what: 'halves in another order',
    sent: [week, nextWeek],
    from: [october, march],
    to: [march, october],
    now: ['week 2027-02-22 08:00 yearly', 'other 2026-09-24 09:00 yearly'],
  },
  {
    what: 'two reminders of one day',
    sent: [month, week],
    now: ['month 2027-01-30 08:00 yearly', 'week 2027-02-22 08:00 yearly'],
  },
  {
    what: 'a rent that is due each month',
    sent: [week],
    to: [monthly('2026-10-01')],
    now: ['week 2026-09-24 08:00 monthly'],
  },
  { what: 'an end, of which somebody is reminded each month', sent: [ofEnd], now: ['end 2027-02-22 08:00 monthly'] },
  { what: 'an end that somebody has been reminded of already', sent: [sentOfEnd], now: ['sent 2027-02-22 08:00 once'] },
  {
    what: 'a rent of which nobody was reminded until the lease went on',
    sent: [ended],
    now: ['ended 2027-02-22 08:00 yearly'],
  },
  { what: 'what is still owed by a former instalment', sent: [former], now: ['former 2027-02-22 08:00 yearly'] },
  { what: 'a day on which somebody is reminded of it', sent: [onDay], now: ['day 2027-03-01 08:00 yearly'] },
  { what: 'a day that is gone', sent: [week], to: [], now: [] },
  { what: 'a day before the reminder, which stays as it is', sent: [late], now: [], stays: ['late'] },
  { what: 'an instalment that was over', sent: [over], now: [], stays: ['over'] },
])('reminders follow $what', ({ sent, from = [october], to = [march], now, stays = [] }) => {
  const { removed, added } = movedReminders(sent as ReminderEvent[], from, to, { payments: [] } as unknown as Rental)
  // Names tell which former reminder the words came from, as `reminderLike` drops `_id`.
  const told = added.map(
    each => `${each.name} ${writeDate(each.first_send_date, 'yyyy-MM-dd HH:mm')} ${each.repetition}`,
  )
  expect(told).toEqual(now)
  // Found by identity: `removed` holds the very objects that were passed in.
  expect(sent.filter(each => !removed.includes(each as ReminderEvent)).map(({ name }) => name)).toEqual(stays)
})
