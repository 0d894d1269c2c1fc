/*
 * Checks the weather from the reckoning of hours into days up to the methods that a user calls.
 * The first three tests start with the clock held at `begin`, so the ages that decide whether to
 * ask anew are exact. The last two go through a test server on the real clock, hand it a service
 * of their own with `theWeather.use`, and close it at the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { addTexts } from '../../platform/data.ts'
import { testServer } from '../../platform/testing.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import { type Hour, openWeather, weatherOf } from './openWeather.ts'
import { rememberingWeather, theWeather, type WeatherService } from './weather.ts'

addTexts('cs', texts)
const begin = new Date('2026-05-05T09:00+02:00')
const place = { lat: 49.61, lng: 15.75 }

/** The service's answers of 3 hours each, `ahead` hours from the first. */
const hour = (ahead: number, temp: number, main: Hour['weather'][0]['main'] = 'Clouds'): Hour => ({
  dt: begin.getTime() / 1000 + ahead * 3600,
  main: { temp, temp_min: temp - 1, temp_max: temp + 1, humidity: 57 },
  weather: [
    main === 'Rain' ? { main, description: 'slabý déšť', icon: '10d' } : { main, description: 'zataženo', icon: '04d' },
  ],
  wind: { speed: 5, deg: 270 },
})

beforeEach(() => void vi.useFakeTimers({ now: begin }))
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('hours make days: their extremes, their rain, and when it comes', () => {
  // Counted from 9:00 on Tuesday these are 12:00, 15:00 and 18:00 of that day, 6:00 and 12:00 of
  // Wednesday, and 12:00 of Thursday. Hence rain from 18:00 today and again on Thursday.
  const coming = [hour(3, 14), hour(6, 16), hour(9, 13, 'Rain'), hour(21, 8), hour(27, 17), hour(51, 12, 'Rain')]
  const { now, forecast } = weatherOf(hour(0, 11), coming)
  expect(now).toMatchObject({ temperature: 11, condition: 'Clouds', humidity: 57, windSpeed: 5 })
  // The wind of 5 becomes 18 here, which is 3.6 times as much, and the humidity of 57 becomes a
  // share of one.
  expect(forecast.currently).toMatchObject({ windSpeed: 18, humidity: 0.57, icon: 'cloudy' })
  expect(forecast.hourly.summary).toBe('Zataženo, srážky od 18:00.')
  expect(forecast.daily.summary).toBe('Srážky čekejte: čtvrtek.')
  // A reading spans a degree either way. The first day has 11, 14, 16 and 13, so it goes from 10
  // to 17: the current hour counts too.
  expect(forecast.daily.data).toMatchObject([
    { temperatureMin: 10, temperatureMax: 17, icon: 'rain', summary: 'Slabý déšť.' },
    { temperatureMin: 7, temperatureMax: 18, icon: 'cloudy' },
    { temperatureMin: 11, temperatureMax: 13, icon: 'rain' },
  ])
})

test('one village asks once, and a service that is down leaves what it said last, for half a day', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const said = weatherOf(hour(0, 11), [])
  const service = vi.fn<WeatherService>().mockResolvedValueOnce(said).mockRejectedValue(new Error('down'))
  const weather = rememberingWeather(service)
  // Both places round to 49.6 and 15.8, and the second call finds the first one still asking, so
  // it waits for the same answer.
  await Promise.all([weather(place), weather({ lat: 49.59, lng: 15.76 })])
  expect(service).toHaveBeenCalledOnce()

  // An hour is past the 15 minutes of freshness, so the service is asked again and fails, but the
  // old answer is still within its 12 hours.
  vi.setSystemTime(begin.getTime() + 3_600_000)
  expect(await weather(place)).toBe(said)
  expect(await weather(place)).toBe(said)
  expect(service).toHaveBeenCalledTimes(2) // it is left alone for a minute

  // The last answer is now 13 hours old, past its 12, so the failure reaches whoever asks.
  vi.setSystemTime(begin.getTime() + 13 * 3_600_000)
  await expect(weather(place)).rejects.toMatchObject({ error: 503 })
})

test('the key goes to the service alone, not into what is written of a refusal', async () => {
  const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('{}', { status: 401 }))
  const service = openWeather({ url: 'https://weather.example', key: '0123456789abcdef0123456789abcdef' })!
  const refusal = await service(place).catch((error: unknown) => String(error))
  expect(asked.mock.calls[0]![0]).toContain('appid=0123456789abcdef')
  expect(refusal).toMatch(/HTTP 401$/)
  expect(refusal).not.toContain('0123456789abcdef')
  expect(openWeather({ url: 'https://weather.example', key: '' })).toBeUndefined()

  // The real fetch is back for an address without a scheme, which fails as a URL before anything
  // goes over the network.
  asked.mockRestore()
  const mistyped = openWeather({ url: 'weather.example', key: '0123456789abcdef' })!
  expect(await mistyped(place).catch((error: unknown) => String(error))).toMatch(/: TypeError ERR_INVALID_URL$/)
})

test('whoever asks about the whole earth leaves the service to others, and what he knows stays', async () => {
  vi.useRealTimers()
  const server = await testServer()
  const [jana, petr] = [await server.person('jana@svet.cz'), await server.person('petr@svet.cz')]
  const service = vi.fn<WeatherService>().mockResolvedValue(weatherOf(hour(0, 11), []))
  theWeather.use(rememberingWeather(service))
  // A refusal becomes a plain value, so one of them does not break off the `Promise.all` below.
  const ask = (who: typeof jana, lng: number) =>
    who.call('Orvana_Weather_GetCurrent', { lat: 49.6, lng }).then(
      () => 'told',
      ({ error }: { error: unknown }) => error,
    )
  // Whole degrees make 60 neighbourhoods, so no call can use the answer to another, and the share
  // of 25 at once runs out.
  const told = await Promise.all(Array.from({ length: 60 }, (_, i) => ask(jana, i)))
  expect([new Set(told), service.mock.calls.length < 30]).toEqual([new Set(['told', 429]), true])
  // The first place is remembered and still fresh, so it costs nothing of the share that Jana has
  // used up. Petr's question shows that her share is not his.
  expect([await ask(jana, 0), await ask(petr, 59)]).toEqual(['told', 'told'])
  await server.close()
})

test('nobody who goes on working waits for the weather', async () => {
  vi.useRealTimers()
  const server = await testServer()
  const jana = await server.person('jana@farma.cz')
  let tell = (_: Awaited<ReturnType<WeatherService>>) => {}
  theWeather.use(() => new Promise(resolve => (tell = resolve)))
  const weather = jana.call('Orvana_Weather_GetCurrent', place)
  // The weather is still unanswered here. Had its call not been unblocked, this one would wait
  // behind it, and `tell` below would never be reached.
  expect(await jana.call('Orvana_User_Me')).toBeDefined()
  tell(weatherOf(hour(0, 11), []))
  expect(await weather).toMatchObject({ temperature: 11 })
  await server.close()
})
