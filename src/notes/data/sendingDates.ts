import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { nextDate } from '../../core/data/repetition.ts'
import type { ReminderEvent } from './reminders.ts'

/** When a reminder goes next, later than an instant and while its record holds. */
export function nextSending(reminder: Omit<ReminderEvent, '_id'>, after: Date): Date | undefined {
  const { first_send_date, repetition, active_from, active_to } = reminder
  const begin = active_from && active_from > after ? new Date(startOfDay(active_from).getTime() - 1) : after
  const next = nextDate(first_send_date, repetition, begin)
  return next && active_to && next > endOfDay(active_to) ? undefined : next
}
