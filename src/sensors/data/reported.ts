import { round } from '../../core/data/numbers.ts'
import { getWindDir } from './calculations.ts'
import type { Measured, SoilReading } from './measurements.ts'

/** What a station may say of its channels, and between which values it can be right. */
interface Kind {
  channels: RegExp
  /** Each with what it counts in the one that is stored; the first is meant where none is told. */
  units: Readonly<Record<string, number>>
  /** In the unit that is stored. */
  least: number
  most: number
}

const KINDS: readonly Kind[] = [
  // a broken probe tells 85 or −127
  { channels: /^(temp([1-9]|1[0-3])|tempSoil[1-8])$/, units: { '°C': 1, C: 1, oC: 1, degC: 1 }, least: -60, most: 84 },
  { channels: /^(hum([1-9]|1[0-3])|humSoil[1-8]|leafWetness|o2)$/, units: { '%': 1, '%RH': 1 }, least: 0, most: 100 },
  { channels: /^rainVolume$/, units: { mm: 1 }, least: 0, most: 300 },
  { channels: /^(windSpeed|windImpact)$/, units: { 'km/h': 1, kmh: 1, 'm/s': 3.6 }, least: 0, most: 300 },
  { channels: /^windDir$/, units: { '°': 1, deg: 1 }, least: 0, most: 360 },
  { channels: /^pressure$/, units: { hPa: 100, mbar: 100, kPa: 1000, Pa: 1 }, least: 80_000, most: 110_000 },
  { channels: /^(pm10|pm25|pm40|pm100|no2|so2|o3|co)$/, units: { 'µg/m³': 1, 'ug/m3': 1 }, least: 0, most: 100_000 },
  { channels: /^(co2|nh3)$/, units: { ppm: 1 }, least: 0, most: 100_000 },
  { channels: /^batt$/, units: { V: 1 }, least: 0, most: 60 },
]

const kindOf = (channel: string) => KINDS.find(({ channels }) => channels.test(channel))
/** One sign is written in several ways: the micro sign as a Greek letter, a raised 3 as a plain one. */
const plain = (unit: string) => unit.normalize('NFKC').replace(/\s/g, '').toLowerCase()
function factorOf({ units }: Kind, said: unknown): number | undefined {
  if (typeof said !== 'string') return undefined
  const told = plain(said)
  return Object.entries(units).find(([unit]) => !told || plain(unit) === told)?.[1]
}
const usualUnit = ({ units }: Kind) => Object.keys(units)[0]!

/** What a channel's value is in when nothing else is said. */
export function unitOf(channel: string): string | undefined {
  const kind = kindOf(channel)
  return kind && usualUnit(kind)
}

export interface Reading {
  channel?: unknown
  value?: unknown
  unit?: unknown
}

/** A channel that was refused, with what would have been right, as far as it is known at all. */
export interface Refused {
  name: string
  unit?: string
  least?: number
  most?: number
}

/** What a station has measured, as it is stored, and which of its values can't be right. */
export function measuredOf(readings: readonly Reading[]): { measured: Measured; refused: Refused[] } {
  const measured: Measured = {}
  const refused: Refused[] = []
  for (const { channel, value, unit: saidUnit } of readings) {
    const name = typeof channel === 'string' ? channel : ''
    const kind = kindOf(name)
    if (!kind) {
      refused.push({ name })
      continue
    }
    const unit = usualUnit(kind)
    const factor = factorOf(kind, saidUnit ?? '')
    // many a device writes its numbers as texts
    const told = typeof value === 'string' && value.trim() ? Number(value.replace(',', '.')) : value
    const amount = typeof told === 'number' && factor ? round(told * factor, 2) : NaN
    if (amount >= kind.least && amount <= kind.most) put(measured, name, amount)
    else refused.push({ name, unit, least: kind.least / kind.units[unit]!, most: kind.most / kind.units[unit]! })
  }
  return { measured, refused }
}

function put(measured: Measured, channel: string, amount: number): void {
  if (channel === 'windSpeed') measured.windSpeed = amount
  else if (channel === 'rainVolume') measured.rain = { volumeMm: amount }
  else {
    const data = (measured.data ??= {})
    const [, part, probe] = /^(temp|hum)Soil(\d)$/.exec(channel) ?? []
    if (part) data[`soil${probe}`] = { ...(data[`soil${probe}`] as SoilReading | undefined), [part]: amount }
    else if (channel === 'windDir') data.windDir = getWindDir(amount)!
    else data[channel] = amount
  }
}
