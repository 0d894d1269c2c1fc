import type { CompanyItem } from '../../../eagri/data/portal/companiesApi.ts'
import { companiesOf, companyOf } from '../../../eagri/data/portal/portalAccounts.ts'
import type { User } from '../../../accounts/data/users.ts'
import { user } from '../../../platform/browser.ts'
import { copy } from '../../../platform/data.ts'

type Account = NonNullable<CompanyItem['eagri']>
export type EditedCompany = CompanyItem & { eagri: Account }

const me = () => user() as User | undefined

const isAccount = (given: CompanyItem | Account): given is Account =>
  'username' in given || 'password' in given || 'subjectId' in given

/** A copy that a dialog may write into; it always has an account to fill in. */
export function edited(given?: CompanyItem | Account | null): EditedCompany {
  if (!given) return { eagri: {} }
  // an account by itself is that of the primary company
  const company = isAccount(given) ? { ...companyOf(me(), undefined), eagri: given } : given
  return copy({ ...company, eagri: { ...company.eagri } })
}

export const companyByUsername = (username: string): CompanyItem | undefined =>
  companiesOf(me()).find(({ eagri }) => eagri?.username === username)
