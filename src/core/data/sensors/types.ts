const stations = {
  METEO2: 'meteo2',
  METEO3: 'meteo3',
  TH1: 'th1',
  AGRO: 'agro',
  CROP: 'crop',
  CROPCABLE: 'cropcable',
} as const

const channels = {
  TEMP1: 'temp1',
  TEMP2: 'temp2',
  TEMP3: 'temp3',
  TEMP4: 'temp4',
  TEMP5: 'temp5',
  TEMP6: 'temp6',
  TEMP7: 'temp7',
  TEMP8: 'temp8',
  TEMP9: 'temp9',
  TEMP10: 'temp10',
  TEMP11: 'temp11',
  TEMP12: 'temp12',
  TEMP13: 'temp13',
  HUM1: 'hum1',
  HUM2: 'hum2',
  HUM3: 'hum3',
  HUM4: 'hum4',
  HUM5: 'hum5',
  PRESSURE: 'pressure',
  WINDDIR: 'windDir',
  WINDIMPAC: 'windImpact',
  WINDSPEED: 'windSpeed',
  RAINVOLUME: 'rainVolume',
  LEAFWETNESS: 'leafWetness',
} as const

/** Kinds of devices and what they measure, in the order in which they are offered. */
export const SensorTypes = {
  ...stations,
  ...channels,
  TYPES: Object.values(stations),
  SENSORS: Object.values(channels),
}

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
