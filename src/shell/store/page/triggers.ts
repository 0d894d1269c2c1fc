import type { RouteLocationNormalizedLoaded } from 'vue-router'
import { currentRoute, onRoute } from '../../../platform/browser.ts'
import { AppEventsApi } from '../../data/appEvents.ts'
import { getClientOS, getDevicePixelRatio, isMobile, isPhoneApp } from './device.ts'

interface Named {
  name: string
  /** The pattern of the address. */
  path: string
}

/** Where somebody is, and where he came from. */
export interface RouteContext {
  route?: Named | undefined
  oldRoute?: Named | undefined
  params: Readonly<Record<string, unknown>>
  queryParams: Readonly<Record<string, unknown>>
}

const named = ({ name, matched }: RouteLocationNormalizedLoaded): Named | undefined =>
  name ? { name: String(name), path: matched.at(-1)?.path ?? '' } : undefined

const contextOf = (to: RouteLocationNormalizedLoaded, from?: RouteLocationNormalizedLoaded): RouteContext => ({
  route: named(to),
  oldRoute: from && named(from),
  params: to.params,
  queryParams: to.query,
})

let former: RouteLocationNormalizedLoaded | undefined
export const currentContext = (): RouteContext => contextOf(currentRoute(), former)

type Trigger = (context: RouteContext) => void
const triggers: Trigger[] = []

/** The handler runs on every change of the route, after those that were added before it. */
export const addGeneralTrigger = (handler: Trigger): void => void triggers.push(handler)

export function startTriggers(): void {
  onRoute((to, from) => {
    former = from
    for (const trigger of triggers) trigger(contextOf(to, from))
  })
}

/** Tells the server what somebody did; whether it arrives is nobody's concern. */
export function logAppEvent(event: string, data: object = {}, context: RouteContext = currentContext()): void {
  const { route, oldRoute, params, queryParams } = context
  const { userAgent, language, platform, product } = navigator
  void AppEventsApi.logAppEvent
    .call(event, {
      event: { ...data },
      ...(route && { route: { ...route, params, queryParams } }),
      ...(oldRoute && { oldRoute }),
      client: {
        userAgent,
        language,
        platform,
        product,
        system: getClientOS(),
        isMobile: isMobile.any()?.slice() ?? null,
        isPhoneApp: isPhoneApp(),
        screen: { dpr: getDevicePixelRatio(), width: innerWidth, height: innerHeight },
      },
    })
    .catch(() => undefined)
}
