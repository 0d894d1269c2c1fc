import { type User, Users } from '../../accounts/data/users.ts'
import { type DateLike, dayOf } from '../../core/data/dates.ts'
import { currentCaller, findUser } from '../../platform/data.ts'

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
