/*
 * Tests the sensors' server from the outside: readings go in through receive and receiveAll, and
 * what comes of them is read through the server's methods, the collections, an exported file or
 * the mails and text messages sent. Jana owns the station, Eva may only view the sensors of the
 * same company, and the stranger belongs elsewhere. Each test gets a new station with an address
 * of its own, while the people and the server are shared by the whole run. Mails are caught in a
 * list, and text messages by whatever sender a test puts in.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../accounts/data/users.ts'
import { addTexts } from '../../platform/data.ts'
import { settings, textMessages } from '../../platform/server.ts'
import { sendWaiting } from '../../platform/messages/server/messages.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { formatDateTime } from '../../core/data/formatting.ts'
import coreTexts from '../../core/texts/cs.json' with { type: 'json' }
import { Alerts, AlertsLogs, OfflineAlerts } from '../data/alerts.ts'
import type { SensorRecord } from '../data/measurements.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import type { WidgetRecord } from '../data/widget.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import { watchSilence } from './alerts.ts'
import './index.ts'
import { thePastWeather } from './pastWeather.ts'
import { type Message, receive, receiveAll } from './receive.ts'
import { condenseAgain, newest, newestWithWind, Raw, recordsOf } from './records.ts'
import { moveData } from './repairs.ts'

/**
 * vi.mock is lifted above the imports, so what its factory uses has to be lifted with it.
 */
const mails = vi.hoisted(() => [] as { to: unknown; subject: string }[])
/**
 * Each mail waits for this promise. It is settled from the start; a test that wants a mail to stay
 * on its way puts an open one in its place.
 */
const line = vi.hoisted(() => ({ free: Promise.resolve() }))
vi.mock('../../platform/mail/server/mail.ts', async original => ({
  ...(await original<object>()),
  // The mail is noted before the promise settles, so the length of the list counts mails that were
  // begun, not those that arrived.
  sendMail(mail: { to: unknown; subject: string }) {
    mails.push(mail)
    return line.free
  },
}))

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let eva: Client
let stranger: Client
let company: string
let station: Sensor
/**
 * Never set back: the readings of earlier tests stay in store, and only a new address keeps them
 * away from the next station.
 */
let count = 0

const MINUTE = 60_000
/** The last whole hour but some, so that nothing measured lies ahead. */
const at = (minutes: number, hoursAgo = 6) =>
  new Date(Math.floor(Date.now() / 3_600_000) * 3_600_000 - hoursAgo * 3_600_000 + minutes * MINUTE)
/**
 * A date in `more` wins over the minutes, which is why many tests pass 0 and a date of their own.
 * The data is merged last, so that temp1 stays beside the other values.
 */
const say = (minutes: number, temp1: number, more: Partial<Message> = {}) =>
  receive({ address: station.address!, date: at(minutes), ...more, data: { temp1, ...more.data } })
const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE)
/**
 * From 48 hours before the last whole hour until now, in the form in which the methods take it: a
 * list of spans for each address.
 */
const ranges = (address = station.address!) => ({ [address]: [[at(0, 48), new Date()]] })

beforeAll(async () => {
  // The texts have to be there before anything is told, since the tests compare whole Czech
  // sentences.
  addTexts('cs', { ...coreTexts, ...texts })
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  company = Users.findOne(jana.userId)!.companyId!
  eva = await server.person('eva@farma.cz', { companyId: company, roles: { [company]: ['sensors.view'] } })
  stranger = await server.person('karel@statek.cz')
})
afterAll(() => server.close())
beforeEach(() => {
  // Alerts and their logs go as well, or a limit set in one test would add to the mails and counts
  // of another. Users stay, so a test that needs a phone number or a verified address sets it
  // itself.
  for (const each of [Sensors, Alerts, AlertsLogs, OfflineAlerts]) each.remove({})
  mails.length = 0
  const _id = Sensors.insert({
    name: 'Za humny',
    address: `AB${++count}`,
    type: 'meteo8',
    sensors: ['temp1', 'soil1'],
    user_id: [jana.userId!],
    company_id: [company],
    settings: { battery: true },
  })
  // A copy as it was at the start. Tests that look for a change have to find the sensor again.
  station = Sensors.findOne(_id)!
})

test('an hour stands for what came within it, a day for its hours, and both follow what comes late', async () => {
  const soil = (hum: number) => ({ data: { soil1: { hum } } })
  await say(0, 10, { rain: { volumeMm: 0.2 }, ...soil(20) })
  await say(30, 20, { rain: { volumeMm: 0.5 }, data: { soil1: { hum: 30 }, windDir: 'err' } })
  await say(60, 40)
  const spans = async (span: string) =>
    (await jana.call<SensorRecord[]>('Orvana_MqttAggregated_GetDeltas', ranges(), span)).map(each => [
      each.data?.temp1,
      each.min_temp1,
      each.max_temp1,
      each.rain?.volumeMm,
    ])
  // The first hour holds 10 and 20, so 15 on average, and 0.2 + 0.5 mm of rain. The second has one
  // reading that said nothing of rain, which gives undefined and not zero.
  expect(await spans('hourly')).toEqual([
    [15, 10, 20, 0.7],
    [40, 40, 40, undefined],
  ])
  // the middle of the night may lie between them
  const isOneDay = at(0).getDate() === at(60).getDate()
  // The day is the mean of its hours, (15 + 40) / 2 = 27.5, and not of the three readings, which
  // would give 23.3.
  if (isOneDay) expect(await spans('daily')).toEqual([[27.5, 10, 40, 0.7]])
  // This one falls into the first hour after the second has begun: (10 + 20 + 0) / 3 = 10, and the
  // lowest value becomes 0.
  await say(15, 0)
  expect((await spans('hourly'))[0]).toEqual([10, 0, 20, 0.7])
  const [hour] = await jana.call<SensorRecord[]>('Orvana_MqttAggregated_GetDeltas', ranges(), 'hourly')
  // Soil moisture is averaged over the two readings that had it, (20 + 30) / 2. A wind direction
  // is no number and comes through as it was said.
  expect(hour!.data).toMatchObject({ soil1: { hum: 25 }, windDir: 'err' })
  // what came late is no news of how it stands now
  expect(Sensors.findOne(station._id)!.last_data?.data?.temp1).toBe(40)
})

