import { round } from '../../core/data/numbers.ts'
import { getWindDir } from './calculations.ts'
import { type ChannelConfig, channelNamed } from './channels.ts'
import type { Measured, SoilReading } from './measurements.ts'

/** What else stations send for a channel's unit, each with how many of that unit it is. */
const SENT_UNITS: Readonly<Record<string, Readonly<Record<string, number>>>> = {
  '°C': { C: 1, oC: 1, degC: 1 },
  '%': { '%RH': 1 },
  'km/h': { kmh: 1, 'm/s': 3.6 },
  '°': { deg: 1 },
  hPa: { mbar: 1, kPa: 10, Pa: 0.01 },
  'μg/m³': { 'ug/m3': 1 },
}

/** One sign is written in several ways: the micro sign as a Greek letter, a raised 3 as a plain one. */
const plain = (unit: string) => unit.normalize('NFKC').replace(/\s/g, '').toLowerCase()

/** How many of the channel's unit one of the sent unit is. A station that names none means the channel's. */
function factorOf(unit: string, sent: unknown): number | undefined {
  if (typeof sent !== 'string') return undefined
  const units = Object.entries({ [unit]: 1, ...SENT_UNITS[unit] })
  return units.find(([known]) => !plain(sent) || plain(known) === plain(sent))?.[1]
}

/** Stations send their battery's voltage as a channel, but no screen shows it as one. */
const BATTERY: Pick<ChannelConfig, 'unit' | 'least' | 'most' | 'stored'> = { unit: 'V', least: 0, most: 60 }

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
  for (const { channel, value, unit: sentUnit } of readings) {
    const name = typeof channel === 'string' ? channel : ''
    const config = name === 'batt' ? BATTERY : channelNamed(name)
    if (!config) {
      refused.push({ name })
      continue
    }
    const { unit, least, most, stored = 1 } = config
    const factor = factorOf(unit, sentUnit ?? '')
    // many a device writes its numbers as texts
    const sent = typeof value === 'string' && value.trim() ? Number(value.replace(',', '.')) : value
    const amount = typeof sent === 'number' && factor ? round(sent * factor * stored, 2) : NaN
    if (amount >= least * stored && amount <= most * stored) put(measured, name, amount)
    else refused.push({ name, unit, least, most })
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
