import { round } from '../../core/data/numbers.ts'
import type { Measured, SoilReading } from './measurements.ts'

interface Calibration {
  soil_min_hum_adc?: number | null | undefined
  soil_max_hum_adc?: number | null | undefined
}

/** What the converter reads in dry and in wet soil, until somebody has calibrated it. */
export const [DRY, WET] = [1023, 800]

/** The soil's humidity as the farmer has calibrated his probes; the device reckons by what it left the factory with. */
export function calibrated(data: Measured['data'], given: Calibration | null | undefined): Measured['data'] {
  const { soil_min_hum_adc: dry, soil_max_hum_adc: wet } = given ?? {}
  return dry && wet ? reckoned(data, () => ({ dry, wet })) : data
}

/** The same as the device reckons it, where it says by what. */
export const asDevice = (data: Measured['data']): Measured['data'] =>
  reckoned(data, ({ min_hum_adc: dry, max_hum_adc: wet }) => (dry && wet ? { dry, wet } : undefined))

type Ends = { dry: number; wet: number } | undefined

function reckoned(data: Measured['data'], endsOf: (reading: SoilReading) => Ends): Measured['data'] {
  if (!data) return data
  const entries = Object.entries(data).map(([channel, value]) => {
    const reading = value as SoilReading | null
    if (!/^soil\d$/.test(channel) || typeof reading?.hum_adc !== 'number') return [channel, value]
    const ends = endsOf(reading)
    if (!ends) return [channel, value]
    const { dry, wet } = ends
    const share = dry > wet ? (dry - reading.hum_adc) / (dry - wet) : Number(reading.hum_adc <= wet)
    return [channel, { ...reading, hum: round(Math.min(1, Math.max(0, share)) * 100, 1) }]
  })
  return Object.fromEntries(entries) as Measured['data']
}
