import { addDays, startOfDay } from '../../core/data/dates.ts'
import { download, faultOf, service, settings } from '../../platform/server.ts'
import { skyAt } from './sample/sky.ts'

/** An hour of the past, in the units of the channels that it fills. */
export interface PastHour {
  timestamp: Date
  temp1: number
  hum1: number
  windBearing: number
  windImpact: number
  windSpeed: number
  /** Pascals. */
  pressure: number
  volumeMm: number
}
/** All hours of the day that holds the moment; nothing if the service has none. Fails when it doesn't answer. */
type PastWeather = (lat: number, lng: number, time: Date) => Promise<PastHour[] | undefined>

const HOUR = 3_600_000
const DAY = 24 * HOUR
const dayAround = (time: Date) => [startOfDay(time).getTime(), startOfDay(addDays(time, 1)).getTime()] as const

const samplePast: PastWeather = async (_lat, _lng, time) => {
  const [start, end] = dayAround(time)
  return Array.from({ length: (end - start) / HOUR }, (_, hour) => {
    const timestamp = new Date(start + hour * HOUR)
    const sky = skyAt(timestamp.getTime())
    return {
      timestamp,
      temp1: sky.temperature,
      hum1: sky.humidity,
      windBearing: sky.bearing,
      windImpact: sky.gust,
      windSpeed: sky.wind,
      pressure: sky.pressure,
      volumeMm: sky.rainInHour,
    }
  })
}

/** Channels by the archive's names for them. */
const asked = {
  temp1: 'temperature_2m',
  hum1: 'relative_humidity_2m',
  windBearing: 'wind_direction_10m',
  windImpact: 'wind_gusts_10m',
  windSpeed: 'wind_speed_10m',
  pressure: 'surface_pressure',
  volumeMm: 'precipitation',
} as const

type Column = (number | null)[]
type Hourly = { time: number[] } & { [name in (typeof asked)[keyof typeof asked]]: Column }

function hoursOf(hourly: Hourly): PastHour[] {
  return hourly.time.flatMap((seconds, i) => {
    const value = (name: keyof typeof asked, row = i) => hourly[asked[name]][row]
    const hour = {
      temp1: value('temp1'),
      hum1: value('hum1'),
      windBearing: value('windBearing'),
      windImpact: value('windImpact'),
      windSpeed: value('windSpeed'),
      pressure: value('pressure'),
      // it tells what fell in the hour before
      volumeMm: value('volumeMm', i + 1),
    }
    // the newest hours aren't known yet
    if (Object.values(hour).some(known => typeof known !== 'number')) return []
    const known = hour as Record<keyof typeof hour, number>
    return { ...known, timestamp: new Date(seconds * 1000), pressure: Math.round(known.pressure * 100) }
  })
}

async function fetchHours(lat: number, lng: number, from: number, to: number): Promise<PastHour[]> {
  const { url, key } = settings.pastWeather
  const utcDay = (time: number) => new Date(time).toISOString().slice(0, 10)
  const question = new URLSearchParams({
    latitude: `${lat}`,
    longitude: `${lng}`,
    start_date: utcDay(from),
    end_date: utcDay(to),
    hourly: Object.values(asked).join(),
    // a time zone would move all hours by what it is off today
    timezone: 'GMT',
    timeformat: 'unixtime',
    ...(key && { apikey: key }),
  })
  // the address holds the key, so errors don't name it
  const response = await download(`${url}/v1/archive?${question.toString()}`, { patience: 30_000 }).catch(
    (error: unknown) => {
      throw new Error(faultOf(error))
    },
  )
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return hoursOf(((await response.json()) as { hourly: Hourly }).hourly)
}

/** Two weeks cost no more than a day, and a station is completed day after day. */
const SPAN = 13 * DAY
/** For so long an answer may lack hours that the archive knows by now. */
const FRESH = HOUR / 6
let kept: { place: string; from: number; to: number; asked: number; hours: PastHour[] } | undefined

const archive: PastWeather = async (lat, lng, time) => {
  const [start, end] = dayAround(time)
  const place = `${lat} ${lng}`
  const now = Date.now()
  let answer = kept
  const isKnown = answer?.place === place && answer.from <= start && answer.to >= Math.min(end, answer.asked)
  if (!answer || !isKnown || now - answer.asked > FRESH) {
    const to = Math.min(start + SPAN, now)
    answer = { place, from: start, to, asked: now, hours: await fetchHours(lat, lng, start, to) }
    kept = answer
  }
  const hours = answer.hours.filter(({ timestamp }) => timestamp.getTime() >= start && timestamp.getTime() < end)
  return hours.length ? hours : undefined
}

export const thePastWeather = service<PastWeather>('pastWeather', {
  title: 'sensors.pastWeather',
  real: () => (settings.pastWeather.url ? archive : undefined),
  sample: samplePast,
  lacks: 'sensors.pastWeatherOff',
})
