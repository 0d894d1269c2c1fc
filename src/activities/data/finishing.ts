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
 * Who has done a work that was given to people and is saved as done by `userId`: he himself, if he is one of them; or the only
 * one of them, for whom the office ticks it off.
 */
function doerOf(
  { done, assignees = [] }: Activity,
  userId: string,
  driverId: string | null | undefined,
): string | undefined {
  const wasPlan = done === false
  // a colleague may have finished it before: who saves it then was there too, unless he may edit the works of others
  if (assignees.includes(userId) && (wasPlan || !userIsInRoleOrIsCompanyAdmin('activities.edit'))) return userId
  return wasPlan && !driverId && assignees.length === 1 ? assignees[0] : undefined
}

/**
 * What changes in the crew of a work that is saved. Whoever had left the farm before its day is taken out. Whoever has done
 * what was given to him becomes its driver, or a helper where somebody else drove.
 */
export function finishedBy(
  userId: string | undefined,
  stored: Activity | undefined,
  given: ActivityDraft,
): Pick<ActivityDraft, 'driver_id' | 'coworkers'> {
  if (!stored) return {}
  const withoutLeavers = crewOfDay(stored, given)
  const {
    done = stored.done,
    driver_id = stored.driver_id,
    coworkers = stored.coworkers,
  } = { ...given, ...withoutLeavers }
  const doer = done && userId ? doerOf(stored, userId, driver_id) : undefined
  const isInCrew = !!doer && (driver_id === doer || !!coworkers?.includes(doer))
  if (!doer || isInCrew || leftBefore(stored, given).includes(doer)) return withoutLeavers
  return driver_id
    ? { ...withoutLeavers, coworkers: [...(coworkers ?? []), doer] }
    : { ...withoutLeavers, driver_id: doer }
}
