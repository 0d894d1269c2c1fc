import type { User } from '../../../accounts/data/users.ts'
import { userIsCompanyAdmin, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'

/** What the server asks of whoever changes a colleague's data or writes to him. */
export const mayEdit = (person: User): boolean =>
  !person.deleted &&
  (userIsCompanyAdmin() || !userIsCompanyAdmin(person)) &&
  (userIsInRoleOrIsCompanyAdmin('machines.edit') || userIsInRoleOrIsCompanyAdmin('real_estate.edit'))

export const mayAddPeople = (): boolean => userIsInRoleOrIsCompanyAdmin('real_estate.edit')
