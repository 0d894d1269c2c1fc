import type { Place } from '../../../core/data/geometry/index.ts'
import { getWindDir } from '../../data/calculations.ts'
import type { Gateway, Measured } from '../../data/measurements.ts'
import { drift, round, skyAt } from './sky.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR

export interface Station {
  address: string
  name: string
  type: string
  sensors: string[]
  location?: Place
  /** Volts of its battery when it was new, and what it loses in a year; one without is on the mains. */
  battery?: { full: number; loss: number }
  /** Months for which it has stood there. */
  since?: number
  measure(time: number): Measured
}

const gateways: Gateway[] = [
  { lat: 49.4122, lon: 15.6231, rssi: -97, snr: 7.5 },
  { lat: 49.3871, lon: 15.5614, rssi: -112, snr: -2.2 },
]

const weather = (time: number, warmer = 0): Measured => {
  const sky = skyAt(time)
  return {
    data: {
      temp1: round(sky.temperature + warmer, 1),
      hum1: sky.humidity,
      pressure: sky.pressure,
      windDir: getWindDir(sky.bearing) ?? 'N',
      windImpact: sky.gust,
      leafWetness: sky.isWet ? 100 : 0,
    },
    windSpeed: sky.wind,
    // how often it reports says how much fell since
    rain: { volumeMm: sky.rainInHour },
  }
}

/** The ground follows the air by days, and dries until it rains. */
function soil(time: number) {
  const temp = round([0, 1, 2, 3].reduce((sum, ago) => sum + skyAt(time - ago * DAY).temperature, 0) / 4 + 0.8, 1)
  const summer = Math.max(0, -Math.cos(((new Date(time).getMonth() + 0.5) / 12) * 2 * Math.PI))
  const hum = round(Math.min(60, 38 - summer * 17 + drift(11, time, 6 * DAY) * 12), 1)
  return { hum, temp, hum_adc: Math.round(1010 - hum * 2.1), min_hum_adc: 1010, max_hum_adc: 800 }
}

/** What hangs over the road beside the cowshed: more by day, and more when the air stands still. */
function air(time: number): Measured {
  const sky = skyAt(time)
  const hour = new Date(time).getHours()
  const traffic = 0.5 + Math.exp(-(((hour - 8) / 3) ** 2)) + 0.8 * Math.exp(-(((hour - 17) / 4) ** 2))
  const still = 1.6 - Math.min(1, sky.wind / 16) - (sky.rainInHour ? 0.4 : 0)
  const amount = (kind: number, usual: number) =>
    round(usual * traffic * still * (0.6 + drift(kind, time, 7 * HOUR)), 1)
  const pm25 = amount(20, 8)
  return {
    data: {
      temp1: round(sky.temperature + 0.4, 1),
      hum1: sky.humidity,
      pm10: round(pm25 * 0.7, 1),
      pm25,
      pm40: round(pm25 * 1.3, 1),
      pm100: round(pm25 * 1.8, 1),
      no2: amount(21, 17),
      so2: amount(22, 5),
      o3: round(20 + 5 * Math.max(0, sky.temperature) * 0.6, 1),
      nh3: amount(23, 3),
    },
  }
}

/** Grain in the store: warm from the harvest, it cools down by spring; one place warms up. */
function grain(time: number): Measured {
  const month = new Date(time).getMonth() + new Date(time).getDate() / 31
  const sinceHarvest = (month + 12 - 7) % 12
  const base = 24 - Math.min(16, sinceHarvest * 3.1) + (sinceHarvest > 8 ? (sinceHarvest - 8) * 3 : 0)
  const depth = (kind: number) => round(base + drift(kind, time, 20 * DAY) * 2.2, 1)
  const hot = sinceHarvest > 3.5 && sinceHarvest < 6 ? 4.5 * (1 - Math.abs(sinceHarvest - 4.8) / 1.3) : 0
  return {
    data: {
      temp1: depth(30),
      temp2: depth(31),
      temp3: round(depth(32) + hot, 1),
      temp4: depth(33),
      hum1: round(12.9 + drift(34, time, 15 * DAY) * 1.1, 1),
    },
  }
}

const sky = ['temp1', 'hum1', 'rainVolume', 'windDir', 'windSpeed', 'windImpact', 'pressure', 'leafWetness']

export const stations: Station[] = [
  {
    address: 'FA3333A3AA00A3B7',
    name: 'Za humny',
    type: 'meteo2',
    sensors: sky,
    location: { lat: 49.4036, lng: 15.6036 },
    battery: { full: 3.67, loss: 0.06 },
    measure: time => ({ ...weather(time), orig: { gws: gateways } }),
  },
  {
    address: 'FA3333A3AA00FA12',
    name: 'Pod lesem',
    type: 'meteo8',
    sensors: [...sky, 'soil1'],
    location: { lat: 49.3985, lng: 15.599 },
    battery: { full: 3.6, loss: 0.05 },
    measure(time) {
      const measured = weather(time, -0.9)
      // ice, and a bird that likes to sit there
      if (drift(12, time, 5 * HOUR) > 0.93) measured.data!.windDir = 'err'
      measured.data!.soil1 = soil(time)
      return { ...measured, orig: { gws: gateways.slice(1) } }
    },
  },
  {
    address: '48FFFFFF00A2C014',
    name: 'U kravína',
    type: 'air2',
    since: 6,
    sensors: ['temp1', 'hum1', 'pm10', 'pm25', 'pm40', 'pm100', 'no2', 'so2', 'o3', 'nh3'],
    location: { lat: 49.4065, lng: 15.5952 },
    measure: air,
  },
  {
    address: '01AA01AA01CC0177',
    name: 'Sklad obilí',
    type: 'crop1',
    sensors: ['temp1', 'temp2', 'temp3', 'temp4', 'hum1'],
    battery: { full: 3.58, loss: 0.4 },
    since: 4,
    measure: time => ({ ...grain(time), orig: { gws: gateways.slice(0, 1) } }),
  },
]

/** Half a day without a signal each month, and a week in which the station near the wood lay on the ground. */
export function isSilent({ address }: Station, time: number): boolean {
  const kind = address.charCodeAt(address.length - 1)
  if (drift(40 + kind, time, 2 * DAY) > 0.985) return true
  const date = new Date(time)
  return address.endsWith('FA12') && date.getMonth() === 1 && date.getDate() > 9 && date.getDate() < 17
}
