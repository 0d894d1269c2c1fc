import { type App, watch } from 'vue'
import { useLocale } from 'vuetify'
import { linkStatus, phone, session, userId } from '../../../platform/browser.ts'
import { publicSettings } from '../../../platform/data.ts'
import { PushApi } from '../../data/pushTokens.ts'
import { $dialog } from '../dialogs.ts'
import { followLanguage } from '../locale.ts'
import { loadOutsideScripts } from './outsideScripts.ts'
import { startTriggers } from './triggers.ts'

const FIRST_LOOK = 10_000
const PATIENCE = 60_000

/** Who can't reach the server for a minute may be offered to load the page anew. */
function watchConnection(): void {
  const offer = () => session.set('showReloadPanel', true)
  watch(linkStatus, status => status === 'connecting' && setTimeout(offer, PATIENCE), { immediate: true })
}

/** The phone is registered for each user who signs in, so notices find the one who holds it. */
function registerForNotices(): void {
  let token = ''
  const register = () => {
    if (token && userId()) void PushApi.update.call({ appName: 'Orvana', token, userId: '' }).catch(() => undefined)
  }
  phone.onPushToken(told => {
    token = told
    register()
  })
  watch(userId, register)
}

/** Visitors do without what only a farm needs. */
function onceSignedIn(begin: () => void): void {
  if (userId()) begin()
  else watch(() => userId() !== undefined, begin, { once: true })
}

/** What goes on as long as the page is open, whoever is signed in. */
export default function run(app: App): void {
  const { current } = app.runWithContext(useLocale)
  followLanguage(language => (current.value = language))
  app.config.globalProperties.$dialog = $dialog
  startTriggers()
  loadOutsideScripts()
  if (publicSettings.pushEnabled) registerForNotices()
  setTimeout(watchConnection, FIRST_LOOK)
  onceSignedIn(() => void import('../onboarding/process.ts').then(({ OnboardingProcess }) => OnboardingProcess.setup()))
}
