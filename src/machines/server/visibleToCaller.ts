import { currentUser, getMachinesFromRoles } from '../../accounts/data/users.ts'
import { type Selector, userIsInRole } from '../../platform/data.ts'

/**
 * Where others drive is no business of somebody who may see his own work alone, or whose roles name the machines that he
 * may see. `own` says what is his.
 */
export function seenBy(selector: Selector, own: Selector): Selector {
  if (userIsInRole('activities.owner.view')) return { $and: [selector, own] }
  const machines = getMachinesFromRoles(currentUser())
  return machines.length ? { $and: [selector, { machine_id: { $in: machines.filter(Boolean) } }] } : selector
}
