import { dayOf, localInstant, startOfDay } from '../../../core/data/dates.ts'

/** When a day's work begins, as long as nobody says otherwise. */
export const MORNING = '07:00'

/** Before that nobody has begun the new day, nor plans it: what he writes down was yesterday. */
export const DAWN = '04:00'

/** Minutes: whoever writes down his evening after midnight means the hours before it. */
export const TONIGHT = 12 * 60

/** Room for a work of this time is looked for since dawn: the night and the day before have hours and wages of their own. */
export function firstBegin(time: Date): Date {
  const dawn = localInstant(dayOf(time), DAWN)
  return time < dawn ? startOfDay(time) : dawn
}
