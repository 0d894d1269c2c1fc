import { phone, session } from '../../../platform/browser.ts'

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
export const isPhoneApp = (): boolean => phone.isApp

export const getDevicePixelRatio = (): number => devicePixelRatio || 1
