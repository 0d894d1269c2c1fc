import { shallowReactive, shallowRef } from 'vue'
import { createRouter, createWebHistory, type Router, type RouteRecordRaw } from 'vue-router'
import { recallLogin, signingIn, userId } from '../../accounts/browser/session.ts'
import { loadStores } from '../../store/browser/store.ts'
import { areas, type AreaRoute } from './area.ts'
import { returnToPlace } from './placeOnPage.ts'
import { endWait, isMissing, openWaits, type Part, tellMissing, type Wait, waitFor } from './whenNeeded.ts'

declare module 'vue-router' {
  interface RouteMeta {
    title?: string | undefined
    parent?: string | undefined
    layout?: string
    printLayout?: string | undefined
    open?: boolean
    built?: boolean
    stores?: readonly string[] | undefined
  }
}

let router: Router

const said = (page: 'unbuiltPage' | 'notFoundPage') => areas.find(area => area[page])![page]!

/** Signing in leads back to where it was asked for. */
const signInFor = (path: string) => ({ name: 'signin', query: path === '/' ? {} : { back: path } })

export function openRouter(): Router {
  const unbuilt = said('unbuiltPage')
  const notFound: AreaRoute = {
    name: 'notFound',
    path: '/:rest(.*)*',
    layout: 'Darker_background_layout',
    may: 'everyone',
    page: said('notFoundPage'),
  }
  const record = ({
    name,
    path,
    title,
    parent,
    layout,
    printLayout,
    may,
    stores,
    page,
    redirect,
  }: AreaRoute): RouteRecordRaw => {
    if (redirect) return { name, path, redirect: { name: redirect } }
    const meta = { title, parent, layout, printLayout, open: may === 'everyone', stores, built: page !== undefined }
    return { name, path, component: page ?? unbuilt, meta }
  }
  router = createRouter({
    history: createWebHistory(),
    routes: [...areas.flatMap(area => area.routes ?? []), notFound].map(record),
    scrollBehavior(to, from, saved) {
      if (saved || to.path !== from.path) returnToPlace(saved)
      return saved ?? (to.path === from.path ? undefined : { top: 0 })
    },
  })
  router.beforeEach(async to => {
    if (to.meta.open || userId()) return true
    await recallLogin()
    // while a stored sign-in is being asked for, the address stays and the frame shows that it waits
    if (signingIn()) return true
    return signInFor(to.fullPath)
  })
  router.beforeResolve(to => loadStores(to.meta.stores ?? []))
  followOpening()
  namePages()
  return router
}

/** Of many tabs, each says which page it holds. A page without a name goes by what the program calls itself. */
function namePages(): void {
  let program = document.title
  let shown = program
  const show = () => {
    const { title } = currentRoute().meta
    document.title = shown = title ? `${title} – Orvana` : program
  }
  router.afterEach(show)
  // the program is named anew with each change of the language, which may come after the page
  new MutationObserver(() => {
    if (document.title === shown) return
    program = document.title
    show()
  }).observe(document.head, { childList: true, subtree: true })
}

/** The page for which the program was loaded anew: once is enough. */
const RELOADED = 'orvana.reloadedFor'

const slow = shallowRef(false)
/** The next page, or a part of this one, takes its time to load; reactive. */
export const isOpening = (): boolean =>
  slow.value || openWaits().some(({ part: { state } }) => state === 'coming' || state === 'late')

function followOpening(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const done = () => {
    clearTimeout(timer)
    slow.value = false
  }
  let missed: Wait | undefined
  const forget = () => {
    if (missed) endWait(missed)
    missed = undefined
  }
  router.beforeEach(() => {
    forget()
    clearTimeout(timer)
    timer = setTimeout(() => (slow.value = true), 200)
  })
  router.afterEach((_, __, failure) => {
    done()
    if (!failure) sessionStorage.removeItem(RELOADED)
  })
  router.onError(async (fault: Error, { fullPath }, from) => {
    done()
    if (!isMissing(fault)) return
    const isFirst = !from.matched.length
    const part: Part = shallowReactive({ state: 'missing', again: () => void router.push(fullPath).catch(() => {}) })
    const mine: Wait = (missed = { part, close: isFirst ? undefined : forget })
    waitFor(mine)
    await tellMissing(part)
    // the files of an older version are gone; the address itself brings the new one, or it is missing there too
    if (part.state !== 'replaced' || missed !== mine || isFirst || sessionStorage.getItem(RELOADED) === fullPath) return
    sessionStorage.setItem(RELOADED, fullPath)
    location.assign(fullPath)
  })
}

type Params = Readonly<Record<string, string | number | undefined>>
type Query = Readonly<Record<string, string | undefined>>

/** The frame says when a page could not be fetched, and whoever wanted to go there has nothing to add. */
async function going(there: Promise<unknown>): Promise<void> {
  try {
    await there
  } catch (fault) {
    if (!isMissing(fault as Error)) throw fault
  }
}

/** Goes to a route by its name. */
export async function go(name: string, params: Params = {}, query: Query = {}): Promise<void> {
  await going(router.push({ name, params: params, query }))
}

export async function goPath(path: string): Promise<void> {
  await going(router.push(path))
}

/** In place of the page that is open: going back doesn't lead to it again. */
export async function goInstead(path: string): Promise<void> {
  await going(router.replace(path))
}

export async function askToSignIn(): Promise<void> {
  await going(router.replace(signInFor(currentRoute().fullPath)))
}

export const goBack = (): void => router.back()

export function pathFor(name: string, params: Params = {}, query: Query = {}): string {
  return router.resolve({ name, params: params, query }).fullPath
}

/** Changes one parameter of the current route, or takes it out. */
export async function setRouteParam(name: string, value: string | undefined): Promise<void> {
  const { name: route, params, query } = router.currentRoute.value
  const { [name]: _, ...others } = params
  await router.push({ name: route!, query, params: value === undefined ? others : { ...others, [name]: value } })
}

export async function setRouteQuery(name: string, value: string | undefined): Promise<void> {
  const { [name]: _, ...others } = router.currentRoute.value.query
  await router.replace({ query: value === undefined ? others : { ...others, [name]: value } })
}

/** Whether the route leads to a page that is there. */
export const hasPage = (name: string): boolean =>
  router.getRoutes().some(route => route.name === name && route.meta.built)

/** Reactive. */
export const currentRoute = () => router.currentRoute.value

type CurrentRoute = ReturnType<typeof currentRoute>

/** Handlers that run on every change of the route, in the order in which they were added. */
export function onRoute(handler: (to: CurrentRoute, from: CurrentRoute) => void): void {
  router.afterEach((to, from, failure) => {
    if (!failure) handler(to, from)
  })
}
