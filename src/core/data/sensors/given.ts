// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { SensorsHelpers as theSensorsHelpers } from './index.ts'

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

const SensorTypes = {
  ...stations,
  ...channels,
  TYPES: Object.values(stations),
  SENSORS: Object.values(channels),
}

export const SensorsHelpers = Object.assign(theSensorsHelpers, { SensorTypes })
