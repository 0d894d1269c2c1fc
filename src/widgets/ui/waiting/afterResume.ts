import { phone, session } from '../../../platform/browser.ts'

const KEY = 'afterResumePeriod'
const QUIET = 15_000

/** A phone that wakes up needs a moment to find its connection; until then nobody is told that it is gone. */
export const isAfterResume = (): boolean => session.get(KEY) === true

if (phone.isApp) {
  phone.onPause(() => session.set(KEY, true))
  phone.onResume(() => setTimeout(() => session.set(KEY, false), QUIET))
}
