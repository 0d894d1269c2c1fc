import { currentUser, Users } from '../../../accounts/data/users.ts'
import type { Counters } from '../updateProgress.ts'

/** How far the update of the farm's land is, whichever of its people has started it. */
export function runningUpdate(): Counters | undefined {
  const { companyId, profile } = currentUser() ?? {}
  if (profile?.counters || !companyId) return profile?.counters
  return Users.findOne({ companyId, 'profile.counters': { $exists: true } })?.profile?.counters
}
