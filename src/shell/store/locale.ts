import { watchEffect } from 'vue'
import type { User } from '../../accounts/data/users.ts'
import { user } from '../../platform/browser.ts'
import { publicSettings, setLanguage, textTable } from '../../platform/data.ts'

const KIT_LANGUAGES = ['cs', 'sk', 'en'] as const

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

/** Keeps everything that speaks in the user's language: the one he chose, else his browser's, else Czech. */
export function followLanguage(setKit: (language: string) => void): void {
  watchEffect(() => {
    const chosen = (user() as User | undefined)?.profile?.language
    const language = chosen || navigator.languages[0] || navigator.language || 'cs-CZ'
    setLanguage(language)
    setKit(KIT_LANGUAGES.find(known => language.includes(known)) ?? 'cs')
    changeTitleAndOG()
  })
}