test('nobody reads what a stranger has measured, nor takes his address', async () => {
  await say(0, 10)
  const { address } = station
  const asked: [string, ...unknown[]][] = [
    ['Orvana_MqttRecords_GetDeltas', ranges()],
    ['Orvana_MqttAggregated_GetDeltas', ranges()],
    ['Orvana_MqttAggregated_Daily', address, at(0, 48), new Date()],
    ['Orvana_Mqtt_GetLastSensorsData', { addrs: [address] }],
  ]
  // Eva shows that there is something to read, so the stranger's empty list comes from the missing
  // right and not from a missing record.
  for (const [method, ...args] of asked) {
    expect(await eva.call(method, ...args), method).not.toEqual([])
    expect(await stranger.call(method, ...args), method).toEqual([])
  }
  // Of the same company, but with a right to the stores only: belonging to the farm is not enough
  // to read its sensors.
  const idle = await server.person(`pepa${count}@farma.cz`, {
    companyId: company,
    roles: { [company]: ['stores.view'] },
  })
  for (const somebody of [stranger, idle])
    expect(await somebody.call('Orvana_Mqtt_GetLastSensorData', { address })).toBeUndefined()
  await expect(stranger.call('Orvana_Sensors_SubmitSensor', { name: 'Moje', address })).rejects.toMatchObject({
    reason: 'sensors.addressTaken',
  })
  // To view is not to change: Eva reads the station above, yet may not rename it.
  await expect(eva.call('Orvana_Sensors_SubmitSensor', { _id: station._id, name: 'x' })).rejects.toBeTruthy()
  await expect(stranger.call('Orvana_Widget_GetSettings', { sensor_id: station._id })).rejects.toBeTruthy()
  const alert = { sensor_id: station._id, data_type: 'temp1', is_active: true }
  await expect(stranger.call('Orvana_Alerts_SubmitAlert', alert)).rejects.toMatchObject({ reason: 'sensor_not_found' })
})

/**
 * Asks for the single readings of the station as Jana and gives the lines of the file. The first
 * line is the head, so the first reading stands at index 1.
 */
async function fileSince(from: Date): Promise<string[]> {
  const asked = new URLSearchParams({ aggregationType: 'all', from: String(from), to: String(new Date()) })
  const url = `http://127.0.0.1:${server.port}/export/aggregation/csv/${station.address}?${asked}`
  const file = await fetch(url, { headers: { authorization: `Bearer ${jana.token}` } })
  return (await file.text()).split('\r\n')
}

test('what somebody has folded up and filtered on his page is told to him alone', async () => {
  const [_id, address] = [jana.userId, 'stanice']
  await jana.call('Orvana_SensorsSettings_SubmitSettings', { _id, address, collapsed: ['rain'] })
  await jana.call('Orvana_SensorsFilterSettings_SubmitSettings', { _id, filter: { period: 'week' } })
  const kept = async (who: Client) => [
    await who.call('Orvana_SensorsSettings_GetSettings', { _id, address }),
    await who.call('Orvana_SensorsFilterSettings_GetSettings', { _id }),
  ]
  expect(await kept(jana)).toEqual([['rain'], { period: 'week' }])
  // The stranger sends Jana's id along and still gets the empty defaults: who asks decides, not
  // the id in the question.
  expect(await kept(stranger)).toEqual([[], null])
})

test('spreadsheets read the numbers of a file as such', async () => {
  Sensors.update(station._id, { $set: { sensors: ['pressure'] } })
  await say(0, 10, { data: { pressure: 100_452 } })
  // Pascals go in, hundreds of them come out, with a decimal comma: 100 452 becomes 1004,52.
  expect((await fileSince(at(0, 48)))[1]).toMatch(/;1004,52$/)
})

test('of the files that a farm asks for at once, each is written whole before the next', async () => {
  // Readings a millisecond apart. They are waited for, so that each of the three files finds the
  // full 3000.
  const stored = Array.from({ length: 3000 }, (_, i) => Raw.add(station.address!, +at(0) + i, { data: { temp1: 10 } }))
  await Promise.all(stored)
  const reading = vi.spyOn(Raw, 'read')
  // Each file begins an hour earlier than the one before it. All hold the same readings, but the
  // start tells whose read it was.
  const files = await Promise.all([1, 2, 3].map(hours => fileSince(at(0, 6 + hours))))
  const begun = reading.mock.calls.map(([, from]) => from)
  reading.mockRestore()
  expect(files.map(lines => lines.length)).toEqual([3001, 3001, 3001])
  // Counts how often the start differs from that of the read before. Three files one after another
  // give three; if their reads were mixed, as in A, B, A, C, there would be more.
  expect(begun.filter((from, i) => from !== begun[i - 1])).toHaveLength(3)
})

