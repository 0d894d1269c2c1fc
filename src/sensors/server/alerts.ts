import { type User, Users } from '../../accounts/data/users.ts'
import { dayOf } from '../../core/data/dates.ts'
import { formatDateTime } from '../../core/data/formatting.ts'
import { writeNumber } from '../../core/data/numbers.ts'
import { reportsEvery } from '../../core/data/sensors/index.ts'
import {
  currentCaller,
  type DocumentOf,
  Failure,
  owned,
  reminderAddress,
  t,
  textTable,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import {
  answer,
  asUser,
  onTextGivenUp,
  publish,
  readInTurns,
  remind,
  schedule,
  sendText,
  settings,
  textMessages,
  withoutAddresses,
} from '../../platform/server.ts'
import {
  type Alert,
  Alerts,
  AlertsApi,
  AlertsLogs,
  type Beyond,
  OfflineAlerts,
  OfflineAlertsApi,
} from '../data/alerts.ts'
import { channelTitle, inUnit, SensorsConfigs } from '../data/channels.ts'
import { type Measured, valueOf } from '../data/measurements.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import { newest, Raw } from './records.ts'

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

/** Whether a value deserves another alert: it has left its limits, a warning became a danger, or it lies at the other end. */
const isWorse = (now: Beyond | undefined, before: Beyond | null | undefined) =>
  !!now && now !== before && !(before?.startsWith('hard') && before.slice(5) === now.slice(5))

/** What a limit is compared with: the value in the unit that people know, and all the rain of the day. */
function watchedValue({ address }: Sensor, measured: Measured, channel: string): number | undefined {
  if (channel === 'rainVolume') {
    const today = newest(address ?? '', 'daily')
    return today && dayOf(today.date) === dayOf(new Date()) ? today.rain?.volumeMm : undefined
  }
  const value = valueOf(measured, channel)
  return typeof value === 'number' ? inUnit(channel, value) : undefined
}

type Way = 'email' | 'sms'
const WAYS: readonly Way[] = ['email', 'sms']
/** An alert names the time of a value that is older than this, or it would be taken for the present one. */
const DATED_AFTER = 15 * MINUTE

const HOUR = 60 * MINUTE
/** How long a value is back within its limits before it can cross them anew: on a cold night it wobbles around them. */
const BACK_FOR = 3 * HOUR
/** After this long without a value a crossing is a new one too, unless the device always takes its time. */
const LONG_SILENCE = 12 * HOUR
/** Of a device that seldom reports, one value that lies this far within the limits is enough, in the channel's unit. */
const CLEAR_MARGIN = 1

/**
 * Sends one alert for each limit that is crossed, and another only after the value has returned for good. Values that are
 * no news any more only show such a return: a station may send its warm day together with the next frost.
 */
export async function watchValues(sensor: Sensor, measured: Measured, date: Date, isNews = true): Promise<void> {
  const watches = Alerts.find({ sensor_id: sensor._id, is_active: true, archived: null }).fetch()
  await Promise.all(watches.map(alert => watchValue(alert, sensor, measured, date, isNews)))
}

/** Time of the newest value that each alert was compared with: modules of a station report their channels apart. */
const comparedAt = new Map<string, number>()

/** A value that an alert watches. */
interface Watched {
  alert: Alert
  sensor: Sensor
  value: number
  date: Date
  /** A newer value was compared before: this one may still send an alert, but doesn't show how the channel stands now. */
  isPast: boolean
}
const timeBefore = ({ sensor, date }: Watched) => newest(sensor.address ?? '', 'all', +date - 1)?.date.getTime()

async function watchValue(
  alert: Alert,
  sensor: Sensor,
  measured: Measured,
  date: Date,
  isNews: boolean,
): Promise<void> {
  const value = watchedValue(sensor, measured, alert.data_type)
  if (value === undefined) return
  // after a start only the time of the station's newest message is known, which may have been about another channel
  const isPast = +date <= (comparedAt.get(alert._id) ?? Number(sensor.last_data?.date ?? 0) - HOUR)
  if (!isPast) comparedAt.set(alert._id, +date)
  const watched = { alert, sensor, value, date, isPast }
  const beyond = beyondOf(alert, value)
  if (!beyond) return noteWithin(watched)
  if (alert.told?.within && !isPast) Alerts.direct.update(alert._id, { $unset: { 'told.within': true } })
  if (isNews) await tellBeyond(watched, beyond)
}

/** Once a value is back within its limits for good, the next crossing is told anew. */
function noteWithin(watched: Watched): void {
  const { alert, value, date, isPast } = watched
  if (!alert.told || isPast) return
  const { within } = alert.told
  const isSeldom = () => +date - (timeBefore(watched) ?? +date) >= BACK_FOR
  const isClear = () => ![value - CLEAR_MARGIN, value + CLEAR_MARGIN].some(near => beyondOf(alert, near))
  // the rain of a day only grows, and begins anew with the next
  const isBack = alert.data_type === 'rainVolume' || (within ? +date - +within >= BACK_FOR : isClear() && isSeldom())
  if (isBack) Alerts.direct.update(alert._id, { $unset: { told: true } })
  else if (!within) Alerts.direct.update(alert._id, { $set: { 'told.within': date } })
}

/** Sends an alert in each way that has not told of this crossing yet. */
async function tellBeyond(watched: Watched, beyond: Beyond): Promise<void> {
  const { alert, sensor, value, date, isPast } = watched
  // nobody knows how it was while the station measured nothing
  const before = alert.told && !isPast ? timeBefore(watched) : undefined
  const silence = before ? +date - before : 0
  const isUnknown = silence > LONG_SILENCE && silence > usualSilence(sensor, before!) * MINUTE
  const told = isUnknown ? undefined : alert.told
  const text = crossingText(alert, sensor, beyond, value, date)
  const sent = { alert, crossing: { beyond, value, date }, alert_type: 'data_alert' as const }
  const ways = WAYS.filter(way => alert[`send_${way}`] && isWorse(beyond, told?.[way]))
  if (!ways.length || alertsInDay(alert, date) >= MOST_ALERTS_IN_DAY) return
  await Promise.all(
    ways.map(async way => {
      if (await tell(alert, way, sensor, text, sent))
        Alerts.direct.update(alert._id, { $set: { [`told.${way}`]: beyond } })
    }),
  )
}

/** A loose contact jumps from one end to the other all day, and the farm's messages are needed for other sensors too. */
const MOST_ALERTS_IN_DAY = 20
function alertsInDay({ _id }: Alert, date: Date): number {
  const lately = { $gte: new Date(+date - 24 * HOUR) }
  return AlertsLogs.find({ sent_at: lately, 'crossing.date': lately, 'alert._id': _id }).count()
}

const nameIn = ({ name }: Sensor) => withoutAddresses(name) || t('sensors.alerts.unnamed')

function crossingText(alert: Alert, sensor: Sensor, beyond: Beyond, value: number, date: Date): string {
  const unit = SensorsConfigs.getConfig(alert.data_type)?.unit ?? ''
  const written = (number: number) => `${writeNumber(number)} ${unit}`.trim()
  const text = crossed(beyond, {
    name: nameIn(sensor),
    channel: withoutAddresses(channelTitle(sensor, alert.data_type)),
    limit: written(alert[beyond]!),
    value: written(value),
  })
  const isLate = Date.now() - date.getTime() > DATED_AFTER
  return isLate ? t('sensors.alerts.late', { text, date: formatDateTime(date) }) : text
}

/**
 * Minutes without a message that are usual of a device: one gets lost now and then, and seldom two in a row. Of a new one
 * that doesn't tell how often it reports, two days are waited for.
 */
function usualSilence(sensor: Sensor, last: number): number {
  const address = sensor.address ?? ''
  const times = Raw.read(address, last - 60 * 24 * HOUR, last, 20).map(({ time }) => time)
  const pauses = times.slice(1).map((time, i) => time - times[i]!)
  const said = reportsEvery(sensor)
  if (pauses.length < 2 && !said) return 2 * 24 * 60
  const inOrder = pauses.toSorted((one, other) => one - other)
  const usual = (inOrder[Math.floor(pauses.length / 2)] ?? 0) / MINUTE
  return 3 * Math.max(usual, newPause(pauses) / MINUTE, said ?? 0) + 10
}

/** Somebody may have told a device to report less often: the last two pauses are alike then. */
function newPause(pauses: readonly number[]): number {
  const [shorter = 0, longer = 0] = pauses.slice(-2).sort((one, other) => one - other)
  return longer <= 1.1 * shorter ? shorter : 0
}

/** Sends one alert about a sensor that has fallen silent, and another only after it has reported. */
export async function watchSilence(now = new Date()): Promise<void> {
  for await (const alert of readInTurns(OfflineAlerts.find({ is_active: true }))) {
    const sensor = Sensors.findOne({ _id: alert.sensor_id, archived: null })
    if (!sensor || sensor.offline_alert === false || !alert.max_offline_mins) continue
    // one that has never reported is missed from the moment that somebody waits for it
    const last = Number(sensor.last_data?.date ?? alert.last_update ?? alert.created)
    if (now.getTime() - last < alert.max_offline_mins * MINUTE) continue
    if (alert.last_sent_at && Number(alert.last_sent_at) > last) continue
    if (sensor.last_data?.date && now.getTime() - last < usualSilence(sensor, last) * MINUTE) continue
    const text = t(sensor.last_data?.date ? 'sensors.alerts.silent' : 'sensors.alerts.neverHeard', {
      name: nameIn(sensor),
      date: formatDateTime(new Date(last)),
    })
    const sent = { alert: { sensor_id: sensor._id }, crossing: { date: now }, alert_type: 'offline_alert' as const }
    if (await tell(alert, 'email', sensor, text, sent))
      OfflineAlerts.direct.update(alert._id, { $set: { last_sent_at: now }, $inc: { sending_counts: 1 } })
  }
}

type Sent = Pick<DocumentOf<typeof AlertsLogs>, 'alert' | 'crossing' | 'alert_type'>

/** Alerts that are being sent: the next value must not send a slow one again. */
const onTheirWay = new Set<string>()

/**
 * Answers whether the alert went out; if not, it is tried again later. A user who has left the farm, or lost the sensor or
 * the right, gets none any more.
 */
async function tell(
  { _id, user_id }: Pick<Alert, '_id' | 'user_id'>,
  way: Way,
  sensor: Sensor,
  text: string,
  sent: Sent,
): Promise<boolean> {
  const person = Users.findOne({ _id: user_id, deleted: null })
  const mayKnow = () => userIsInRoleOrIsCompanyAdmin('sensors.view') && !!Sensors.findOne(owned(sensor._id))
  if (way === 'sms' && (textMessages.source() === 'off' || !person?.profile?.phone)) return false
  const message = `${_id} ${way}`
  if (!person || onTheirWay.has(message) || !asUser(user_id, mayKnow)) return false
  onTheirWay.add(message)
  try {
    // the log bears the id of the text message, which may still fail
    const { _id, refusal } = way === 'sms' ? texted(person, text) : {}
    const more = [`${settings.rootUrl}/senzory/?openTab=${sensor._id}`, refusal && t(refusal)]
    const mail = { subject: text, text: [text, ...more].filter(Boolean).join('\n\n') }
    if (!_id && !(await remind([person], mail))) return false
    const recipient = _id ? { recipient_phone: person.profile?.phone } : { recipient_email: reminderAddress(person) }
    AlertsLogs.insert({
      ...(_id && { _id }),
      ...sent,
      ...recipient,
      user_id,
      company_id: person.companyId ?? undefined,
    })
    return true
  } catch (error) {
    console.error(`An alert of sensor ${sensor._id} could not be sent:`, error)
    return false
  } finally {
    onTheirWay.delete(message)
  }
}

/** A frost has to be heard of: what may not go out as a text message is mailed, with the reason. */
function texted(person: User, text: string): { _id?: string; refusal?: string | undefined } {
  try {
    return { _id: sendText(person, text) }
  } catch (failure) {
    if (failure instanceof Failure) return { refusal: failure.reason }
    throw failure
  }
}

/** An alert whose text message failed is sent again with the next value, unless a worse one was sent meanwhile. */
onTextGivenUp(_id => {
  const { alert, crossing } = AlertsLogs.findOne(_id) ?? {}
  AlertsLogs.remove(_id)
  if (alert?._id && crossing?.beyond)
    Alerts.direct.update({ _id: alert._id, 'told.sms': crossing.beyond }, { $unset: { 'told.sms': true } })
})

schedule('* * * * *', () => watchSilence())
