import { as, method, number, record } from '../../platform/data.ts'
import { PICK_FIELDS } from './permissions.ts'

export interface DayForecast {
  /** Seconds. */
  time: number
  icon: string
  temperatureMax: number
  temperatureMin: number
  summary: string
}
export interface Forecast {
  currently: {
    icon: string
    temperature: number
    /** Degrees that the wind comes from. */
    windBearing: number
    /** km/h. */
    windSpeed: number
    /** From 0 to 1. */
    humidity: number
    summary: string
  }
  hourly: { summary: string }
  /** Today first. */
  daily: { summary: string; data: DayForecast[] }
}

/** One word for the sky; each is the key of its text. */
export type Condition =
  | ('Clear' | 'Clouds' | 'Drizzle' | 'Rain' | 'Thunderstorm' | 'Snow' | 'Squall' | 'Tornado')
  | ('Mist' | 'Smoke' | 'Haze' | 'Dust' | 'Fog' | 'Sand' | 'Ash')
export interface CurrentWeather {
  /** When it was so: a service that is down leaves us what it said last. */
  measured: Date
  temperature: number
  condition: Condition
  /** Percent. */
  humidity: number
  /** m/s, as the labels of sprays give it. */
  windSpeed: number
}

const place = () => record({ lat: number().min(-90).max(90), lng: number().min(-180).max(180) })
const asking = { may: PICK_FIELDS, on: 'server' } as const

export const getForecast = method('Orv_Forecastio_GetForecast', {
  args: [place()],
  ...asking,
  gives: as<Forecast>(),
})
export const getCurrentWeather = method('Orvana_Weather_GetCurrent', {
  args: [place()],
  ...asking,
  gives: as<CurrentWeather>(),
})
