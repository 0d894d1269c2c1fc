import { dayOf } from '../../core/data/dates.ts'
import type { Place } from '../../core/data/geometry/positions.ts'
import { formatHour } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import { download, faultOf, settings } from '../../platform/server.ts'
import type { Condition, DayForecast, Forecast } from '../data/weather.ts'
import type { Weather, WeatherService } from './weather.ts'

/** The weather of an hour, as the service tells it. */
export interface Hour {
  /** Seconds. */
  dt: number
  main: { temp: number; temp_min: number; temp_max: number; humidity: number }
  weather: { main: Condition; description: string; icon: string }[]
  /** m/s, and the degrees that it comes from. */
  wind: { speed: number; deg: number }
}

/** The number in the service's sign for a sky; its letter says whether it is day or night. */
const skies: Readonly<Record<string, string>> = {
  '01': 'clear',
  '02': 'partly-cloudy',
  '03': 'cloudy',
  '04': 'cloudy',
  '09': 'rain',
  '10': 'rain',
  '11': 'thunderstorm',
  '13': 'snow',
  '50': 'fog',
}
function iconOf(sign: string): string {
  const sky = skies[sign.slice(0, 2)] ?? 'cloudy'
  return sky === 'clear' || sky === 'partly-cloudy' ? `${sky}-${sign.endsWith('n') ? 'night' : 'day'}` : sky
}

const wet: readonly Condition[] = ['Drizzle', 'Rain', 'Thunderstorm', 'Snow']
const isWet = ({ weather: [sky] }: Hour) => !!sky && wet.includes(sky.main)
const timeOf = ({ dt }: Hour) => new Date(dt * 1000)
const sentence = (text: string) => `${text.charAt(0).toLocaleUpperCase('cs')}${text.slice(1)}.`

/** A day by its warmest and coldest hour, and by the sky around noon unless it rains at some other time. */
function dayOfHours(hours: readonly Hour[]): DayForecast {
  const fromNoon = (hour: Hour) => Math.abs(timeOf(hour).getHours() - 12)
  const byNoon = [...hours].sort((one, other) => fromNoon(one) - fromNoon(other))
  const telling = byNoon.find(isWet) ?? byNoon[0]!
  const { icon = '', description = '' } = telling.weather[0] ?? {}
  return {
    time: hours[0]!.dt,
    icon: iconOf(icon.replace('n', 'd')),
    temperatureMax: Math.max(...hours.map(({ main }) => main.temp_max)),
    temperatureMin: Math.min(...hours.map(({ main }) => main.temp_min)),
    summary: sentence(description),
  }
}

function nextHours(now: Hour, coming: readonly Hour[]): string {
  const description = now.weather[0]?.description ?? ''
  const rain = coming.find(hour => isWet(hour) && hour.dt - now.dt < 24 * 3600)
  if (isWet(now) || !rain) return sentence(description)
  return sentence(t('fields.weather.wetFrom', { sky: description, hour: formatHour(timeOf(rain)) }))
}

/** What a farmer plans by: on which days it will rain. */
function nextDays(days: readonly Hour[][]): string {
  const weekday = new Intl.DateTimeFormat('cs', { weekday: 'long' })
  const rainy = days.filter(hours => hours.some(isWet)).map(([hour]) => weekday.format(timeOf(hour!)))
  return rainy.length ? t('fields.weather.wetDays', { days: rainy.join(', ') }) : t('fields.weather.dry')
}

export function weatherOf(now: Hour, coming: readonly Hour[]): Weather {
  const hours = [now, ...coming]
  const days = [...new Set(hours.map(hour => dayOf(timeOf(hour))))].map(day =>
    hours.filter(hour => dayOf(timeOf(hour)) === day),
  )
  const { main, wind, weather } = now
  const { icon = '', description = '', main: condition = 'Clouds' } = weather[0] ?? {}
  const forecast: Forecast = {
    currently: {
      icon: iconOf(icon),
      summary: sentence(description),
      temperature: main.temp,
      windBearing: wind.deg,
      windSpeed: wind.speed * 3.6,
      humidity: main.humidity / 100,
    },
    hourly: { summary: nextHours(now, coming) },
    daily: { summary: nextDays(days.slice(1)), data: days.map(dayOfHours) },
  }
  return {
    now: {
      measured: timeOf(now),
      temperature: main.temp,
      condition,
      humidity: main.humidity,
      windSpeed: wind.speed,
    },
    forecast,
  }
}

/** The service at an address, or none where the server has no key to it. */
export function openWeather({ url, key } = settings.weather): WeatherService | undefined {
  if (!key) return undefined

  async function ask<T>(question: 'weather' | 'forecast', { lat, lng }: Place): Promise<T> {
    const asked = new URLSearchParams({ lat: `${lat}`, lon: `${lng}`, units: 'metric', lang: 'cz', appid: key })
    const response = await download(`${url}/data/2.5/${question}?${asked.toString()}`, { patience: 8000 }).catch(
      (error: unknown) => {
        throw new Error(`${question}: ${faultOf(error)}`)
      },
    )
    // the address holds the key, so errors name the question alone
    if (!response.ok) throw new Error(`${question}: HTTP ${response.status}`)
    return (await response.json()) as T
  }
  return async place => {
    const [now, { list }] = await Promise.all([ask<Hour>('weather', place), ask<{ list: Hour[] }>('forecast', place)])
    return weatherOf(now, list)
  }
}
