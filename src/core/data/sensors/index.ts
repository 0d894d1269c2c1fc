import { getBatteryPercentage, getSimpleBatteryPercentage } from './battery.ts'
import { extendSensorObject, getSensorOnlineStatus, getSensorOnlineStatusLegacy } from './online.ts'
import { getRandomPositionInRange } from './position.ts'

export { isCropSensor, sensorDataType } from './channels.ts'
export { periodMinutes, reportsEvery } from './online.ts'
export type { BatteryState } from './battery.ts'
export type { SensorReadings } from './types.ts'
export { kmh2ms, windDirBearing, windDirCs } from './wind.ts'

/** What a sensor's last readings say of the device itself. */
export const SensorsHelpers = {
  getSimpleBatteryPercentage,
  getBatteryPercentage,
  getSensorOnlineStatus,
  getSensorOnlineStatusLegacy,
  extendSensorObject,
  getRandomPositionInRange,
}
