import { Users } from '../../../accounts/data/users.ts'
import { stateOf } from '../../../platform/browser.ts'

interface Option {
  label: string
  value: string
}

/** Who can be chosen for a work. Whoever has left stays named in the work that he did, and is given no other. */
export function offeredPeople(named: readonly (string | null | undefined)[]): Option[] {
  const { companyUsers } = stateOf('baseStore')
  return companyUsers.filter(({ value }) => named.includes(value) || !Users.findOne(value)?.deleted)
}
