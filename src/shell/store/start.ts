import { FALLBACKS, MAPPED_URL } from '../../accounts/data/roles.ts'
import type { User } from '../../accounts/data/users.ts'
import { go, goPath, hasPage, user } from '../../platform/browser.ts'
import { publicSettings, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'

export function mayOpen(route: string): boolean {
  const permission = MAPPED_URL[route]
  return !permission || userIsInRoleOrIsCompanyAdmin(permission)
}

const opens = (route: string) => hasPage(route) && mayOpen(route)

/** The wanted page, or the first that is there and that the user may see. */
export function firstOpen(wanted?: string): string {
  return wanted && opens(wanted) ? wanted : (FALLBACKS.find(opens) ?? 'profile')
}

/** Each edition's own first page; the others begin with the day's work. */
const FIRST: Readonly<Record<string, string>> = { navi: 'navigation', admin: 'admin.users', city: 'sensors' }

/** Where somebody begins who has just signed up. */
export async function goToFirstPage(): Promise<void> {
  await go(firstOpen(FIRST[publicSettings.instance] ?? 'activities'))
}

/** Where somebody begins his day: the page he chose, else his edition's own. */
export async function goHome(): Promise<void> {
  const { instance } = publicSettings
  const chosen = (user() as User | undefined)?.profile?.homepage?.path
  if (chosen && instance !== 'navi' && instance !== 'admin') await goPath(chosen)
  else await goToFirstPage()
}

/** Takes somebody elsewhere who may not see the page he is on. */
export function authorizeUrl({ route }: { route: { name: string } }): void {
  if (route.name !== 'profile' && !mayOpen(route.name)) void go(firstOpen())
}
