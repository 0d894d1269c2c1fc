import { dayOf } from '../../core/data/dates.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import type { Activity, ActivityDraft } from './activityRecords.ts'
import { crewOfDay, leftBefore } from './peopleOfDay.ts'
import { minutesBetween, toMinute } from './workTime.ts'

interface Times {
  from_date?: Date | null | undefined
  to_date?: Date | null | undefined
}

/** What begins on a coming day is still to be done: stocks and record books would count it from now on. */
export const isAhead = ({ from_date }: Times, now = new Date()): boolean => !!from_date && dayOf(from_date) > dayOf(now)

/** Whoever writes down what he is just ending rounds its end up. */
const ROUNDED_UP_BY = 30
/** Hours that are told bit by bit may add up to an end that nobody has seen yet. */
export const endsAhead = ({ to_date }: Times, now = new Date()): boolean =>
  !!to_date && minutesBetween(now, to_date) > ROUNDED_UP_BY

/** Nobody has worked in days to come: what is finished sooner than planned was done until now. */
export function timesOfFinished({ from_date, to_date }: Times, now = new Date()): Times {
  const end = toMinute(now)
  if (!to_date || to_date <= now) return {}
  return from_date && from_date < end ? { to_date: end } : { from_date: end, to_date: end }
}

/**
 * Who is booked with a work that is saved. Whoever had left before its day isn't. Work that was given to somebody becomes
 * his own when he finishes it, or when the office ticks it off for him.
 */
export function finishedBy(
  userId: string | undefined,
  stored: Activity | undefined,
  given: ActivityDraft,
): Pick<ActivityDraft, 'driver_id' | 'coworkers'> {
  const crew = stored ? crewOfDay(stored, given) : {}
  const { done = stored?.done, driver_id = stored?.driver_id, coworkers = stored?.coworkers } = { ...given, ...crew }
  if (!stored || !done || !userId) return crew
  const { assignees = [] } = stored
  const wasPlan = stored.done === false
  // a colleague may have been faster; whoever may write down his own work alone says by that that he was there
  const isHis = assignees.includes(userId) && (wasPlan || !userIsInRoleOrIsCompanyAdmin('activities.edit'))
  const doer = isHis ? userId : wasPlan && !driver_id && assignees.length === 1 ? assignees[0] : undefined
  if (!doer || driver_id === doer || coworkers?.includes(doer) || leftBefore(stored, given).includes(doer)) return crew
  return driver_id ? { ...crew, coworkers: [...(coworkers ?? []), doer] } : { ...crew, driver_id: doer }
}
