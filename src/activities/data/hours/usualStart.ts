import { dayOf, localInstant } from '../../../core/data/dates.ts'
import { toMinute } from '../workTime.ts'
import type { Span } from './lengthTold.ts'
import { MORNING } from './workday.ts'

/**
 * When work that ends now has most likely begun: where the same person's last one has ended today, else in the morning.
 * Now, for whoever has other work written down until later.
 */
export function usualStart(works: readonly Span[], now: Date): Date {
  const today = dayOf(now)
  // what was ticked off without its time says nothing of when somebody was busy
  const ends = works.flatMap(({ from_date, to_date: end }) => (dayOf(end) === today && from_date < end ? end : []))
  const begins = [localInstant(today, MORNING), ...ends].filter(time => time <= now)
  const isBusy = works.some(({ from_date, to_date }) => from_date < now && to_date > now)
  return toMinute(begins.length && !isBusy ? new Date(Math.max(...begins.map(Number))) : now)
}
