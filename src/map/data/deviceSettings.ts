/** How machines are watched and drawn on this device; it applies to all who use it. */
export interface DeviceSettings {
  /** "auto" for positions as they come, or the seconds between two questions. */
  methodObservation?: string
  renderMachinesOnlyInViewPort?: boolean
  turnOffMachinesPolyline?: boolean
  /** Long tracks come thinned out. */
  cleverSampling?: boolean
}

export const DEVICE_SETTINGS = 'orvMapSettings'
export const DELAYS = ['2', '5', '10', '20', '30', '40', '50', '60'] as const

export const defaultDeviceSettings: Required<DeviceSettings> = {
  methodObservation: 'auto',
  renderMachinesOnlyInViewPort: false,
  turnOffMachinesPolyline: false,
  cleverSampling: false,
}

/** What the device has stored, as it is; nothing readable counts as an empty record. */
export function readDeviceSettings(stored: string | null): DeviceSettings {
  try {
    const found: unknown = JSON.parse(stored ?? 'null')
    return found && typeof found === 'object' && !Array.isArray(found) ? found : {}
  } catch {
    return {}
  }
}

/** Milliseconds between two questions for positions; nothing while they come by themselves. */
export function pollingPeriod({ methodObservation = 'auto' }: DeviceSettings): number | undefined {
  const seconds = Number.parseInt(methodObservation, 10)
  return seconds > 0 ? seconds * 1000 : undefined
}

/** The user's own view of the map, which follows him to every device. */
export interface ViewSettings {
  /** Minutes after which a silent machine is hidden; a number or its text. */
  offlineMachinesInterval?: number | string | null
  trackColorEncodingMode?: 'speed' | 'machine'
}

export const defaultViewSettings = {
  offlineMachinesInterval: 90,
  trackColorEncodingMode: 'speed',
} as const satisfies ViewSettings
