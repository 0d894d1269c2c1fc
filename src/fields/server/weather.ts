import { addDays } from 'date-fns'
import { answer } from '../../platform/server.ts'
import { type Forecast, getForecast } from '../data/weather.ts'

interface Place {
  lat: number
  lng: number
}
type WeatherService = (place: Place) => Promise<Forecast>

const skies = [
  { icon: 'clear-day', summary: 'Jasno.' },
  { icon: 'partly-cloudy-day', summary: 'Polojasno.' },
  { icon: 'cloudy', summary: 'Zataženo.' },
  { icon: 'rain', summary: 'Občasný déšť.' },
] as const

/** Plausible for the season, and the same all day long. */
const sample: WeatherService = async ({ lat }) => {
  const now = new Date()
  const day = (ahead: number) => {
    const date = addDays(now, ahead)
    const number = Math.floor(date.getTime() / 86_400_000)
    const season = Math.cos(((date.getMonth() - 6.5) / 6) * Math.PI)
    const temperatureMax = Math.round(12 + 12 * season - (lat - 49) + ((number * 7) % 5))
    const sky = skies[(number * 5) % 4]!
    return { time: Math.floor(date.getTime() / 1000), ...sky, temperatureMax, temperatureMin: temperatureMax - 9 }
  }
  const data = Array.from({ length: 7 }, (_, ahead) => day(ahead))
  const [today] = data
  const { icon, summary } = today!
  return {
    currently: {
      ...{ icon, summary, temperature: today!.temperatureMax - 3 },
      ...{ windBearing: 270, windSpeed: 12, humidity: 0.62 },
    },
    hourly: { summary },
    daily: { summary: 'V nejbližších dnech bez velkých změn.', data },
  }
}

let service = sample
/** A real connection takes the place of the sample. */
export const useWeather = (connection: WeatherService): void => void (service = connection)

answer(getForecast, place => service(place))
