import type { Measured } from '../data/measurements.ts'
import { unitOf } from '../data/reported.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import { calibrated } from '../data/soil.ts'
import { watchValues } from './alerts.ts'
import { condenseAgain, condenseAll, newest, Raw } from './records.ts'

/** What a station says of one moment. */
export interface Message extends Measured {
  address: string
  date: Date
}

/** A clock that runs ahead would keep all that follows from counting as new. */
const MOST_AHEAD = 60_000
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
  const latest = Date.now() + MOST_AHEAD
  const sensors = Sensors.find({ address, archived: null }).fetch()
  const settings = sensors.find(each => each.settings?.soil_min_hum_adc)?.settings
  const moments = said
    .map(({ date, ...measured }) => {
      if (measured.data) measured.data = calibrated(measured.data, settings)!
      return { time: date.getTime() > latest ? Date.now() : date.getTime(), measured }
    })
    .sort((one, other) => one.time - other.time)
  const stored = Promise.all(moments.map(({ time, measured }) => Raw.add(address, time, measured)))
  await condenseAll(address, moments[0]!.time, moments.at(-1)!.time)
  await stored
  return { told: tell(sensors, moments) }
}

async function tell(sensors: readonly Sensor[], moments: readonly { time: number; measured: Measured }[]) {
  for (const sensor of sensors) {
    // what a station could not send at once changes nothing of how it stands now
    const news = moments.filter(({ time }) => time >= Number(sensor.last_data?.date ?? 0))
    if (news.length) noteNewest(sensor)
    for (const { time, measured } of news) await watchValues(sensor, measured, new Date(time))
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
  void Raw.add(address, last.time, { ...last.reading, data: calibrated(last.reading.data, settings) })
  condenseAgain(address, last.time, last.time)
  noteNewestAt(address)
})
