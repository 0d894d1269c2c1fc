import { type User, Users } from '../../accounts/data/users.ts'
import { type DateLike, dayOf } from '../../core/data/dates.ts'
import { currentCaller, findUser } from '../../platform/data.ts'
import type { Activity, ActivityDraft } from './activityRecords.ts'

/**
 * Whether somebody was still with the farm on the day of a work: a seasonal worker's last week is often written down
 * after he has gone. Without a day, whether he is now.
 */
export function belongedOn({ deleted }: Pick<User, 'deleted'>, day?: DateLike): boolean {
  return !deleted || (!!day && dayOf(day) <= dayOf(deleted))
}

/** The person is, or on that day still was, of the caller's farm. */
export function wasColleague(id: string, day?: DateLike): boolean {
  const companyId = findUser(currentCaller().userId)?.companyId
  const person = Users.findOne(id)
  return !!companyId && person?.companyId === companyId && belongedOn(person, day)
}

const isCarriedOut = ({ done, is_not_confirmed }: ActivityDraft) => done !== false && !is_not_confirmed

/**
 * Whom a stored work names, though he had left before the day on which it now turns out to be done: it was planned for him,
 * or proposed in his name. What the record has said of that day before stays.
 */
export function leftBefore(stored: Partial<Activity>, given: ActivityDraft): string[] {
  const work = { ...stored, ...given }
  const isSaid = isCarriedOut(stored) && dayOf(stored.from_date) === dayOf(work.from_date)
  if (!isCarriedOut(work) || isSaid) return []
  const named = [stored.driver_id, ...(stored.coworkers ?? []), ...(stored.assignees ?? [])].flatMap(id => id || [])
  return [...new Set(named)].filter(id => !belongedOn(Users.findOne(id) ?? {}, work.from_date ?? undefined))
}

/** What changes in the crew when those are taken out: whoever was gone has neither driven nor helped. */
export function crewOfDay(stored: Activity, given: ActivityDraft): { driver_id?: null; coworkers?: string[] } {
  const gone = leftBefore(stored, given)
  const { driver_id, coworkers } = { ...stored, ...given }
  return {
    ...(driver_id && gone.includes(driver_id) && { driver_id: null }),
    ...(coworkers?.some(id => gone.includes(id)) && { coworkers: coworkers.filter(id => !gone.includes(id)) }),
  }
}
