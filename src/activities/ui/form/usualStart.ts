import { dayOf, localInstant } from '../../../core/data/dates.ts'
import { toMinute } from '../../data/workTime.ts'

const MORNING = '07:00'

/** When work that ends now has most likely begun: where the same person's last one has ended today, else in the morning. */
export function usualStart(ends: readonly Date[], now: Date): Date {
  const today = dayOf(now)
  const begins = [localInstant(today, MORNING), ...ends.filter(end => dayOf(end) === today)].filter(time => time <= now)
  return toMinute(begins.length ? new Date(Math.max(...begins.map(Number))) : now)
}