test('placing a sensor keeps all else of it', async () => {
  await jana.call('Orvana_Sensors_SubmitSensor', { _id: station._id, name: 'Nová', location: { lat: 50, lng: 15 } })
  expect(Sensors.findOne(station._id)).toMatchObject({ name: 'Nová', address: station.address, type: 'meteo8' })
})

test('a frost is told once, and again when it turns into a danger; some warm minutes make no other one of it', async () => {
  const alert = { sensor_id: station._id, data_type: 'temp1', is_active: true, send_email: true, send_sms: true }
  const _id = await jana.call<string>('Orvana_Alerts_SubmitAlert', { ...alert, soft_min: 2, hard_min: -2 })
  // A sensor has one alert for each kind of value, so a second one for temp1 is refused even
  // without limits.
  await expect(jana.call('Orvana_Alerts_SubmitAlert', alert)).rejects.toMatchObject({
    error: 'alerts.edit.duplication',
  })
  // A text message needs both a phone number and a proved mail address; later tests show what
  // happens when one of them is missing.
  Users.update(jana.userId, { $set: { 'profile.phone': '777 123 456', 'emails.0.verified': true } })
  // that she has proved her address is told, too
  mails.length = 0
  const messages: string[] = []
  textMessages.use(async ({ text }) => void messages.push(text))
  const told: number[] = []
  const begun = +ago(40)
  for (const [i, temperature] of [5, 1, 0, -3, -1, -4, 3, 1].entries()) {
    await say(0, temperature, { date: new Date(begun + i * MINUTE) })
    told.push(mails.length)
  }
  // One degree is below the soft limit of 2 and is told; −3 passes the hard limit of −2 and is
  // told again. The minute at 3 °C does not end the frost, so the 1 °C after it stays quiet.
  expect(told).toEqual([0, 1, 1, 2, 2, 2, 2, 2])
  // those who read it hours later would take it for now
  expect(mails[0]!.subject).toBe(
    `Za humny: Teplota vzduchu 1 °C, pod mezí 2 °C. Naměřeno ${formatDateTime(new Date(begun + MINUTE))}.`,
  )
  // Two mails and two text messages, each with a line of its own in the log.
  expect(AlertsLogs.find({ alert_type: 'data_alert' }).count()).toBe(4)
  // Text messages leave apart from the storing of a value, so they have to be waited for.
  await expect.poll(() => messages.length).toBe(2)
  await jana.call('Orvana_Alerts_RemoveAlert', { _id })
  await say(0, -9, { date: ago(10) })
  expect(mails).toHaveLength(2)
})

test('the frosts of past days that a station could not tell are no news, the one of now is', async () => {
  const alert = { sensor_id: station._id, data_type: 'temp1', is_active: true, send_email: true, soft_min: 0 }
  await jana.call('Orvana_Alerts_SubmitAlert', alert)
  const backlog = [-1, 1, -2, 2, -3, 3].map((temp1, i) => ({ date: at(i * 10, 48), data: { temp1 } }))
  // receiveAll is done when the readings are stored; its `told` settles only when the alerts have
  // gone through them. Without waiting for both, the empty list below would prove nothing.
  await (
    await receiveAll(station.address!, backlog)
  ).told
  expect(mails).toHaveLength(0)
  const frost = { date: ago(1), data: { temp1: -4 } }
  // The same frost arrives twice at once, each time as an object of its own, and may be told once
  // only.
  await Promise.all([1, 2].map(async () => (await receiveAll(station.address!, [{ ...frost }])).told))
  await say(0, 5, { date: ago(0) })
  // Dated before the 5 °C that has already come in, so it belongs to the frost that was told.
  await say(0, -5, { date: ago(0.5) })
  expect(mails).toHaveLength(1)
})

/**
 * Five pairs, a minute apart: a pressure, and after it a temperature dated some seconds earlier.
 * With 240 the frost of five minutes ago is dated nine minutes ago, so each temperature is older
 * than the newest thing the station has said.
 */
const minutesApart = (seconds: number) =>
  [5, 4, 3, 2, 1].flatMap((past): [number, Partial<Message>][] => [
    [past * 60, { data: { pressure: 100_000 } }],
    [past * 60 + seconds, { data: { temp1: -past } }],
  ])
const rain = { rain: { volumeMm: 2 } }
// In the fourth case 4e5 seconds are more than four and a half days, and the reading of 120
// seconds ago comes twice. In the last one 2 + 2 + 2 mm pass the limit of 5 only with the third
// message, which is the oldest.
test.each<[string, [secondsAgo: number, said: Partial<Message>][]]>([
  ['by a module whose clock is a little slow', minutesApart(5)],
  ['by a module whose clock is slow', minutesApart(240)],
  ['after the warmer minutes that followed it', [[60, { data: { temp1: 4 } }], [120, { data: { temp1: -1 } }]]], // prettier-ignore
  ['and again by a station that was silent for days', [[4e5, { data: { temp1: 4 } }], [120, { data: { temp1: -1 } }], [60, { data: { temp1: 2 } }], [120, { data: { temp1: -1 } }]]], // prettier-ignore
  ['as much rain, the newest first', [[1, rain], [2, rain], [3, rain]]], // prettier-ignore
])('what is beyond a limit reaches people once, told %s', async (_, said) => {
  const alert = { sensor_id: station._id, is_active: true, send_email: true }
  await jana.call('Orvana_Alerts_SubmitAlert', { ...alert, data_type: 'temp1', soft_min: 0 })
  await jana.call('Orvana_Alerts_SubmitAlert', { ...alert, data_type: 'rainVolume', soft_max: 5 })
  // Taken once, so that two messages with the same number of seconds carry the very same date.
  const now = Date.now()
  // One after the other, because the order in which they arrive is what is tested.
  for (const [secondsAgo, measured] of said)
    await receive({ address: station.address!, date: new Date(now - secondsAgo * 1000), ...measured })
  expect(mails).toHaveLength(1)
})

