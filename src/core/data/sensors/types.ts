/** What is read here of a sensor's document. */
export interface SensorReadings {
  /** Hexadecimal digits; the first ones tell the family of devices. */
  address?: string | null
  type?: string | null
  settings?: {
    /** False for a device on a mains adapter. */
    battery?: boolean | null
    /** Volts of its full battery. */
    max_voltage?: number | null
  } | null
  last_data?: {
    date?: Date | string | null
    ld?: Date | string | null
    data?: { batt?: number | null; period?: number | string | null; [channel: string]: unknown } | null
  } | null
}

/** These devices tell no battery voltage, and their period in plain minutes. */
export const isWithoutBatteryReading = ({ address }: SensorReadings): boolean => !!address?.startsWith('48FFFFFF')
