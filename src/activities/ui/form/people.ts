import { getUserName } from '../../../accounts/data/userNames.ts'
import { Users } from '../../../accounts/data/users.ts'
import type { DateLike } from '../../../core/data/dates.ts'
import { stateOf } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { Activities } from '../../data/activities.ts'
import { belongedOn } from '../../data/peopleOfDay.ts'

interface Option {
  label: string
  value: string
}

/** Who can be chosen for a work of this day. Whoever has left stays named in the work that he did, and is given no later one. */
export function offeredPeople(named: readonly (string | null | undefined)[], day?: DateLike): Option[] {
  const { companyUsers } = stateOf('baseStore')
  // whoever writes down his own work is known ahead of his colleagues
  const isListed = (id: string) => companyUsers.some(({ value }) => value === id)
  const others = Users.find({ _id: { $in: named.flatMap(id => (id && !isListed(id) ? id : [])) } })
  return [
    ...companyUsers.filter(({ value }) => named.includes(value) || belongedOn(Users.findOne(value) ?? {}, day)),
    ...others.map(user => ({ label: getUserName(user), value: user._id })),
  ]
}

/** Whoever may write down no work of his colleagues has done it himself. */
export function writesOwnAlone({ activity_type }: { activity_type?: string | null | undefined }): boolean {
  if (userIsInRoleOrIsCompanyAdmin('activities.edit')) return false
  return !Activities.isLivestockActivity(activity_type) || !userIsInRoleOrIsCompanyAdmin('animals.edit')
}