test.each([0, 5])('each night has its frost, also told %d s behind another channel', async seconds => {
  const alert = { sensor_id: station._id, data_type: 'temp1', is_active: true, send_email: true, soft_min: 0 }
  await jana.call('Orvana_Alerts_SubmitAlert', alert)
  // Only the date is replaced. Timers go on as usual, so whatever waits inside the server still
  // gets its turn.
  vi.useFakeTimers({ toFake: ['Date'] })
  const begin = Date.now()
  for (let hour = 0; hour < 72; hour++) {
    vi.setSystemTime(begin + hour * 60 * MINUTE)
    const tell = (data: Partial<Message>['data'], late = 0) =>
      receive({ address: station.address!, date: new Date(Date.now() - late * 1000), ...(data && { data }) })
    await tell({ pressure: 100_000 })
    // Six hours of frost and eighteen warm ones, three times over. Unlike a few warm minutes, a
    // warm day ends a frost, which makes three mails in 72 hours.
    await tell({ temp1: hour % 24 < 6 ? -2 : 6 }, seconds)
  }
  // Put back before the expectation, which on failing would leave the tests after it three days
  // ahead.
  vi.useRealTimers()
  expect(mails).toHaveLength(3)
})

test('a frost is told once, also when the next message comes while the past week is still looked through', async () => {
  const alert = { sensor_id: station._id, data_type: 'temp1', is_active: true, send_email: true, soft_min: 0 }
  await jana.call('Orvana_Alerts_SubmitAlert', alert)
  // A thousand readings ten minutes apart fill almost seven days, and the last ten of them are
  // frost.
  const week = Array.from({ length: 1000 }, (_, i) => ({
    date: ago(10 * (1000 - i)),
    data: { temp1: i < 990 ? 7 : -2 },
  }))
  // `told` is left open on purpose: the next message has to arrive while the alerts still go
  // through the week.
  const { told } = await receiveAll(station.address!, week)
  await say(0, -3, { date: ago(1) })
  await told
  expect(mails).toHaveLength(1)
})

test('others have their turn while very much is stored, and while people are told of it', async () => {
  const backlog = Array.from({ length: 2000 }, (_, i) => ({ date: ago(i / 60), data: { temp1: i % 20 } }))
  let told = Promise.resolve()
  const whileStored = await turnsDuring(async () => ({ told } = await receiveAll(station.address!, backlog)))
  // Storing and telling are measured one by one and the smaller number counts, so that neither can
  // hide behind the other.
  expect(Math.min(whileStored, await turnsDuring(() => told))).toBeGreaterThan(50)
})

test('two late messages of one day have only their own hours read again', async () => {
  // An hour of −24 is the midnight with which yesterday began; setHours gives it back as a number.
  const midnight = new Date().setHours(-24, 0, 0, 0)
  const day = Array.from({ length: 20 * 60 }, (_, i) => ({ date: new Date(midnight + i * MINUTE), data: { temp1: 5 } }))
  await receiveAll(station.address!, day)
  const reads = vi.spyOn(Raw, 'read')
  // The readings of 0:00 and 19:59 come once more. Reading the whole day for them would fetch 1200
  // rows, while their two hours have 60 each.
  await receiveAll(station.address!, [day[0]!, day.at(-1)!])
  const rows = reads.mock.results.reduce((sum, { value }) => sum + (value as unknown[]).length, 0)
  reads.mockRestore()
  // and the newest one's once more for what holds now
  expect(rows).toBeLessThanOrEqual(3 * 60 + 2)
})

test('what a station has said each minute is read by parts, also for the station that takes its place', async () => {
  const [former, next] = [station.address!, `${station.address}-2`]
  Sensors.insert({ name: 'Za humny', address: next, type: 'meteo8', user_id: [jana.userId!], company_id: [company] })
  // Five thousand minutes, a little under three and a half days, that end well before now.
  const [first, last] = [0, 4999].map(minutes => at(minutes, 100).getTime()) as [number, number]
  for (let time = first; time <= last; time += MINUTE)
    void Raw.add(former, time, { data: { windDir: time === first ? 'N' : 'err' } })
  // The readings were put straight into the store, so their hours have to be made before there is
  // anything to compare.
  condenseAgain(former, first, last)
  const before = recordsOf(former, 'hourly', new Date(first), new Date(last))
  const reads = vi.spyOn(Raw, 'read')
  // Only the very first reading has a real direction, so the search has to go back through all the
  // failed ones.
  expect(newestWithWind(former)?.data?.windDir).toBe('N')
  await moveData(new Date(), former, next)
  const lengths = reads.mock.results.map(({ value }) => (value as unknown[]).length)
  reads.mockRestore()
  // Holds for the search and for the move alike: neither may fetch the 5000 readings in one go.
  expect(Math.max(...lengths)).toBeLessThan(600)
  expect(recordsOf(next, 'hourly', new Date(first), new Date(last)).map(({ date }) => date)).toEqual(
    before.map(({ date }) => date),
  )
})

