/*
 * Answers what a user may do from the role lists he carries, one list for each company and one for
 * the global groups. Each question comes down to `rolesIn`, mostly for the current caller.
 */
import { currentCaller, findUser, type PlatformUser } from './caller.ts'
import { GLOBAL_ROLES, OTHER, type GlobalGroup } from './permissions.ts'

/** This one restricts: who holds it sees only his own work. It counts when held by name, never by being administrator. */
const RESTRICTS = 'activities.owner.view'

/**
 * No user, no group or no such group gives an empty list, so the answer is no.
 */
const rolesIn = (user: PlatformUser | undefined, group: string | null | undefined): readonly string[] =>
  (group && user?.roles && Object.hasOwn(user.roles, group) && user.roles[group]) || []

export function userIsCompanyAdmin(user: PlatformUser | undefined = currentCaller().user): boolean {
  return rolesIn(user, user?.companyId).includes(OTHER.COMPANY_ADMIN)
}

export function holds(user: PlatformUser | undefined, role: string): boolean {
  // An administrator is not restricted even if the role stands in his list.
  if (role === RESTRICTS && userIsCompanyAdmin(user)) return false
  return rolesIn(user, user?.companyId).includes(role)
}

export function userIsInRole(role: string): boolean {
  return holds(currentCaller().user, role)
}

export function userIsInRoleOrIsCompanyAdmin(role: string): boolean {
  const { user } = currentCaller()
  // Without the test for RESTRICTS, the administrator whom `holds` has just exempted would be
  // restricted after all.
  return holds(user, role) || (role !== RESTRICTS && userIsCompanyAdmin(user))
}

export function userIsInRoleByUser(userId: string, companyId: string, role: string): boolean {
  return rolesIn(findUser(userId), companyId).includes(role)
}

export function userIsInGroup(...groups: GlobalGroup[]): boolean {
  const held = rolesIn(currentCaller().user, GLOBAL_ROLES)
  return groups.some(group => held.includes(group))
}

export function companyIdByUser(userId: string | undefined): string | undefined {
  return findUser(userId)?.companyId || undefined
}
