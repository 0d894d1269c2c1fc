import { beforeAll, expect, test } from 'vitest'
import core from '../../../core/texts/cs.json' with { type: 'json' }
import { addTexts } from '../../../platform/data.ts'
import sensors from '../../texts/cs.json' with { type: 'json' }
import { isSilent } from './deviceState.ts'
import { rainOf, readingOf } from './reading.ts'

beforeAll(() => {
  addTexts('cs', core)
  addTexts('cs', sensors)
})

/** Hard spaces are there, but nobody sees them. */
const said = ({ figure, unit, note }: ReturnType<typeof readingOf>) =>
  [figure, unit, note].filter(Boolean).join(' ').replaceAll('\u00a0', ' ')

test.each([
  ['temp1', { data: { temp1: 12.37 } }, '12,4 °C'],
  ['temp1', { data: { temp1: -0.04 } }, '0 °C'],
  ['temp1', {}, '°C'],
  ['tempSoil2', { data: { soil2: { temp: 8.5 } } }, '8,5 °C'],
  ['pressure', { data: { pressure: 97_312 } }, '973,1 hPa'],
  ['windSpeed', { windSpeed: 36 }, '36 km/h 10,0 m/s'],
  ['windImpact', { data: { windImpact: 36 } }, '36 km/h 10,0 m/s, čerstvý vítr'],
  ['windDir', { data: { windDir: 'NE' } }, 'SV severovýchodní'],
  ['windDir', { data: { windDir: 'err' } }, 'nezjištěno'],
  ['pm100', { data: { pm100: 95 } }, '95 μg/m³ Kvalita: špatná'],
])('%s of %j', (channel, record, expected) => {
  expect(said(readingOf(record, channel))).toBe(expected)
})

const now = new Date('2026-06-15T14:40').getTime()
const rain = (agg_type: string, date: string, volumeMm: number) =>
  ({ agg_type, date: new Date(`2026-06-${date}`), rain: { volumeMm } }) as never

test.each([
  ['both', rain('hourly', '15T14:00', 0.4), rain('daily', '15T00:00', 3.2), '3,2 mm dnes, z toho 0,4 mm od 14:00'],
  ['dry for an hour', rain('hourly', '15T14:00', 0), rain('daily', '15T00:00', 3.2), '3,2 mm dnes'],
  ['silent since the morning', rain('hourly', '15T07:00', 1), rain('daily', '15T00:00', 3.2), '3,2 mm dnes'],
  ['dry', rain('hourly', '15T14:00', 0), rain('daily', '15T00:00', 0), '0 mm Dnes nepršelo'],
  ["yesterday's rain is not today's", undefined, rain('daily', '14T00:00', 8), 'mm'],
  ['a single measurement is no day', undefined, rain('', '15T14:30', 0.1), 'mm'],
])('rain: %s', (_, hourly, daily, expected) => {
  expect(said(rainOf(hourly, daily, now))).toBe(expected)
})

const heard = (minutesAgo: number, period: number) => ({
  last_data: { date: new Date(now - minutesAgo * 60_000), data: { period } },
})
test.each([
  ['a message got lost', heard(40, 4), false],
  ['an hour without any', heard(61, 4), true],
  ['reports four times a day only', heard(400, 9), false],
  ['has never reported', {}, true],
])('silent: %s', (_, sensor, expected) => {
  expect(isSilent(sensor, now)).toBe(expected)
})
