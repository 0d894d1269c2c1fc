import { type Day, dayOf, localInstant, startOfDay } from '../../../core/data/dates.ts'
import { endAfter, toMinute } from '../workTime.ts'
import { MORNING, TONIGHT } from './workday.ts'

// Of some works people tell no hours but their length, now or on a later day. What that says of the time when they were done.

export interface Span {
  from_date: Date
  to_date: Date
}

/** Hours of which nobody told more than their length, if that is noted, make room for what the same person tells later. */
export interface Hours extends Span {
  length_told?: Date | null | undefined
}

/** Whether somebody has told the hours themselves, or a machine. */
export const isTold = ({ length_told }: Hours): boolean => !length_told
export const byTelling = (one: Hours, other: Hours): number => Number(one.length_told) - Number(other.length_told)

/** What was ticked off without its time stands in nobody's way. */
export const lasts = ({ from_date, to_date }: Span): boolean => toMinute(from_date) < toMinute(to_date)

/**
 * Whether the length was told on a later day: then the work was done at any time of its own day. Whoever writes down his evening after
 * midnight, or comes home from a night, still tells of the hours before.
 */
export function isOfEarlierDay({ to_date, length_told: told }: Hours): boolean {
  if (!told) return false
  const isNight = told < localInstant(dayOf(told), MORNING)
  return to_date <= (isNight ? endAfter(told, -TONIGHT) : startOfDay(told))
}

/** The work that was told last of those whose length was told on a later day. */
export const lastToldOf = <H extends Hours>(day: Day, works: readonly H[]): H | undefined =>
  works
    .filter(work => isOfEarlierDay(work) && dayOf(work.from_date) === day)
    .sort(byTelling)
    .at(-1)
