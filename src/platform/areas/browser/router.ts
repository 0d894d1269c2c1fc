import { createRouter, createWebHistory, type Router } from 'vue-router'
import { signingIn, userId } from '../../accounts/browser/session.ts'
import { areas, type AreaRoute } from './area.ts'

declare module 'vue-router' {
  interface RouteMeta {
    title?: string | undefined
    parent?: string | undefined
    layout?: string
    open?: boolean | undefined
  }
}

let router: Router

function record({ name, path, title, parent, layout, open, page }: AreaRoute) {
  return { name, path, component: page, meta: { title, parent, layout, open } }
}

export function openRouter(notFound: AreaRoute): Router {
  router = createRouter({
    history: createWebHistory(),
    routes: [...areas.flatMap(area => area.routes ?? []), { ...notFound, path: '/:rest(.*)*' }].map(record),
    scrollBehavior: (to, from, saved) => saved ?? (to.path === from.path ? undefined : { top: 0 }),
  })
  router.beforeEach(to => {
    // while a stored sign-in is being asked for, the address stays and the frame shows that it waits
    if (to.meta.open || userId() || signingIn()) return true
    return { name: 'signin', query: { back: to.fullPath } }
  })
  return router
}

type Params = Readonly<Record<string, string | number | undefined>>
export interface Where {
  name: string
  params?: Params
  query?: Readonly<Record<string, string | undefined>>
}

/** Goes to a route by its name. */
export async function go(name: string, params: Params = {}, query: Where['query'] = {}): Promise<void> {
  await router.push({ name, params: params, query })
}

export async function goPath(path: string): Promise<void> {
  await router.push(path)
}

export function pathFor(name: string, params: Params = {}, query: Where['query'] = {}): string {
  return router.resolve({ name, params: params, query }).fullPath
}

export const hasRoute = (name: string): boolean => router.hasRoute(name)

/** Reactive. */
export const currentRoute = () => router.currentRoute.value
