import { type User, Users } from '../../accounts/data/users.ts'
import { userEmailByUser } from '../../accounts/data/userNames.ts'
import { dayOf } from '../../core/data/dates.ts'
import { formatDateTime } from '../../core/data/formatting.ts'
import { writeNumber } from '../../core/data/numbers.ts'
import { sensorUnit } from '../../core/data/sensorChannels.ts'
import { currentCaller, owned, t, textTable, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { answer, asUser, publish, schedule, sendMail, settings } from '../../platform/server.ts'
import {
  type Alert,
  Alerts,
  AlertsApi,
  AlertsLogs,
  type AlertType,
  type Beyond,
  OfflineAlerts,
  OfflineAlertsApi,
} from '../data/alerts.ts'
import { channelTitle } from '../data/channels.ts'
import { type Measured, valueOf } from '../data/measurements.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import { newest } from './records.ts'
import { sendText } from './textMessages.ts'

publish(AlertsApi.PUB.ALL, () => Alerts.find({ user_id: currentCaller().userId ?? '', archived: null }))
// colleagues each have their own, as only one is told by it
answer(OfflineAlertsApi.getOfflineAlert, ({ sensor_id }) =>
  OfflineAlerts.findOne({ sensor_id, user_id: currentCaller().userId ?? '' }),
)

const MINUTE = 60_000
const crossed = textTable('sensors.alerts.beyond.', ['hard_max', 'soft_max', 'soft_min', 'hard_min'])

/** The limit that a value lies beyond, the outer one if both. */
export function beyondOf(alert: Partial<Pick<Alert, Beyond>>, value: number): Beyond | undefined {
  const lies = (limit: Beyond) => {
    const at = alert[limit]
    if (typeof at !== 'number') return false
    return limit.endsWith('max') ? value > at : value < at
  }
  return (['hard_max', 'hard_min', 'soft_max', 'soft_min'] as const).find(lies)
}

/** From within its limits out, from a warning to a danger, or from one end to the other; not back to a warning. */
const isWorse = (now: Beyond | undefined, before: Beyond | null | undefined) =>
  !!now && now !== before && !(before?.startsWith('hard') && before.slice(5) === now.slice(5))

/** What a limit is compared with: hectopascals, as people know them, and all the rain of the day. */
function watchedValue({ address }: Sensor, measured: Measured, channel: string): number | undefined {
  if (channel === 'rainVolume') {
    const today = newest(address ?? '', 'daily')
    return today && dayOf(today.date) === dayOf(new Date()) ? today.rain?.volumeMm : undefined
  }
  const value = valueOf(measured, channel)
  if (typeof value !== 'number') return undefined
  return channel === 'pressure' ? value / 100 : value
}

/** Tells of each limit once, and again only after the value has been within. */
export async function watchValues(sensor: Sensor, measured: Measured): Promise<void> {
  for (const alert of Alerts.find({ sensor_id: sensor._id, is_active: true, archived: null }).fetch()) {
    const value = watchedValue(sensor, measured, alert.data_type)
    if (value === undefined) continue
    const beyond = beyondOf(alert, value)
    if (beyond === (alert.beyond ?? undefined)) continue
    // a danger that has become a warning again was told of already
    const told = beyond && !isWorse(beyond, alert.beyond) ? alert.beyond : beyond
    Alerts.direct.update(alert._id, { $set: { beyond: told ?? undefined } })
    if (!isWorse(beyond, alert.beyond)) continue
    const channel = channelTitle(sensor, alert.data_type)
    const limit = writeNumber(alert[beyond!]!)
    const unit = sensorUnit(alert.data_type)
    const text = crossed(beyond!, {
      ...{
        name: sensor.name,
        channel,
        limit: `${limit} ${unit}`.trim(),
        value: `${writeNumber(value)} ${unit}`.trim(),
      },
    })
    const sent = { alert, crossing: { beyond: beyond!, value, date: new Date() }, alert_type: 'data_alert' as const }
    const isTold = await tell(alert.user_id, sensor, text, { email: alert.send_email, phone: alert.send_sms }, sent)
    // the next value tries again
    if (!isTold) Alerts.direct.update(alert._id, { $set: { beyond: alert.beyond } })
  }
}

/** Tells once of a sensor that has fallen silent, and again only after it has reported. */
export async function watchSilence(now = new Date()): Promise<void> {
  for (const alert of OfflineAlerts.find({ is_active: true }).fetch()) {
    const sensor = Sensors.findOne({ _id: alert.sensor_id, archived: null })
    if (!sensor || sensor.offline_alert === false || !alert.max_offline_mins) continue
    // one that has never reported is missed from the moment that somebody waits for it
    const last = Number(sensor.last_data?.date ?? alert.last_update ?? alert.created)
    if (now.getTime() - last < alert.max_offline_mins * MINUTE) continue
    if (alert.last_sent_at && Number(alert.last_sent_at) > last) continue
    OfflineAlerts.direct.update(alert._id, {
      $set: { last_sent_at: now, sending_counts: (alert.sending_counts ?? 0) + 1 },
    })
    const text = t(sensor.last_data?.date ? 'sensors.alerts.silent' : 'sensors.alerts.neverHeard', {
      ...{ name: sensor.name, date: formatDateTime(new Date(last)) },
    })
    const sent = { alert: { sensor_id: sensor._id }, crossing: { date: now }, alert_type: 'offline_alert' as const }
    const isTold = await tell(alert.user_id, sensor, text, { email: true }, sent)
    if (!isTold) OfflineAlerts.direct.update(alert._id, { $set: { last_sent_at: alert.last_sent_at } })
  }
}

interface Sent {
  alert: Partial<Alert>
  crossing: { beyond?: Beyond; value?: number; date: Date }
  alert_type: AlertType
}

/**
 * Whoever has left the farm, or lost the sensor or the right, hears nothing of it any more. False when there was somebody to tell
 * and no message went out.
 */
async function tell(
  userId: string,
  sensor: Sensor,
  text: string,
  by: { email?: boolean | null | undefined; phone?: boolean | null | undefined },
  sent: Sent,
): Promise<boolean> {
  const person = Users.findOne({ _id: userId, deleted: null })
  const mayKnow = () => userIsInRoleOrIsCompanyAdmin('sensors.view') && !!Sensors.findOne(owned(sensor._id))
  if (!person || !asUser(userId, mayKnow)) return true
  const email = by.email ? addressOf(person) : ''
  const phone = by.phone ? person.profile?.phone : ''
  const mail = { subject: text, text: `${text}\n\n${settings.rootUrl}/senzory/?openTab=${sensor._id}` }
  const ways = [
    ...(email ? [{ to: { recipient_email: email }, send: () => sendMail({ to: email, ...mail }) }] : []),
    ...(phone ? [{ to: { recipient_phone: phone }, send: () => sendText(phone, text) }] : []),
  ]
  let isTold = !ways.length
  for (const { to, send } of ways)
    try {
      await send()
      AlertsLogs.insert({ ...sent, ...to, user_id: userId, company_id: person.companyId ?? undefined })
      isTold = true
    } catch (error) {
      console.error(`An alert of sensor ${sensor._id} could not be sent:`, error)
    }
  return isTold
}

const addressOf = (person: User) => person.profile?.info_email || userEmailByUser(person)

schedule('* * * * *', () => watchSilence())
