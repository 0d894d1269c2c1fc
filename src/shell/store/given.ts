// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { Ref } from 'vue'
import { typeNames } from '../../activities/data/typeNames.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { type AreaRoute, areas, currentRoute, session } from '../../platform/browser.ts'
import { call, currentCaller, language, publicSettings } from '../../platform/data.ts'
import { stored } from './cachedCalls.ts'
import { getDevicePixelRatio, isMobile } from './page/device.ts'
import { ClientStorage } from './storage.ts'
import { subsCache as theSubsCache } from './subsCache.ts'

export const isAndroid = (): boolean => Boolean(isMobile.android()) || session.get('platformOverride') === 'Android'

export const isWideWindow = (): boolean => innerWidth > 600

/** The name of a picture's sharper copy, for screens that show it. Its ending has three letters. */
export function getResponsiveImage(name: string): string {
  const ratio = getDevicePixelRatio()
  const suffix = ratio >= 3 ? '@3x' : ratio >= 2 ? '@2x' : ratio >= 1.5 ? '@1.5x' : ''
  return name.slice(0, -4) + suffix + name.slice(-4)
}

export const getFieldThumbnail = (fieldId: string): string => `${publicSettings.thumbsUrl}la_${fieldId}.png`

/** What is left for a page below the bar at its top. */
export const getNetWindowHeight = (): number => innerHeight - (innerWidth < 600 ? 56 : 64)

/** Functions that texts with markup, such as those on the map, call back into the program by the id of a document. */
export const globalHelpers: Record<string, unknown> = { getNetWindowHeight }

/** Who may open each route, by its name. */
export const MAPPED_URL = (): Readonly<Record<string, AreaRoute['may']>> =>
  Object.fromEntries(areas.flatMap(({ routes = [] }) => routes.map(({ name, may }) => [name, may])))

export const subsCache = Object.assign(theSubsCache, {
  getWaitingSubs: (): string[] =>
    Object.entries(theSubsCache.cache).flatMap(([key, entry]) => (entry.ready() ? [] : [key])),
  printWaitingSubs(): void {
    console.log(`subsCache not ready subs: ${subsCache.getWaitingSubs().join(',')}`)
  },
})

/** Null after an error of the server. */
export async function cachedCallPromise(method: string, ...args: unknown[]): Promise<unknown> {
  const key = `${method}_${JSON.stringify(args)}`
  const known = await stored('CACHE', key)
  if (known) return known
  const asker = currentCaller().userId
  try {
    const result = await call(method, ...args)
    if (currentCaller().userId === asker) ClientStorage.setItem('CACHE', key, result)
    return result
  } catch (error) {
    console.error(error)
    return null
  }
}

/** Czech counts none, one, a few (2,5 among them) and many. */
const czech = (n: number) => (n === 0 ? 0 : n === 1 ? 1 : n >= 2 && n <= 4 ? 2 : 3)
const others = (n: number) => (n === 0 ? 0 : n === 1 ? 1 : 2)

/** The form of a text such as "parcel|parcela|parcely|parcel" that fits the count. */
export function getTranslationPlural(text: string, count: number): string {
  const form = language().startsWith('cs') ? czech(count) : others(count)
  return text.split('|')[form] ?? text
}

let spoken: Pick<Console, 'log' | 'dir'> | undefined

/** Silences what the program tells the console, for whoever listens for a message of his own. */
export const DebuggerHelper = {
  disableConsoleLog(): void {
    // a second call must not keep the silence as if it were the console's own voice
    spoken ??= { log: console.log, dir: console.dir }
    console.log = console.dir = () => {}
  },
  enableConsoleLog(): void {
    Object.assign(console, spoken)
    spoken = undefined
  },
}

/** Codes of the built-in activity types and ids of the farm's own. */
export const getAllActivityTypesOptions = (): string[] => [
  ...ActivityType.PLANTS_EXTENDED,
  ...Object.keys(typeNames().own),
]

/** By route; begins anew with the page. */
const shown = new Map<string, number>()

/** Unfolds a page's floating button by itself for a moment, so that a newcomer sees what it holds. */
export function showFixedButton(open: Ref<boolean>): void {
  const route = String(currentRoute().name)
  const times = shown.get(route) ?? 0
  if (times > 0 && times >= publicSettings.ui.showFixedButtonItemsMaxCount) return
  shown.set(route, times + 1)
  setTimeout(() => {
    open.value = true
    setTimeout(() => (open.value = false), 4000)
  }, 3000)
  document.body.addEventListener('click', () => (open.value = false), { once: true })
}
