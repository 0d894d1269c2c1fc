import { addDays, startOfDay } from '../../core/data/dates.ts'
import { formatDateTime } from '../../core/data/formatting.ts'
import { currentCaller, Failure, t } from '../../platform/data.ts'
import { asUser, turn } from '../../platform/server.ts'
import { getWindDir } from '../data/calculations.ts'
import type { Measured } from '../data/measurements.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import { type PastHour, thePastWeather } from './pastWeather.ts'
import { noteNewestAt } from './receive.ts'
import { condenseAll, portionsOf, Raw } from './records.ts'

const HOUR = 3_600_000
const MINUTE = 60_000
/** What is set aside is kept under an address that nobody asks for. */
const asideOf = (address: string) => `${address}_REMOVED`

function sensorAt(address: string) {
  const sensor = Sensors.findOne({ address })
  if (!sensor) throw new Failure(404, `Sensor ${address} neexistuje`)
  return sensor
}

function everBefore(address: string, time: number): number | undefined {
  const first = Raw.begins(address, 0)
  return first !== undefined && first < time ? first : undefined
}

/** Gives a new device what the old one had measured before a day. */
export async function moveData(date: Date, fromAddr: string, toAddr: string): Promise<void> {
  for (const address of [fromAddr, toAddr]) sensorAt(address)
  if (fromAddr === toAddr) throw new Failure(400, 'wrong_arguments')
  const before = date.getTime()
  const since = everBefore(fromAddr, before)
  // called again, it would set aside what it has just moved
  if (since === undefined) throw new Failure(409, 'sensors.nothingToMove')
  const first = Math.min(since, everBefore(toAddr, before) ?? before)
  Raw.give(toAddr, asideOf(toAddr), { before })
  Raw.give(fromAddr, toAddr, { before })
  for (const address of [fromAddr, toAddr]) {
    noteNewestAt(address)
    await condenseAll(address, first, before)
  }
}

/** Sets aside what a device had measured before a day. */
export async function removeData(address: string, before: Date): Promise<void> {
  const first = everBefore(address, before.getTime())
  if (first === undefined) return
  Raw.give(address, `${address}_removed`, { before: before.getTime() })
  noteNewestAt(address)
  await condenseAll(address, first, before.getTime())
}

const inData = ['temp1', 'hum1', 'windDir', 'windImpact', 'pressure'] as const
const measuredOf = (hour: PastHour) => ({
  data: {
    temp1: hour.temp1,
    hum1: hour.hum1,
    windDir: getWindDir(hour.windBearing) ?? 'err',
    windImpact: hour.windImpact,
    pressure: hour.pressure,
  },
  windSpeed: hour.windSpeed,
  rain: { volumeMm: hour.volumeMm },
})

/** The record with these channels as the weather service knows them; what stood there is kept with it. */
function filledIn({ service, ...before }: Measured, hour: PastHour, channels: string[], isFirst: boolean): Measured {
  const known = measuredOf(hour)
  const after: Measured = { ...before, data: { ...before.data } }
  const filled = inData.filter(channel => channels.includes(channel))
  Object.assign(after.data!, Object.fromEntries(filled.map(channel => [channel, known.data[channel]])))
  if (channels.includes('windSpeed')) after.windSpeed = known.windSpeed
  // the rain of an hour counts once
  if (channels.includes('rainVolume')) after.rain = { volumeMm: isFirst ? hour.volumeMm : 0 }
  const history = [...(service?.history ?? []), { date: new Date().toISOString(), data: before }]
  return { ...after, service: { name: 'forecastio', type: 'update', sensors: channels, history } }
}

/** Who repairs a station is not of its farm, and what was invented for the sample farm must not get into another's records. */
function weatherFor({ user_id: owners = [] }: Sensor) {
  const real = owners.find(id => asUser(id, () => thePastWeather.source() !== 'sample'))
  return asUser(real ?? owners[0], thePastWeather)
}

/** What was completed already stays as it is. */
const isCompleted = ({ service }: Measured, channels: string[]) =>
  service?.type === 'insert' || (!!service?.sensors && channels.every(channel => service.sensors!.includes(channel)))

/** What was completed before the archive gave out stays, so he is told from when on to go on. */
function brokenOff(reason: string, from: number, reached: number): Failure {
  const until = formatDateTime(new Date(reached))
  return new Failure(502, reached > from ? `${t(reason)} ${t('sensors.completedUntil', { until })}` : t(reason))
}

/** Fills the hours that a weather station has missed, day after day. */
export async function completeData(address: string, fromDate: Date, toDate: Date, dataFor: string[]): Promise<void> {
  const station = sensorAt(address)
  const { type, location } = station
  if (!type?.includes('meteo')) throw new Failure(400, 'Data lze doplnit pouze pro meteostanice')
  if (!location?.lat || !location.lng) throw new Failure(400, 'Sensor nemá nastavené umístění')
  const weather = weatherFor(station)
  // years of weather take a while
  currentCaller().unblock()
  const whole = (date: Date) => Math.floor(date.getTime() / MINUTE) * MINUTE
  // hours to come would count as measured
  const [from, to] = [whole(fromDate), Math.min(whole(toDate), Date.now())]
  for (let day = from; day < to; day = startOfDay(addDays(new Date(day), 1)).getTime()) {
    const hours = await weather(location.lat, location.lng, new Date(day)).catch((error: unknown) => {
      console.warn('The archive of weather:', String(error))
      throw brokenOff('sensors.archiveDown', from, day)
    })
    if (!hours) throw brokenOff('sensors.archiveEmpty', from, day)
    for (const hour of hours) {
      const time = hour.timestamp.getTime()
      if (time < day || time >= to) continue
      const start = Math.floor(time / HOUR) * HOUR
      const stored = Raw.read(address, start, start + HOUR - 1)
      if (!stored.length)
        void Raw.add(address, time, {
          ...measuredOf(hour),
          service: { name: 'forecastio', type: 'insert' },
          orig: { data: 'forecastio' },
        })
      stored.forEach(({ time: at, reading }, i) => {
        if (!isCompleted(reading, dataFor)) void Raw.add(address, at, filledIn(reading, hour, dataFor, i === 0))
      })
    }
    await condenseAll(address, day, Math.min(to, addDays(new Date(day), 1).getTime()))
    // the weather of many years may come at once
    await turn()
  }
}

/** Times of which a station has no hour, the newest first. */
export async function gapsOf(address: string): Promise<{ from: Date; to: Date }[]> {
  const gaps: { from: Date; to: Date }[] = []
  let to: Date | undefined
  for await (const hours of portionsOf(address, 'hourly', new Date(0), new Date()))
    for (const { date } of hours.toReversed()) {
      const from = new Date(date.getTime() + HOUR)
      if (to && to > from) gaps.push({ from, to })
      to = date
    }
  return gaps
}
