// Reminders keep their distance from a lease's days when these move.
//
// For example a rent is due on 1 October, and somebody is reminded of it a week before, at eight. When the lease is changed to
// halves that are due on 1 March and 1 October, he is reminded on 22 February and on 24 September, at eight and in the same
// words.
import { addDays, daysBetween, startOfDay } from '../../core/data/dates.ts'
import type { ReminderEvent } from '../../notes/data/reminders.ts'
import { nextSending } from '../../notes/data/sendingDates.ts'
import { addUnder } from '../../platform/data.ts'
import { commonOccasions, type DayToKnow } from './reminders.ts'
import { type Rental, Rentals } from './rentals.ts'

const { payment } = commonOccasions

/**
 * When a reminder goes that comes so many days ahead of one of the lease's, at the hour of `sent`. Leases end with the last
 * second of a day, when it is too late for a mail.
 */
export function sendingPlan(
  rental: Rental,
  { date, repetition }: DayToKnow,
  daysAhead: number,
  sent = startOfDay(date),
) {
  const plan = {
    first_send_date: addDays(sent, daysBetween(sent, date) - daysAhead),
    repetition,
    active_from: Rentals.getValidFrom(rental) ?? new Date(),
    active_to: Rentals.getValidTo(rental) ?? undefined,
  }
  return { ...plan, next_send_date: nextSending(plan as ReminderEvent, new Date()) }
}

/** By how many days a reminder comes ahead of the next of these; nothing for one that comes after all of them. */
function daysAheadOf(days: readonly DayToKnow[], { first_send_date }: ReminderEvent): number | undefined {
  const ahead = days.map(({ date }) => daysBetween(first_send_date, date)).filter(each => each >= 0)
  return ahead.length ? Math.min(...ahead) : undefined
}

/** Whether a reminder was that of an instalment which is gone. */
const isOver = ({ template, repetition, next_send_date }: ReminderEvent) =>
  template === payment.template && repetition === 'once' && !next_send_date

/** A reminder of a new day in the words of a former one. */
function reminderLike(former: ReminderEvent, day: DayToKnow, daysAhead: number, rental: Rental) {
  const { _id: _, created: _c, updated: _u, ...words } = former
  // an instalment says itself how often it is due
  const repetition = former.template === payment.template ? day.repetition : former.repetition
  return { ...words, ...sendingPlan(rental, { date: day.date, repetition }, daysAhead, former.first_send_date) }
}

/**
 * What takes the place of a lease's reminders of one kind once the days that they remind of have moved. Those that come
 * equally long ahead are of one set, which has a reminder for each day.
 */
export function movedReminders(
  reminders: readonly ReminderEvent[],
  formerDays: readonly DayToKnow[],
  newDays: readonly DayToKnow[],
  rental: Rental,
) {
  const sets = new Map<number, ReminderEvent[]>()
  for (const reminder of reminders) {
    const daysAhead = isOver(reminder) ? undefined : daysAheadOf(formerDays, reminder)
    if (daysAhead !== undefined) addUnder(sets, daysAhead, reminder)
  }
  return {
    removed: [...sets.values()].flat(),
    added: [...sets].flatMap(([daysAhead, set]) =>
      newDays.map((day, i) => reminderLike(set[i] ?? set[0]!, day, daysAhead, rental)),
    ),
  }
}
