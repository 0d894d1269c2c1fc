import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { Users } from '../../../accounts/data/users.ts'
import { currentCaller } from '../../../platform/data.ts'
import { type BADGE, setBadge } from '../../data/portal/badges.ts'

type AccountBadge = typeof BADGE.EAGRI_CREDENTIALS | typeof BADGE.EAGRI_CREDENTIALS_ERROR

/**
 * What is known of the farm's account at the portal. Its founder's first steps tell of it, whoever has entered the
 * account or tried it, and what has been mended troubles nobody any more.
 */
export function markAccount(badge: AccountBadge, value: boolean | string = true): void {
  const { userId } = currentCaller()
  const companyId = Users.findOne(userId)?.companyId
  const told =
    value || !companyId ? [] : Users.find({ companyId, [`profile.badges.${badge}`]: { $exists: true } }).fetch()
  for (const id of new Set([userId, ownerOfFarm()?._id, ...told.map(({ _id }) => _id)])) setBadge(id, badge, value)
}
