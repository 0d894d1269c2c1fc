import { Users } from '../../../accounts/data/users.ts'
import type { DateLike } from '../../../core/data/dates.ts'
import { stateOf } from '../../../platform/browser.ts'
import { belongedOn } from '../../data/peopleOfDay.ts'

interface Option {
  label: string
  value: string
}

/** Who can be chosen for a work of this day. Whoever has left stays named in the work that he did, and is given no later one. */
export function offeredPeople(named: readonly (string | null | undefined)[], day?: DateLike): Option[] {
  const { companyUsers } = stateOf('baseStore')
  return companyUsers.filter(({ value }) => named.includes(value) || belongedOn(Users.findOne(value) ?? {}, day))
}
