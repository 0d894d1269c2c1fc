import { Companies } from '../../../accounts/data/companies.ts'
import type { User } from '../../../accounts/data/users.ts'
import { showGuide } from '../../../eagri/data/portal/badges.ts'
import { companyOf } from '../../../eagri/data/portal/portalAccounts.ts'
import { isInstanceCity } from '../../../core/data/instance.ts'
import { user } from '../../../platform/browser.ts'
import { userIsCompanyAdmin } from '../../../platform/data.ts'

const me = () => user() as User | undefined

/** What the farm's records for inspectors are headed with. */
export const firmName = (): string | undefined => companyOf(me(), undefined)?.name

/** Whoever founded a farm sets it up; the people that he invites find it running. */
export const hasFirstSteps = (): boolean =>
  !isInstanceCity() &&
  userIsCompanyAdmin() &&
  !!me() &&
  Companies.findOne(me()!.companyId)?.user_id === me()!._id &&
  (!firmName() || showGuide(me()))
