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

export const getForecast = method('Orv_Forecastio_GetForecast', {
  args: [record({ lat: number().min(-90).max(90), lng: number().min(-180).max(180) })],
  may: PICK_FIELDS,
  on: 'server',
  gives: as<Forecast>(),
})
