import { EDIT, getUserRoles, MACHINE_ROLES, VIEW } from '../../../accounts/data/roles.ts'
import { t } from '../../../platform/data.ts'

export interface RightsInWords {
  edits: string[]
  sees: string[]
  /** To how many machines he is limited; undefined when he isn't. */
  machines: number | undefined
}

const MACHINE = 'machine.'

/** What somebody with these roles will be able to do, as a farmer would put it. */
export function rightsInWords(roles: readonly string[]): RightsInWords {
  const has = (role: string) => roles.includes(role)
  const ownWork = t('people.rights.ownWork')
  const rows = getUserRoles()
    .filter(row => row.VIEW !== VIEW.ACTIVITIES_OWNER_VIEW)
    .map(({ NAME, VIEW: view, EDIT: edit }) => {
      if (view !== VIEW.ACTIVITIES_VIEW) return { edits: has(edit) && NAME, sees: has(view) && NAME }
      // the right to one's own work narrows that to all of it
      const isOwnOnly = has(VIEW.ACTIVITIES_OWNER_VIEW)
      return {
        edits: has(edit) && !isOwnOnly ? NAME : (has(edit) || has(EDIT.ACTIVITIES_OWNER_EDIT)) && ownWork,
        sees: isOwnOnly ? ownWork : has(view) && NAME,
      }
    })
  const named = (names: (string | false)[]) => names.filter(name => name !== false)
  const edits = named(rows.map(row => row.edits))
  const machines = roles.filter(role => role.startsWith(MACHINE))
  return {
    edits,
    sees: named(rows.map(row => row.sees)).filter(name => !edits.includes(name)),
    machines: machines.length
      ? machines.filter(role => role !== MACHINE + MACHINE_ROLES.WITHOUT_MACHINE).length
      : undefined,
  }
}
