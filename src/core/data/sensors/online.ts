import { type DateLike, toDate } from '../dates.ts'
import { getSimpleBatteryPercentage } from './battery.ts'
import { isWithoutBatteryReading, type SensorReadings } from './types.ts'

const isYounger = (date: DateLike, minutes: number) => (toDate(date)?.getTime() ?? 0) > Date.now() - minutes * 60_000

/** Whether the sensor has reported within so many minutes. */
export const getSensorOnlineStatus = (sensor: SensorReadings, minutes = 60): boolean =>
  isYounger(sensor.last_data?.date, minutes)

const periods = [1, 5, 10, 15, 30, 60, 120, 240, 480, 720, 960, 1440, 2880, 5760, 10_080]

/** How often a device reports: its code is a number from 1 to 15, or one hexadecimal digit. */
export function periodMinutes(code: number | string | null | undefined): number | undefined {
  const place = typeof code === 'string' && code.length === 1 ? Number.parseInt(code, 16) : Number(code)
  return periods[place - 1]
}

/** Minutes between two reports of this device; some tell them plainly. */
export function reportsEvery(sensor: SensorReadings): number | undefined {
  const code = sensor.last_data?.data?.period
  return (isWithoutBatteryReading(sensor) ? Number(code) : periodMinutes(code)) || undefined
}

/** Whether the last report is no older than the sensor's own period, with ten minutes to spare. */
export function getSensorOnlineStatusLegacy(sensor: SensorReadings): boolean {
  const period = reportsEvery(sensor)
  return !!period && isYounger(sensor.last_data?.ld, period + 10)
}

/** Puts what lists show beside the readings into the sensor itself. */
export function extendSensorObject<S extends SensorReadings>(sensor: S): S & { isOnline: boolean } {
  const data = sensor.last_data?.data
  if (data) data.battPerc = getSimpleBatteryPercentage(sensor)
  return Object.assign(sensor, { isOnline: getSensorOnlineStatus(sensor) })
}
