import { setImmediate as turn } from 'node:timers/promises'
import { dayOf } from '../../core/data/dates.ts'
import { clockAhead } from '../../platform/server.ts'
import type { Measured, SoilReading } from '../data/measurements.ts'
import { unitOf } from '../data/reported.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import { asDevice, calibrated } from '../data/soil.ts'
import { watchValues } from './alerts.ts'
import { condenseAgain, condenseAll, newest, Raw } from './records.ts'

/** What a station says of one moment. */
export interface Message extends Measured {
  address: string
  date: Date
}

/** Volts that a battery never gains by itself. */
const NEW_BATTERY = 0.15

export type Said = Omit<Message, 'address'>

/** Everything that stations report comes through here, from real ones and those of the sample farm. */
export async function receive({ address, ...said }: Message): Promise<void> {
  await (
    await receiveAll(address, [said])
  ).told
}

/**
 * The same of a station that had to wait and says much at once. Answers when it is stored; `told` is when those who want to
 * know of it have been told.
 */
export async function receiveAll(address: string, said: readonly Said[]): Promise<{ told: Promise<void> }> {
  const latest = said.reduce((last, { date }) => Math.max(last, date.getTime()), 0)
  const ahead = clockAhead(address, latest)
  const sensors = Sensors.find({ address, archived: null }).fetch()
  const settings = sensors.find(each => each.settings?.soil_min_hum_adc)?.settings
  const told = said
    .map(({ date, ...measured }) => {
      if (measured.data) measured.data = calibrated(measured.data, settings)!
      return { time: date.getTime() - ahead, measured }
    })
    .sort((one, other) => one.time - other.time)
  const moments: Moment[] = []
  /** What is stored together has one answer. */
  const stored = new Set<Promise<void>>()
  for (const part of inParts(told)) {
    // others have their turn
    if (moments.length) await turn()
    for (const moment of joined(address, part)) {
      moments.push(moment)
      stored.add(Raw.add(address, moment.time, moment.measured))
    }
  }
  for (const { from, to } of daysOf(moments)) await condenseAll(address, from, to)
  await Promise.all(stored)
  return { told: tell(sensors, moments) }
}

/** Messages that are stored at once. */
const PART = 1000

/** What belongs to one moment stays together. */
function* inParts(told: readonly Moment[]): Generator<Moment[]> {
  for (let from = 0, to = PART; from < told.length; from = to, to += PART) {
    while (told[to]?.time === told[to - 1]?.time && to < told.length) to++
    yield told.slice(from, to)
  }
}

interface Moment {
  time: number
  measured: Measured
}

/** Some stations send each channel by itself: what they say of one moment stands together. */
function joined(address: string, told: readonly Moment[]): Moment[] {
  const known = daysOf(told).flatMap(({ from, to }) => Raw.read(address, from, to))
  // what a service has filled in was only in place of this
  const moments = new Map(known.flatMap(({ time, reading }) => (reading.service ? [] : [[time, reading]])))
  for (const { time, measured } of told) {
    const before = moments.get(time)
    moments.set(time, before ? { ...before, ...measured, data: together(before.data, measured.data) } : measured)
  }
  return [...new Set(told.map(({ time }) => time))].map(time => ({ time, measured: moments.get(time)! }))
}

/** A probe in the soil has two values. */
function together(before: Measured['data'] = {}, data: Measured['data'] = {}): NonNullable<Measured['data']> {
  const soils = Object.entries(data).flatMap(([channel, value]) =>
    value && typeof value === 'object'
      ? [[channel, { ...(before[channel] as SoilReading | undefined), ...value }]]
      : [],
  )
  return { ...before, ...data, ...(Object.fromEntries(soils) as Measured['data']) }
}

/** The days that hold any of the moments, each from its first to its last: what lies between them has not changed. */
function daysOf(moments: readonly Pick<Moment, 'time'>[]): { from: number; to: number }[] {
  const days: { from: number; to: number }[] = []
  for (const { time } of moments) {
    const last = days.at(-1)
    if (last && dayOf(new Date(last.to)) === dayOf(new Date(time))) last.to = time
    else days.push({ from: time, to: time })
  }
  return days
}

/** Milliseconds after which a frost is no news. */
const NEWS = 3_600_000
/** The newest moment of each sensor that was watched: its document may know a newer one that still waits for that. */
const watched = new Map<string, number>()

async function tell(sensors: readonly Sensor[], moments: readonly Moment[]) {
  for (const sensor of sensors) {
    // what a station could not send at once changes nothing of how it stands now
    const last = Number(sensor.last_data?.date ?? 0)
    if (moments.at(-1)!.time >= last) noteNewest(sensor)
    const since = watched.get(sensor._id) ?? last
    const news = moments.filter(({ time }) => time >= since)
    if (news.length) watched.set(sensor._id, news.at(-1)!.time)
    for (const { time, measured } of news) await watchValues(sensor, measured, new Date(time), Date.now() - time < NEWS)
  }
}

/** A sensor's document bears its newest record, for lists, maps and boards. */
export function noteNewest(sensor: Sensor): void {
  const last_data = newest(sensor.address ?? '')
  if (!last_data) return void Sensors.direct.update(sensor._id, { $unset: { last_data: true } })
  last_data.ld = last_data.date
  const [before, volts] = [sensor.last_data?.data?.batt, last_data.data?.batt]
  const isRecharged = sensor.settings?.battery && before && volts && volts - before > NEW_BATTERY
  const asks = isRecharged && {
    'battery_reset.probable_battery_reset': true,
    'battery_reset.triggerd_date': new Date(),
  }
  Sensors.direct.update(sensor._id, { $set: { last_data, ...(asks || {}) } })
}

/** After what was stored has changed. */
export const noteNewestAt = (address: string): void => Sensors.find({ address }).fetch().forEach(noteNewest)

/** What a station measures shows in its messages, unless those who look after devices have said it. */
export function learnChannels(address: string): void {
  const { data = {}, windSpeed, rain } = newest(address) ?? {}
  const measured = [
    ...Object.keys(data).filter(name => /^soil\d$/.test(name) || (name !== 'batt' && unitOf(name))),
    ...(windSpeed === undefined ? [] : ['windSpeed']),
    ...(rain ? ['rainVolume'] : []),
  ]
  for (const { _id, sensors = [] } of Sensors.find({ address, created_by: null }).fetch()) {
    const fresh = measured.filter(channel => !sensors.includes(channel))
    if (fresh.length) Sensors.direct.update(_id, { $set: { sensors: [...sensors, ...fresh] } })
  }
}

/** Whoever calibrates his probe sees it on every screen at once, not only with the next message. */
Sensors.after.update.push(({ address, settings }, before) => {
  const isAnother = (['soil_min_hum_adc', 'soil_max_hum_adc'] as const).some(
    end => settings?.[end] !== before.settings?.[end],
  )
  const last = isAnother && address ? Raw.latest(address) : undefined
  if (!address || !last) return
  const data = settings?.soil_min_hum_adc ? calibrated(last.reading.data, settings) : asDevice(last.reading.data)
  void Raw.add(address, last.time, { ...last.reading, data })
  condenseAgain(address, last.time, last.time)
  noteNewestAt(address)
})