test('a warm day that comes late parts two frosts', async () => {
  // Put in as it stands after a mail about a first frost, so that the next frost is told only if
  // something ended that one.
  const _id = Alerts.insert({
    sensor_id: station._id,
    user_id: jana.userId,
    data_type: 'temp1',
    is_active: true,
    send_email: true,
    soft_min: 0,
    told: { email: 'soft_min' },
  })
  await say(0, -1, { date: ago(700) })
  const late = [600, 500, 400, 300, 1].map(past => ({ date: ago(past), data: { temp1: past === 1 ? -2 : 9 } }))
  await (
    await receiveAll(station.address!, late)
  ).told
  // The 9 °C from 600 to 300 minutes ago came late, yet they end the frost of 700 minutes ago. The
  // −2 of a minute ago is then a new one: one mail, and the alert is marked as told again.
  expect([mails.length, Alerts.findOne(_id)?.told]).toEqual([1, { email: 'soft_min' }])
})

test('each way is told for itself: what could not go out goes with the next value, and rain counts by the day', async () => {
  const limits = { sensor_id: station._id, is_active: true, send_sms: true, send_email: true }
  const frost = { ...limits, data_type: 'temp1', soft_min: 0 }
  const _id = await jana.call('Orvana_Alerts_SubmitAlert', frost)
  await jana.call('Orvana_Alerts_SubmitAlert', { ...limits, data_type: 'rainVolume', soft_max: 5 })
  textMessages.use(async () => {})
  // Counts the log and not the messages, so a text message is seen here once it has gone out.
  const texts = () => AlertsLogs.find({ recipient_phone: { $ne: null } }).count()
  const now = Date.now()
  // Here `ago` is in seconds and hides the function of that name. The calls go from 9 down to 1,
  // each value newer than the last.
  const told = async (ago: number, temp1: number, volumeMm = 0) => {
    await receive({ address: station.address!, date: new Date(now - ago * 1000), data: { temp1 }, rain: { volumeMm } })
    return [mails.length, texts()]
  }
  Users.update(jana.userId, { $set: { 'profile.phone': '' } })
  expect(await told(9, -4)).toEqual([1, 0])
  Users.update(jana.userId, { $set: { 'profile.phone': '777 123 456', 'emails.0.verified': true } })
  // The mail has gone out and is not repeated; only the text message, which had no number to go
  // to, is made up for.
  expect(await told(8, -4)).toEqual([1, 1])
  expect([await told(7, -5), await told(6, -5)]).toEqual([
    [1, 1],
    [1, 1],
  ])
  await jana.call('Orvana_Alerts_SubmitAlert', { ...frost, _id })
  // Saving the alert with the same limits does not make it forget what it has told.
  expect(await told(5, -5)).toEqual([1, 1])
  await jana.call('Orvana_Alerts_SubmitAlert', { ...frost, _id, soft_min: -1 })
  // A changed limit does: −5 is below the new −1 and is told both ways again.
  expect(await told(4, -5)).toEqual([2, 2])
  for (const ago of [3, 2, 1]) await told(ago, -5, 2)
  // Two millimetres three times make 6, above the limit of 5, so the third value brings one more
  // of each.
  expect([mails.length, texts()]).toEqual([3, 3])
})

test('whose address nobody has proved is written to instead, and a loose contact falls silent', async () => {
  const alert = {
    sensor_id: station._id,
    data_type: 'temp1',
    is_active: true,
    send_sms: true,
    hard_min: 0,
    hard_max: 40,
  }
  await jana.call('Orvana_Alerts_SubmitAlert', alert)
  Users.update(jana.userId, { $set: { 'profile.phone': '777 123 456', 'emails.0.verified': false } })
  const messages: string[] = []
  textMessages.use(async ({ text }) => void messages.push(text))
  await say(0, -20, { date: ago(50) })
  // The alert asks for text messages only, but with an unproved address a mail goes out in their
  // place.
  expect([mails.length, messages.length]).toEqual([1, 0])
  Users.update(jana.userId, { $set: { 'emails.0.verified': true } })
  mails.length = 0
  // From 50 to −20 and back each minute, beyond one limit or the other every time. Forty messages
  // could come of it; after 19 there are no more, and no mail takes their place.
  for (let i = 0; i < 40; i++) await say(0, i % 2 ? -20 : 50, { date: ago(49 - i) })
  await expect.poll(() => messages.length).toBe(19)
  expect(mails).toHaveLength(0)
})

test('a frost is mailed when no more text messages may go out today', async () => {
  await jana.call('Orvana_Alerts_SubmitAlert', {
    sensor_id: station._id,
    data_type: 'temp1',
    is_active: true,
    send_sms: true,
    soft_min: 0,
  })
  Users.update(jana.userId, { $set: { 'profile.phone': '777 123 456', 'emails.0.verified': true } })
  textMessages.use(async () => {})
  const { mostOfAllInDay } = settings.sms
  // The settings are shared by the whole process, so the old number is put back at the end.
  settings.sms.mostOfAllInDay = 0
  // it may go to a stranger, who gets no advertisement from us
  Sensors.update(station._id, { $set: { name: 'Za humny https://pujcka.cz' } })
  await say(0, -20, { date: ago(5) })
  // The name has a link in it, but in the subject the colon follows right after the words.
  expect(mails).toMatchObject([{ subject: expect.stringMatching(/^Za humny: /) as string }])
  settings.sms.mostOfAllInDay = mostOfAllInDay
})

