import { currentRoute, go, goPath, hasRoute, publicSettings, user } from '../../platform/browser.ts'
import type { User } from '../data/users.ts'

/** Where a farmer starts his day: the page he chose, else his edition's own. */
export async function afterSignIn(): Promise<void> {
  const { instance } = publicSettings
  const { back } = currentRoute().query
  const home = (user() as User | undefined)?.profile?.homepage?.path
  if (typeof back === 'string' && back.startsWith('/') && !back.startsWith('//')) return goPath(back)
  if (instance === 'navi') return go('navigation')
  if (instance === 'admin') return go('admin.users')
  if (home) return goPath(home)
  await firstPage()
}

export async function firstPage(): Promise<void> {
  const wanted = publicSettings.instance === 'city' ? 'sensors' : 'activities'
  await go(hasRoute(wanted) ? wanted : 'fields')
}
