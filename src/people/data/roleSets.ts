import { EDIT, type getUserRoles, VIEW } from '../../accounts/data/roles.ts'

/** The roles that a table of switches shows, and whether each is held. */
export type RoleSet = Readonly<Record<string, boolean>>
export type Row = ReturnType<typeof getUserRoles>[number]
export type Column = 'VIEW' | 'EDIT'

/** They have no switch of their own: they come and go with the whole column. */
const WITHOUT_SWITCH = new Set<string>([
  EDIT.EVIDENCES_EDIT,
  EDIT.MAP_EDIT,
  EDIT.SENSORS_EDIT,
  EDIT.SENSORS_ALERTS_EDIT,
  EDIT.CROPS_EDIT,
  EDIT.CADASTRE_UPDATES_EDIT,
  EDIT.MACHINES_GUARDING_NOTIFICATION_EDIT,
  EDIT.MACHINES_INSPECTION_NOTIFICATION_EDIT,
  EDIT.BUSINESS_ECONOMY_EDIT,
  VIEW.USER_ROLES_VIEW,
])
export const hasSwitch = (role: string) => !WITHOUT_SWITCH.has(role)

/** What an administrator, too, gets or doesn't get by his own choice: messages. */
const MESSAGES = new Set<string>([
  VIEW.CADASTRE_UPDATES_VIEW,
  VIEW.MACHINES_GUARDING_NOTIFICATION_VIEW,
  VIEW.MACHINES_INSPECTION_NOTIFICATION_VIEW,
])
export const isMessage = (role: string) => MESSAGES.has(role)

/** They narrow what somebody sees to his own work, so "everything" doesn't mean them. */
const NARROWING: Record<Column, string> = { VIEW: VIEW.ACTIVITIES_OWNER_VIEW, EDIT: EDIT.ACTIVITIES_OWNER_EDIT }
export const isNarrowing = (role: string) => Object.values(NARROWING).includes(role)

export const setOf = (shown: readonly string[], held: readonly string[]): RoleSet =>
  Object.fromEntries(shown.map(role => [role, held.includes(role)]))

export const rowsSet = (rows: readonly Row[], held: readonly string[]): RoleSet =>
  setOf(
    rows.flatMap(row => [row.EDIT, row.VIEW]),
    held,
  )

export function holdsColumn(set: RoleSet, rows: readonly Row[], column: Column): boolean {
  return rows.map(row => row[column]).every(role => set[role] || !hasSwitch(role) || role === NARROWING[column])
}

/** A right that lets nobody do anything without another one, and which that is. */
const needsOf = (rows: readonly Row[]): ReadonlyMap<string, string> =>
  new Map(
    rows.flatMap(row =>
      // his own work stands on the pages of all work; who writes down his own may still see the others'
      isNarrowing(row.VIEW)
        ? [row.VIEW, row.EDIT].map((role): [string, string] => [role, VIEW.ACTIVITIES_VIEW])
        : [[row.EDIT, row.VIEW]],
    ),
  )

/**
 * Moves switches, and with them those without which they would do nothing: whoever may edit also sees, and who no longer
 * sees doesn't edit.
 */
export function setRoles(set: RoleSet, rows: readonly Row[], roles: readonly string[], on: boolean): RoleSet {
  const needs = needsOf(rows)
  const moved = new Set(roles)
  for (const [role, needed] of needs) {
    if (on && moved.has(role)) moved.add(needed)
    if (!on && moved.has(needed)) moved.add(role)
    // nobody could take it any more
    if (!on && moved.has(role) && !hasSwitch(needed)) moved.add(needed)
  }
  return { ...set, ...Object.fromEntries([...moved].filter(role => role in set).map(role => [role, on])) }
}

/** Moves the switch of a whole column. Taking everything away takes the narrowing, too. */
export function setColumn(set: RoleSet, rows: readonly Row[], column: Column, on: boolean): RoleSet {
  const roles = rows.map(row => row[column]).filter(role => !on || role !== NARROWING[column])
  return setRoles(set, rows, roles, on)
}

/** What differs between two states of the same switches. */
export function changed(before: RoleSet, after: RoleSet): { granted: string[]; taken: string[] } {
  const moved = Object.keys(after).filter(role => after[role] !== before[role])
  return { granted: moved.filter(role => after[role]), taken: moved.filter(role => !after[role]) }
}

/** The roles after a change; those that it doesn't name stay, whether a switch shows for them or not. */
export function withChange(
  roles: readonly string[],
  { granted, taken }: { granted: readonly string[]; taken: readonly string[] },
): string[] {
  return [...new Set([...roles.filter(role => !taken.includes(role)), ...granted])]
}
