import { Companies } from '../../accounts/data/companies.ts'
import { Users } from '../../accounts/data/users.ts'
import { currentCaller } from '../../platform/data.ts'

/** Whose profile names the firms that the caller's farm keeps records for. */
export function ownerOfFarm() {
  const { userId } = currentCaller()
  return Users.findOne(Companies.findUserCompany(userId)?.user_id) ?? Users.findOne(userId)
}
