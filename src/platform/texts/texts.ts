import { shallowRef } from '@vue/reactivity'

export type TextParams = Record<string, unknown>
export type Catalogue = Record<string, string>

/** "cs-CZ", "en"; who reads it in a component is drawn anew when it changes. */
const current = shallowRef('cs-CZ')
const changes = shallowRef(0)

/** The texts of each language by their keys. */
const catalogues = new Map<string, Map<string, string>>()
/** What is missing in another language is said in this one. */
const COMPLETE = 'cs'

const rules = new Map<string, Intl.PluralRules>()
/** The keys of the forms that may go with a count, the best first: "1 smlouva", "2 smlouvy", "5 smluv". */
function formsFor(language: string, key: string, count: number): string[] {
  const ofLanguage = rules.get(language) ?? new Intl.PluralRules(language)
  rules.set(language, ofLanguage)
  return [...(count === 0 ? ['zero'] : []), ofLanguage.select(count), 'other'].map(form => `${key}_${form}`)
}

/** A text as it stands in the nearest language that has it. */
function find(locale: string, key: string, count?: unknown): { text: string; language: string } | undefined {
  for (const language of [locale, locale.split('-')[0]!, COMPLETE]) {
    const texts = catalogues.get(language)
    const keys = texts && typeof count === 'number' ? [...formsFor(language, key, count), key] : [key]
    const text = texts && keys.map(each => texts.get(each)).find(each => each !== undefined)
    if (text !== undefined) return { text, language }
  }
  return undefined
}

/** A key without a text comes back unchanged. Markup is escaped where a text is shown as markup, not here. */
function say(locale: string, key: string, params: TextParams = {}): string {
  const found = find(locale, key, params.count)
  if (!found) return key
  return found.text.replace(/\{\{(\w+)\}\}/g, (mark, name: string) => {
    // some texts are filled in by whoever asked for them
    if (!Object.hasOwn(params, name)) return mark
    const value = params[name] as string | number | null | undefined
    // a count is read by its thousands; other numbers may be a year, and come as they are to be shown
    return name === 'count' && typeof value === 'number' ? value.toLocaleString(found.language) : String(value ?? '')
  })
}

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
  return say(current.value, key, params)
}

/** The text in another language than the user's own, as for mails and for names written at sign-up. */
export function textIn(locale: string, key: string, params?: TextParams): string {
  return say(locale, key, params)
}

export function hasText(key: string): boolean {
  return find(current.value, key) !== undefined
}

export function addTexts(language: string, texts: Catalogue): void {
  const known = catalogues.get(language) ?? new Map<string, string>()
  for (const [key, text] of Object.entries(texts)) known.set(key, text)
  catalogues.set(language, known)
  changes.value++
}

export function language(): string {
  return current.value
}

export function setLanguage(locale: string): void {
  current.value = locale
}

/**
 * Texts whose keys differ in their ending alone. The check of the texts reads the endings from here, so a key that is
 * put together at run time is missed no more than a written one.
 */
export function textTable<Ending extends string>(prefix: string, _endings: readonly Ending[]) {
  return (ending: Ending, params?: TextParams): string => t(prefix + ending, params)
}
