import { DEVICE_SETTINGS, type DeviceSettings, readDeviceSettings } from '../data/deviceSettings.ts'

/** Read anew at every use, so that a change in another tab counts too. */
export const getMapSettings = (): DeviceSettings => readDeviceSettings(localStorage.getItem(DEVICE_SETTINGS))

export function saveMapSettings(settings: DeviceSettings): void {
  localStorage.setItem(DEVICE_SETTINGS, JSON.stringify(settings))
}
