import { shallowRef } from '@vue/reactivity'
import i18next, { type TOptions } from 'i18next'

export type TextParams = TOptions & Record<string, unknown>
export type Catalogue = Record<string, string>

/** "cs-CZ", "en"; who reads it in a component is drawn anew when it changes. */
const current = shallowRef('cs-CZ')
const changes = shallowRef(0)

/** A count is read by its thousands; other numbers may be a year, and come as they are to be shown. */
const shown = (value: unknown, _: unknown, locale?: string, options?: { interpolationkey?: string }): string =>
  options?.interpolationkey === 'count' && typeof value === 'number' ? value.toLocaleString(locale) : (value as string)

// Keys hold dots and colons of their own. Markup is escaped where a text is shown as markup, not here.
const catalogue = i18next
  .createInstance()
  .use({ type: 'formatter', init: () => {}, add: () => {}, addCached: () => {}, format: shown })
void catalogue.init({
  lng: 'cs-CZ',
  fallbackLng: ['cs'],
  keySeparator: false,
  nsSeparator: false,
  initAsync: false,
  showSupportNotice: false,
  interpolation: { escapeValue: false, alwaysFormat: true },
  resources: {},
} as Parameters<typeof catalogue.init>[0])

const names = shallowRef<ReadonlyMap<string, string>>(new Map())
/** What people call things that are looked up like texts, by their keys. They take the place of the former ones. */
export function setNames(now: Readonly<Catalogue>): void {
  names.value = new Map(Object.entries(now))
}

/** What a text fills in or looks up; no key has any, but a person may have typed them. */
const MARKS = /\$t\(|\{\{/

/** The text of a key in the user's language. A key without a text comes back unchanged, so names typed by users pass. */
export function t(key: string, params?: TextParams): string {
  void current.value
  void changes.value
  const name = names.value.get(key)
  if (name !== undefined) return name
  if (MARKS.test(key)) return key
  return catalogue.t(key, params ?? {})
}

/** The text in another language than the user's own, as for mails and for names written at sign-up. */
export function textIn(locale: string, key: string, params?: TextParams): string {
  return catalogue.t(key, { ...params, lng: locale })
}

export function hasText(key: string): boolean {
  return catalogue.exists(key)
}

export function addTexts(language: string, texts: Catalogue): void {
  catalogue.addResourceBundle(language, 'translation', texts, true, true, { silent: true, skipCopy: true })
  changes.value++
}

export function language(): string {
  return current.value
}

export function setLanguage(locale: string): void {
  void catalogue.changeLanguage(locale)
  current.value = locale
}

/**
 * Texts whose keys differ in their ending alone. The check of the texts reads the endings from here, so a key that is
 * put together at run time is missed no more than a written one.
 */
export function textTable<Ending extends string>(prefix: string, _endings: readonly Ending[]) {
  return (ending: Ending, params?: TextParams): string => t(prefix + ending, params)
}
