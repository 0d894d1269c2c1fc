import { addDays, startOfDay } from '../../core/data/dates.ts'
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
/** All hours of the day that holds the moment; nothing if the service has none. */
type PastWeather = (lat: number, lng: number, time: Date) => Promise<PastHour[] | undefined>

const HOUR = 3_600_000
const samplePast: PastWeather = async (_lat, _lng, time) => {
  const [start, end] = [startOfDay(time).getTime(), startOfDay(addDays(time, 1)).getTime()]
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

let service = samplePast
/** Another service takes the place of the sample. */
export const usePastWeather = (connection: PastWeather): void => void (service = connection)
export const forecast = (): PastWeather => (lat, lng, time) => service(lat, lng, time)