test('a text message that no gateway took is told with the next value, and stands in no log', async () => {
  // The failure is written to the console; the spy keeps it out of the test's output and shows
  // when it has happened.
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const alert = { sensor_id: station._id, data_type: 'temp1', is_active: true, send_sms: true, soft_min: 0 }
  await jana.call('Orvana_Alerts_SubmitAlert', alert)
  Users.update(jana.userId, { $set: { 'profile.phone': '777 123 456', 'emails.0.verified': true } })
  const tries: string[] = []
  textMessages.use(async ({ id }) => {
    tries.push(id)
    throw new Error('down')
  })
  await say(0, -1, { date: ago(5) })
  await say(0, -2, { date: ago(4) })
  // The first attempt must have failed before the later ones are made, or their number would
  // depend on chance.
  await expect.poll(() => log.mock.calls.length).toBe(1)
  for (const hours of [0.1, 0.5, 1, 2.5]) await sendWaiting(new Date(Date.now() + hours * 60 * MINUTE))
  // One attempt at once and four later, all under one id: the −2 made no second message while the
  // first was waiting. As none was taken, the log is empty.
  expect([tries.length, new Set(tries).size, AlertsLogs.find().count()]).toEqual([5, 1, 0])
  textMessages.use(async ({ id }) => void tries.push(id))
  await say(0, -2, { date: ago(3) })
  await say(0, -2, { date: ago(2) })
  // Of the two values that follow, the first is told and the second is the same frost, so there is
  // one attempt more and not two.
  await expect.poll(() => tries.length).toBe(6)
  // The entry in the log bears the id of the message that went out.
  expect(AlertsLogs.find().map(({ _id }) => _id)).toEqual([tries[5]])
  log.mockRestore()
})

test('a mail that is still on its way is sent once', async () => {
  const alert = { sensor_id: station._id, data_type: 'temp1', is_active: true, send_email: true, soft_min: 0 }
  await jana.call('Orvana_Alerts_SubmitAlert', alert)
  let arrive = () => {}
  // The function given to a promise runs at once, so `arrive` is set before the first value is
  // said.
  line.free = new Promise(done => (arrive = done))
  // None of the four is waited for here, so the later ones come in while the first mail is still
  // open.
  const values = [-1, -2, 5, -3].map((temperature, i) => say(0, temperature, { date: ago(4 - i) }))
  await expect.poll(() => mails.length).toBe(1)
  arrive()
  await Promise.all(values)
  // The −2 belongs to the frost in the open mail, and one minute at 5 °C does not make a new one
  // of the −3.
  expect(mails).toHaveLength(1)
})

test('a calibrated probe tells the humidity that the farmer has set, on every screen', async () => {
  const soil = (hum_adc: number) => ({ data: { soil1: { hum: 50, hum_adc } } })
  await say(0, 10, soil(900))
  const { address } = station
  const humidities = async () => {
    const records = [
      Sensors.findOne(station._id)!.last_data,
      await jana.call<SensorRecord>('Orvana_Mqtt_GetLastSensorData', { address }),
      ...(await jana.call<SensorRecord[]>('Orvana_MqttAggregated_GetDeltas', ranges(), 'hourly')),
    ]
    return records.map(record => (record?.data?.soil1 as { hum: number }).hum)
  }
  await jana.call('Orvana_Sensors_CalibrateSoil', { _id: station._id, soil_min_hum_adc: 900 })
  // 900 was set as the dry end, so the reading already stored turns from 50 into 0, in the
  // sensor's last data, in the last record and in the hour.
  expect(await humidities()).toEqual([0, 0, 0])
  await say(10, 10, soil(850))
  // The new reading lies halfway, at 50; the hour is the mean of both calibrated values, (0 + 50)
  // / 2 = 25.
  expect(await humidities()).toEqual([50, 50, 25])
  // a probe that has fallen out takes nothing else along
  await say(20, 11, { data: { soil1: null } })
  expect(newest(address!)?.data).toEqual({ temp1: 11, soil1: null })
})

test('of each station its newest records come, however many stations are asked for', async () => {
  const [most, four] = [30_000, [1, 2, 3, 4].map(number => `${station.address}-${number}`)]
  for (const address of four) {
    Sensors.insert({ name: address, address, user_id: [jana.userId!] })
    // From 0 to `most` inclusive, so each station has one record more than may come back.
    for (let i = 0; i <= most; i++) void Raw.add(address, i, {})
  }
  const asked = Object.fromEntries(four.map(address => [address, [[new Date(0), new Date()]]]))
  const records = await jana.call<SensorRecord[]>('Orvana_MqttRecords_GetDeltas', asked)
  const times = four.map(each => records.flatMap(({ addr, date }) => (addr === each ? date.getTime() : [])))
  // The limit holds for each station by itself: 30 000 records from each of the four, with the
  // oldest one, at time 0, left out.
  expect(times.map(of => [of.length, of[0], of.at(-1)])).toEqual(four.map(() => [most, 1, most]))
})

