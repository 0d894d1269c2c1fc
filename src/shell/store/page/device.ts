import { phone, session } from '../../../platform/browser.ts'
import { publicSettings } from '../../../platform/data.ts'

const first = (pattern: RegExp) => () => navigator.userAgent.match(pattern)

const tests = {
  android: first(/Android/i),
  blackberry: first(/BlackBerry/i),
  ios: first(/iPhone|iPad|iPod/i),
  opera: first(/Opera Mini/i),
  windows: first(/IEMobile/i),
}
const systems = Object.keys(tests) as (keyof typeof tests)[]

/** Each answers with what names the device, or null. */
export const isMobile = {
  ...tests,
  any: (): RegExpMatchArray | null => systems.map(system => tests[system]()).find(Boolean) ?? null,
}

export const getClientOS = (): string => systems.find(system => tests[system]()) ?? 'unknown'

/** Somebody who tries the program out may say which phone it is to take him for. */
const isTakenFor = (platform: string) => session.get('platformOverride') === platform
export const isIOS = (): boolean => Boolean(tests.ios()) || isTakenFor('iOS')
export const isAndroid = (): boolean => Boolean(tests.android()) || isTakenFor('Android')
export const isPhoneApp = (): boolean => phone.isApp

export const isWideWindow = (): boolean => innerWidth > 600

/** What is left for a page below the bar at its top. */
export const getNetWindowHeight = (): number => innerHeight - (innerWidth < 600 ? 56 : 64)

export const getDevicePixelRatio = (): number => devicePixelRatio || 1

/** The name of a picture's sharper copy, for screens that show it. Its ending has three letters. */
export function getResponsiveImage(name: string): string {
  const ratio = getDevicePixelRatio()
  const suffix = ratio >= 3 ? '@3x' : ratio >= 2 ? '@2x' : ratio >= 1.5 ? '@1.5x' : ''
  return name.slice(0, -4) + suffix + name.slice(-4)
}

export const getFieldThumbnail = (fieldId: string): string => `${publicSettings.thumbsUrl}la_${fieldId}.png`

/** Functions that texts with markup, such as those on the map, call back into the program by the id of a document. */
export const globalHelpers: Record<string, unknown> = { getNetWindowHeight }
