import type { Measured } from '../data/measurements.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import { calibrated } from '../data/soil.ts'
import { watchValues } from './alerts.ts'
import { condenseAgain, newest, Raw } from './records.ts'

/** What a station says of one moment. */
export interface Message extends Measured {
  address: string
  date: Date
}

/** A clock that runs ahead would keep all that follows from counting as new. */
const MOST_AHEAD = 60_000
/** Volts that a battery never gains by itself. */
const NEW_BATTERY = 0.15

/** The one door for what stations report, real ones and those of the sample farm. Answers once it is stored. */
export async function receive({ address, date, ...measured }: Message): Promise<void> {
  const now = Date.now()
  const time = date.getTime() > now + MOST_AHEAD ? now : date.getTime()
  const sensors = Sensors.find({ address, archived: null }).fetch()
  const settings = sensors.find(each => each.settings?.soil_min_hum_adc)?.settings
  if (measured.data) measured.data = calibrated(measured.data, settings)!
  const stored = Raw.add(address, time, measured)
  condenseAgain(address, time, time)
  await stored
  for (const sensor of sensors) {
    // what a station could not send at once changes nothing of how it stands now
    if (Number(sensor.last_data?.date ?? 0) > time) continue
    noteNewest(sensor)
    await watchValues(sensor, measured, new Date(time))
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
