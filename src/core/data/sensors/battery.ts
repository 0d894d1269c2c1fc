import { isWithoutBatteryReading, type SensorReadings } from './types.ts'

const FULL = 3.67

/** How far below its full voltage, in volts, the battery of these families is empty. */
const drops = new Map([
  ['FA3333A3AA00A3', 0.19],
  ['FA3333A3AA00A4', 0.19],
  ['FA3333A3AA00A5', 0.19],
  ['01AA01AA01AA02', 0.19],
  ['01AA01AA01AC00', 0.19],
  ['FA3333A3AA00FA', 0.25],
  ['FA3333A3AA00FB', 0.25],
])

/** Volts of an empty and a full battery. */
const ranges = new Map<string, readonly [empty: number, full: number]>([
  ['FA3333A3AA00B4', [2.5, 3.16]],
  ['FA3333A3AA00AA', [0, 0.1]],
])

function voltageRange({ address, settings }: SensorReadings): readonly [empty: number, full: number] {
  const family = (address ?? '').slice(0, 14)
  const drop = drops.get(family)
  if (drop === undefined) return ranges.get(family) ?? [3.18, 3.6]
  const full = settings?.max_voltage || FULL
  return [full - drop, full]
}

/** Nothing for a sensor that tells no voltage. */
export function getSimpleBatteryPercentage(sensor: SensorReadings): number | undefined {
  const voltage = sensor.last_data?.data?.batt
  if (typeof voltage !== 'number' || isWithoutBatteryReading(sensor)) return undefined
  const [empty, full] = voltageRange(sensor)
  return Math.min(100, Math.max(0, Math.round(((voltage - empty) / (full - empty)) * 100)))
}

const GOOD = '#769149'
const WARNING = '#f1be27'
const LOW = '#c86436'

const states = [
  { from: 85, color: GOOD, faIcon: 'fa-battery-full', mark: '' },
  { from: 60, color: GOOD, faIcon: 'fa-battery-three-quarters', mark: '' },
  { from: 45, color: GOOD, faIcon: 'fa-battery-half', mark: '' },
  { from: 30, color: WARNING, faIcon: 'fa-battery-quarter', mark: '_batt' },
  { from: 10, color: LOW, faIcon: 'fa-battery-quarter', mark: '_lowbatt' },
  { from: 0, color: LOW, faIcon: 'fa-battery-empty', mark: '_lowbatt' },
] as const

function markerName(type: string | null | undefined): string {
  if (type?.startsWith('meteo')) return 'mapa_meteostanica'
  return type?.startsWith('crop') ? 'mapa_sonda_silo' : 'mapa_sonda'
}

export interface BatteryState {
  percentage: number
  color: string
  faIcon: string
  /** Address of the sensor's picture on the map. */
  marker: string
}

/** What is known of no battery counts as full: a device on the mains, or one that tells no voltage. */
export function getBatteryPercentage(sensor: SensorReadings): BatteryState {
  const percentage = sensor.settings?.battery === false ? undefined : getSimpleBatteryPercentage(sensor)
  const state = states.find(({ from }) => percentage !== undefined && percentage >= from)
  if (percentage === undefined || !state)
    return { percentage: 100, color: GOOD, faIcon: 'fa-battery-full', marker: '/icons/mapa_sonda.svg' }
  const { color, faIcon, mark } = state
  return { percentage, color, faIcon, marker: `/icons/${markerName(sensor.type)}${mark}.svg` }
}
