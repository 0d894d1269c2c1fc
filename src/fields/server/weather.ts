import type { Place } from '../../core/data/geometry/positions.ts'
import { currentCaller, Failure } from '../../platform/data.ts'
import { answer, service, shareOfService } from '../../platform/server.ts'
import { type CurrentWeather, type Forecast, getCurrentWeather, getForecast } from '../data/weather.ts'
import { openWeather } from './openWeather.ts'
import { sampleWeather } from './sampleWeather.ts'

export interface Weather {
  now: CurrentWeather
  forecast: Forecast
}
/** Fails when it has no answer, and never keeps anybody waiting for long. */
export type WeatherService = (place: Place) => Promise<Weather>

const MINUTE = 60_000
const FRESH = 15 * MINUTE
/** What the service said last still helps for half a day. */
const USABLE = 12 * 60 * MINUTE
/** A service that is down is left alone for a while, so that not every page waits for it. */
const PAUSE = MINUTE
/** Far more than the country has of neighbourhoods. */
const mostKept = 5000

interface Known {
  weather?: Weather
  at: number
  failed: number
  asking?: Promise<void> | undefined
}

/** Each question is two calls, of which the service takes sixty a minute. The fields of a farm lie in some neighbourhoods. */
const mayAsk = shareOfService({ atOnce: 25, inDay: 1000 })

/** Answers from the service, which is asked once for a neighbourhood, and from what it said last when it is down. */
export function rememberingWeather(ask: WeatherService): WeatherService {
  const known = new Map<string, Known>()

  async function renew(place: Place, kept: Known) {
    try {
      kept.weather = await ask(place)
      kept.at = Date.now()
    } catch (error) {
      console.warn('The weather service:', String(error))
      kept.failed = Date.now()
    }
    kept.asking = undefined
  }
  return async place => {
    // a tenth of a degree: the fields of a village
    const neighbourhood = `${place.lat.toFixed(1)} ${place.lng.toFixed(1)}`
    const kept: Known = known.get(neighbourhood) ?? { at: -Infinity, failed: -Infinity }
    const now = Date.now()
    const isDue = now - kept.at > FRESH && now - kept.failed > PAUSE
    const isRefused = isDue && !kept.asking && !mayAsk()
    if (isDue && !isRefused) {
      // the one that nobody has asked about for longest goes first
      known.delete(neighbourhood)
      if (known.size >= mostKept) known.delete(known.keys().next().value!)
      known.set(neighbourhood, kept)
      await (kept.asking ??= renew(place, kept))
    }
    if (kept.weather && Date.now() - kept.at <= USABLE) return kept.weather
    throw isRefused ? new Failure(429, 'common.tooManyTries') : new Failure(503, 'fields.weather.down')
  }
}

const connection = openWeather()
const remembering = connection && rememberingWeather(connection)

export const theWeather = service<WeatherService>('weather', {
  title: 'fields.weather.service',
  real: () => remembering,
  sample: sampleWeather,
  lacks: 'fields.weather.off',
})

function weatherAt(place: Place): Promise<Weather> {
  const weather = theWeather()
  // what he does meanwhile must not wait for a slow service
  currentCaller().unblock()
  return weather(place)
}
answer(getForecast, async place => (await weatherAt(place)).forecast)
answer(getCurrentWeather, async place => (await weatherAt(place)).now)