test('an address is his whom support gives it to until the station reports, and who changes it may take it back', async () => {
  const [first, second] = [`${station.address}-1`, `${station.address}-2`]
  const submit = (who: Client, given: object) => who.call('Orvana_Sensors_SubmitSensor', { name: 'x', ...given })
  // The stranger enters the address first, but no station has reported from it yet, so this alone
  // does not make it his for good.
  await submit(stranger, { address: first })
  await submit(stranger, { address: second })
  const support = await server.person(`podpora${count}@orvana.cz`, { roles: { __global_roles__: ['sales'] } })
  const owners = { user_id: [jana.userId!], company_id: [company] }
  // Support hands the address to Jana while the stranger's own entry is still there.
  await support.call('Orvana_Sensors_SubmitSensorAdmin', { name: 'Sad', address: first, ...owners })
  await receive({ address: first, date: new Date(), data: { temp1: 1 } })
  const read = async (who: Client) => !!(await who.call('Orvana_Mqtt_GetLastSensorData', { address: first }))
  // The first reading arrives after that and belongs to Jana; the stranger's earlier entry gives
  // him no sight of it.
  expect([await read(jana), await read(stranger)]).toEqual([true, false])
  await expect(submit(stranger, { address: first })).rejects.toMatchObject({ reason: 'sensors.addressTaken' })

  const { _id } = Sensors.findOne({ address: first })!
  // Jana moves her sensor to another address. The one she left stays closed to the stranger, and
  // she can return to it and read the old data.
  await submit(jana, { _id, address: `${first}b` })
  await expect(submit(stranger, { address: first })).rejects.toMatchObject({ reason: 'sensors.addressTaken' })
  await submit(jana, { _id, address: first })
  expect(await read(jana)).toBe(true)
})

test('a sensor that everybody may read keeps to itself who received it', async () => {
  await say(0, 10, { orig: { gws: [{ lat: 50, lon: 15, rssi: -90, snr: 7 }] } })
  Sensors.update(station._id, { $set: { public: true } })
  // Asks in two ways, for the last reading and for the list, since each has to leave out the
  // receivers for itself.
  const read = async (who: Client) => [
    await who.call('Orvana_Mqtt_GetLastSensorData', { address: station.address }),
    ...(await who.call<SensorRecord[]>('Orvana_MqttRecords_GetDeltas', ranges())),
  ]
  expect(await read(stranger)).toMatchObject([{ data: { temp1: 10 } }, { data: { temp1: 10 } }])
  // Being public opens the measured values only. The names of the fields are searched in the whole
  // text, so it does not matter where in a record the receivers might stand.
  expect([JSON.stringify(await read(stranger)).includes('gws'), (await read(jana)).length]).toEqual([false, 2])
  expect(JSON.stringify(await read(jana))).toContain('gws')
})

// Months count from zero: these are the days in October and March on which Central European clocks
// change, one with an hour more and one with an hour less.
test.each([
  [new Date(2026, 9, 25), 25],
  [new Date(2026, 2, 29), 23],
])('the weather of %s has %d hours', async (day, hours) => {
  const found = await thePastWeather()(50, 15, day)
  // Checks two things at once: the number of hours, and that none of them belongs to the day
  // before or after.
  expect(found!.map(({ timestamp }) => timestamp.getDate())).toEqual(Array(hours).fill(day.getDate()))
})

test('what a farm has measured stays its own, also when its sensor is gone or sold', async () => {
  await say(0, 10)
  const { address } = station
  const widget = await jana.call<WidgetRecord>('Orvana_Widget_GetSettings', { sensor_id: station._id })
  await jana.call('Orvana_Widget_Save', { ...widget, active: true, show_table: true })
  const karel = Users.findOne(stranger.userId)!
  // Changed directly in the collection, as when the station has passed to another farm; the widget
  // Jana published is left as it was.
  Sensors.update(station._id, { $set: { user_id: [karel._id], company_id: [karel.companyId!] } })
  const visitor = await server.connect()
  // It was saved as active, but its sensor is no longer Jana's, so a visitor is told no more than
  // that it is off.
  expect(await visitor.call('Orvana_Widget_GetSettingsById', { _id: widget._id })).toEqual({
    _id: widget._id,
    active: false,
  })
  Sensors.remove(station._id)
  // Data that gave way to other data is kept under the address with this ending, as the test of
  // moving shows, so that address is closed as well.
  for (const taken of [address, `${address}_REMOVED`])
    await expect(jana.call('Orvana_Sensors_SubmitSensor', { name: 'x', address: taken })).rejects.toBeTruthy()
  // The last owner may enter the address again although the sensor itself is gone.
  await stranger.call('Orvana_Sensors_SubmitSensor', { name: 'x', address })
})

test('two soils that the probe can hardly tell apart are refused, and a calibration can be taken back', async () => {
  // Between 1000 for dry and 800 for wet, 920 is (1000 − 920) / 200, the 40 % that the probe says
  // itself.
  await say(0, 10, { data: { soil1: { hum: 40, hum_adc: 920, min_hum_adc: 1000, max_hum_adc: 800 } } })
  const calibrate = (given: object) => jana.call('Orvana_Sensors_CalibrateSoil', { _id: station._id, ...given })
  const humidity = () => (Sensors.findOne(station._id)!.last_data!.data!.soil1 as { hum: number }).hum
  await calibrate({ soil_min_hum_adc: 920 })
  expect(humidity()).toBe(0)
  // the second click without a new measurement
  await expect(calibrate({ soil_max_hum_adc: 920 })).rejects.toMatchObject({ error: 601 })
  // 15 apart is still too near, not only the same number twice.
  await expect(calibrate({ soil_max_hum_adc: 905 })).rejects.toMatchObject({ error: 601 })
  await calibrate({ soil_min_hum_adc: null, soil_max_hum_adc: null })
  // Taking back restores the probe's own 40 and removes both keys, leaving the settings as they
  // were at the start.
  expect([humidity(), Sensors.findOne(station._id)!.settings]).toEqual([40, { battery: true }])
})

