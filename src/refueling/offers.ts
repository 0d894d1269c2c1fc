// What other areas may use of the fillings' screens.
import { whenNeeded } from '../platform/browser.ts'

/** What a key changes, in the form of a machine. */
export const KeyForecast = whenNeeded(() => import('./ui/pairing/KeyForecast.vue'))

/** What a machine has filled up at connected stations; its files come when it is first opened. */
export const RefuelingTab = whenNeeded(() => import('./ui/table/RefuelingTab.vue'))
