import { addDays } from 'date-fns/addDays'
import type { WeatherService } from './weather.ts'

const skies = [
  { icon: 'clear-day', summary: 'Jasno.', condition: 'Clear' },
  { icon: 'partly-cloudy-day', summary: 'Polojasno.', condition: 'Clouds' },
  { icon: 'cloudy', summary: 'Zataženo.', condition: 'Clouds' },
  { icon: 'rain', summary: 'Občasný déšť.', condition: 'Rain' },
] as const

/** Plausible for the season, and the same all day long. */
export const sampleWeather: WeatherService = async ({ lat }) => {
  const now = new Date()
  const skyOn = (day: number) => skies[(day * 5) % 4]!
  const dayNumber = (date: Date) => Math.floor(date.getTime() / 86_400_000)
  const day = (ahead: number) => {
    const date = addDays(now, ahead)
    const number = dayNumber(date)
    const season = Math.cos(((date.getMonth() - 6.5) / 6) * Math.PI)
    const temperatureMax = Math.round(12 + 12 * season - (lat - 49) + ((number * 7) % 5))
    const { icon, summary } = skyOn(number)
    const time = Math.floor(date.getTime() / 1000)
    return { time, icon, summary, temperatureMax, temperatureMin: temperatureMax - 9 }
  }
  const data = Array.from({ length: 7 }, (_, ahead) => day(ahead))
  const { icon, summary, temperatureMax } = data[0]!
  const temperature = temperatureMax - 3
  return {
    now: {
      measured: now,
      temperature,
      condition: skyOn(dayNumber(now)).condition,
      humidity: 62,
      windSpeed: 3.3,
    },
    forecast: {
      currently: { icon, summary, temperature, windBearing: 270, windSpeed: 12, humidity: 0.62 },
      hourly: { summary },
      daily: { summary: 'V nejbližších dnech bez velkých změn.', data },
    },
  }
}
