import type { User } from '../../../accounts/data/users.ts'
import type { CompanyItem } from './companiesApi.ts'

/** What the browser is shown in place of a stored key. */
export const isUnchanged = (key: string | null | undefined): boolean => /^•+$/.test(key ?? '')

/** The companies that the user keeps records for; one that was never put on the list is the only one. */
export function companiesOf(user: Pick<User, 'profile'> | undefined): CompanyItem[] {
  const { companies, company, eagri } = user?.profile ?? {}
  if (companies?.length) return companies
  return company ? [{ ...company, ...(eagri && { eagri }) }] : []
}

/** The saved company of this id; without one the primary company. */
export function companyOf(user: Pick<User, 'profile'> | undefined, id: string | null | undefined) {
  const wanted = id ?? user?.profile?.company?._id
  const companies = companiesOf(user)
  return companies.find(company => company._id === wanted) ?? (id ? undefined : companies[0])
}

export const isEagriFilledIn = (eagri: CompanyItem['eagri']): boolean =>
  Boolean(eagri?.username && eagri.password && eagri.subjectId)

/** The company whose land can be loaded without asking for an account again, the primary one before others. */
export function companyWithAccount(user: Pick<User, 'profile'> | undefined): CompanyItem | undefined {
  return [companyOf(user, undefined), ...companiesOf(user)].find(company => isEagriFilledIn(company?.eagri))
}