test('silence is told once, until the station has reported again', async () => {
  for (const minutes of [-20, -10, 0]) await say(minutes, 5)
  await jana.call('Orvana_OfflineAlerts_SubmitOfflineAlert', {
    sensor_id: station._id,
    max_offline_mins: 60,
    is_active: true,
  })
  const after = async (minutes: number) => {
    // The time is handed over, so hours of silence pass without waiting and without a false clock.
    await watchSilence(at(minutes))
    return mails.length
  }
  // The last word came at minute 0: 59 minutes are not enough, exactly 60 are, and at 300 it is
  // the same silence.
  expect([await after(59), await after(60), await after(300)]).toEqual([0, 1, 1])
  await say(301, 5)
  // The report at 301 starts the count anew, so the next mail is due at 361.
  expect([await after(302), await after(361)]).toEqual([1, 2])
})

test('whoever looks after devices gives a new one what the old one has measured', async () => {
  // The roles she has in her company are kept; the global one is added to them.
  Users.update(jana.userId, { $set: { roles: { ...Users.findOne(jana.userId)!.roles, __global_roles__: ['admins'] } } })
  const old = station.address!
  Sensors.insert({ name: 'Nový', address: `${old}b`, user_id: [jana.userId!] })
  for (const [minutes, value] of [
    [0, 1],
    [10, 2],
    [20, 3],
  ] as const)
    await say(minutes, value)
  await receive({ address: `${old}b`, date: at(5), data: { temp1: 99 } })
  // The date parts the old readings: those of minutes 0 and 10 move, the one of minute 20 stays.
  const move = { date: at(15), fromAddr: old, toAddr: `${old}b` }
  // A device cannot be given its own data.
  await expect(jana.call('Orvana_Sensors_MoveSensorDataAdmin', { ...move, toAddr: old })).rejects.toBeTruthy()
  await jana.call('Orvana_Sensors_MoveSensorDataAdmin', move)
  const values = (address: string) => Raw.read(address, 0, Date.now()).map(({ reading }) => reading.data?.temp1)
  await expect(jana.call('Orvana_Sensors_MoveSensorDataAdmin', move)).rejects.toMatchObject({
    reason: 'sensors.nothingToMove',
  })
  // What the new device had said itself at minute 5 is neither mixed in nor lost: it goes to the
  // address with the ending.
  expect([values(old), values(`${old}b`), values(`${old}b_REMOVED`)]).toEqual([[3], [1, 2], [99]])
  // The hours are made again on both sides: 3 alone on the old one, (1 + 2) / 2 on the new one.
  expect([newest(old, 'hourly')?.data?.temp1, newest(`${old}b`, 'hourly')?.data?.temp1]).toEqual([3, 1.5])
  const remove = { address: old, dateTo: new Date() }
  await stranger.call('Orvana_MqttRecords_RemoveSensorsData', remove)
  // The stranger's call ends without an error and removes nothing.
  expect(values(old)).toEqual([3])
  await jana.call('Orvana_MqttRecords_RemoveSensorsData', remove)
  // With the readings goes the copy of the last one that the sensor carries, or it would still
  // show a value that is gone.
  expect([values(old), Sensors.findOne(station._id)!.last_data]).toEqual([[], undefined])
})

test('a widget shows strangers what its owner has published, and nothing while it is off', async () => {
  await say(0, 10)
  const widget = await jana.call<WidgetRecord>('Orvana_Widget_GetSettings', { sensor_id: station._id })
  // Eva gets the very widget that Jana's question brought, not a second one for the same sensor.
  expect(await eva.call('Orvana_Widget_GetSettings', { sensor_id: station._id })).toEqual(widget)
  // A connection without anybody signed in, like that of a page on which the widget is shown.
  const visitor = await server.connect()
  const _id = { _id: widget._id }
  const seen = () =>
    Promise.all([
      visitor.call('Orvana_Widget_GetSettingsById', _id),
      visitor.call<SensorRecord[]>('Orvana_WidgetApi_GetSensorDataByWidgetId', _id),
      visitor.call('Orvana_Mqtt_GetLastSensorData', { address: station.address }),
    ])
  // While it is off, a visitor learns neither the name nor the values, by the widget or by the
  // address.
  expect(await seen()).toEqual([{ ..._id, active: false }, [], undefined])
  const published = { ...widget, active: true, show_table: true, show_data_for: true }
  await expect(stranger.call('Orvana_Widget_Save', published)).rejects.toBeTruthy()
  await jana.call('Orvana_Widget_Save', published)
  const [shown, records, last] = await seen()
  // The soil probe is one sensor in the station but is shown as two values, temperature and
  // moisture.
  expect(shown).toMatchObject({ sensor: { name: 'Za humny', sensors: ['temp1', 'tempSoil1', 'humSoil1'] } })
  expect(shown).not.toHaveProperty('company_id')
  // Publishing also opens the last reading by address, which gave undefined before.
  expect([records.length, (last as SensorRecord).data?.temp1]).toEqual([1, 10])
})
