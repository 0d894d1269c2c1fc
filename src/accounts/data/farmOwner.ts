import { currentCaller } from '../../platform/data.ts'
import { Companies } from './companies.ts'
import { Users } from './users.ts'

/** Whose profile names the firms, accounts and portals of the caller's farm: they serve all who work for him. */
export function ownerOfFarm() {
  const { userId } = currentCaller()
  return Users.findOne(Companies.findUserCompany(userId)?.user_id) ?? Users.findOne(userId)
}
