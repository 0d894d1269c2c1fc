import { addDays, dayOf, daysBetween, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { nextDate } from '../../core/data/repetition.ts'
import { formatDate } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import type { ReminderEvent } from './reminders.ts'

/** When a reminder goes next, later than an instant and while its record holds. */
export function nextSending(reminder: Omit<ReminderEvent, '_id'>, after: Date): Date | undefined {
  const { first_send_date, repetition, active_from, active_to } = reminder
  const begin = active_from && active_from > after ? new Date(startOfDay(active_from).getTime() - 1) : after
  const next = nextDate(first_send_date, repetition, begin)
  return next && active_to && next > endOfDay(active_to) ? undefined : next
}

/** The date that is wished for, or the same time of the day on which the record begins. */
export const firstDay = (wished: Date, begin: Date | null | undefined): Date =>
  begin && dayOf(begin) > dayOf(wished) ? addDays(wished, daysBetween(wished, begin)) : wished

/** What is wrong with a plan by which no mail would ever go. */
export function whyNever({
  first_send_date: first,
  active_from: begin,
  active_to: end,
}: Partial<ReminderEvent>): string {
  if (begin && dayOf(first) < dayOf(begin)) return t('notes.reminders.beforeBegin', { date: formatDate(begin) })
  if (end && dayOf(first) > dayOf(end)) return t('notes.reminders.afterEnd', { date: formatDate(end) })
  return t('notes.reminders.never')
}
