import { FALLBACKS } from '../../accounts/data/roles.ts'
import type { User } from '../../accounts/data/users.ts'
import { goInstead, hasPage, pathFor, user } from '../../platform/browser.ts'
import { publicSettings } from '../../platform/data.ts'
import { mayOpen, shownEntries } from './menu.ts'

const opens = (route: string) => hasPage(route) && mayOpen(route)

/** The wanted page, or the first that is there and that the user may see. */
export function firstOpen(wanted?: string): string {
  const candidates = [...(wanted ? [wanted] : []), ...FALLBACKS, ...shownEntries().map(({ route }) => route)]
  return candidates.find(opens) ?? 'profile'
}

/** Each edition's own first page; the others begin with the day's work. */
const FIRST: Readonly<Record<string, string>> = { navi: 'navigation', admin: 'admin.users', city: 'sensors' }
/** These editions are a single tool, so nobody chooses where he begins. */
const isSingleTool = () => ['navi', 'admin'].includes(publicSettings.instance)

const firstPath = () => {
  const { instance } = publicSettings
  return pathFor(isSingleTool() ? FIRST[instance]! : firstOpen(FIRST[instance] ?? 'activities'))
}

/** Where somebody begins who has just signed up; he is none of the staff, for whom the admin edition is. */
export const goToFirstPage = (): Promise<void> =>
  goInstead(publicSettings.instance === 'admin' ? pathFor(firstOpen('activities')) : firstPath())

/** Where somebody begins his day: the page he chose, else his edition's own. */
export async function goHome(): Promise<void> {
  const chosen = (user() as User | undefined)?.profile?.homepage?.path
  // the home address itself only leads here again
  const leadsOn = chosen && !/^\/($|[?#])/.test(chosen)
  await goInstead(leadsOn && !isSingleTool() ? chosen : firstPath())
}

/** Takes somebody elsewhere who may not see the page he is on; going back doesn't lead there again. */
export function authorizeUrl({ route }: { route: { name: string } }): void {
  if (route.name !== 'profile' && !mayOpen(route.name)) void goInstead(pathFor(firstOpen()))
}
