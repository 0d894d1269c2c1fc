import { watchEffect } from 'vue'
import type { User } from '../../accounts/data/users.ts'
import { user } from '../../platform/browser.ts'
import { publicSettings, setLanguage, textTable } from '../../platform/data.ts'

/**
 * Languages that have all their texts. Numbers follow them: in an English browser "1,234 ha" among Czech words would be read
 * as decimals by one and as thousands by the other.
 */
const LOCALES: Readonly<Record<string, string>> = { cs: 'cs-CZ' }

const farm = textTable('packages.ui-head.', ['title', 'ogTitle', 'ogDescription'])
const city = textTable('packages.ui-head-city.', ['title', 'ogTitle', 'ogDescription'])

function describe(property: string, text: string): void {
  document.querySelector(`meta[property="${property}"]`)?.setAttribute('content', text)
}

/** Title of the page, and what others see of a link to it. */
export function changeTitleAndOG(): void {
  const head = publicSettings.instance === 'city' ? city : farm
  document.title = head('title')
  describe('og:title', head('ogTitle'))
  describe('og:description', head('ogDescription'))
}

/** Keeps everything that speaks in the user's language: the one he chose, else his browser's, as far as it is known. */
export function followLanguage(setKit: (language: string) => void): void {
  watchEffect(() => {
    const chosen = (user() as User | undefined)?.profile?.language
    const wanted = [chosen, ...navigator.languages].filter(each => each !== undefined && each !== null)
    const language = wanted.map(each => each.split('-')[0]!).find(each => each in LOCALES) ?? 'cs'
    setLanguage(LOCALES[language]!)
    setKit(language)
    changeTitleAndOG()
  })
}
