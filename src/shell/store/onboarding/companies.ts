import type { CompanyItem } from '../../../eagri/data/portal/companiesApi.ts'
import { companiesOf, companyOf } from '../../../eagri/data/portal/portalAccounts.ts'
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { copy } from '../../../platform/data.ts'

type Account = NonNullable<CompanyItem['eagri']>
export type EditedCompany = CompanyItem & { eagri: Account }

const me = () => ownerOfFarm()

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
