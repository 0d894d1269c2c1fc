import { effectScope, type EffectScope, onScopeDispose } from 'vue'
import { currentUser } from '../../../accounts/data/users.ts'
import { useSubscription } from '../../../platform/browser.ts'
import { reminderAddress } from '../../../platform/data.ts'
import { type Alert, Alerts, AlertsApi } from '../../data/alerts.ts'

let following: EffectScope | undefined
let watchers = 0

/** The user's alerts, followed once however many channels ask for theirs. */
export function useAlerts(): { alertOf(sensorId: string, channel: string): Alert | undefined } {
  if (!watchers++) {
    following = effectScope(true)
    following.run(() => useSubscription(AlertsApi.PUB.ALL))
  }
  onScopeDispose(() => --watchers || following?.stop())
  return { alertOf: (sensor_id, data_type) => Alerts.findOne({ sensor_id, data_type, archived: null }) }
}

/** Where the user gets them. */
export const alertEmail = (): string => reminderAddress(currentUser())
