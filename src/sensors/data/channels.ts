import { sensorUnit } from '../../core/data/sensorChannels.ts'
import { isCropSensor, sensorDataType } from '../../core/data/sensors/index.ts'
import { textTable } from '../../platform/data.ts'
import { shownChannels } from './measurements.ts'

export interface ChannelConfig {
  /** As it is named among a sensor's channels; probes in the soil count as two. */
  type: string
  icon: string
  unit: string
  /** How its course is drawn. */
  graph: 'line' | 'column'
}

const numbered = (name: string, last: number) => Array.from({ length: last }, (_, i) => `${name}${i + 1}`)
const each = (types: string[], icon: string, unit?: string): ChannelConfig[] =>
  types.map(type => ({ type, icon, unit: unit ?? sensorUnit(type), graph: 'line' }))

/** Everything that has a course, in the order in which people ask for it. */
export const configs: readonly ChannelConfig[] = [
  ...each(['temp1'], 'thermostat'),
  ...each(['hum1'], 'water_drop'),
  { type: 'rainVolume', icon: 'grain', unit: 'mm', graph: 'column' },
  ...each(numbered('temp', 13).slice(1), 'thermostat'),
  ...each(numbered('hum', 13).slice(1), 'water_drop'),
  ...numbered('tempSoil', 8).flatMap((type, i) => [
    ...each([type], 'thermostat', '°C'),
    ...each([`humSoil${i + 1}`], 'water_drop', '%'),
  ]),
  ...each(['windSpeed', 'windImpact'], 'air'),
  ...each(['pressure'], 'speed'),
  ...each(['leafWetness'], 'eco', '%'),
  ...each(['pm25', 'pm100', 'pm10', 'pm40'], 'blur_on'),
  ...each(['no2', 'so2', 'o3', 'co', 'co2', 'o2', 'nh3'], 'cloud'),
]
const byType = new Map(configs.map(config => [config.type, config]))

/** Air sensors count particles too, which tells a farmer nothing. */
export const isShown = (channel: string): boolean => !/^(windAvg|tps)$|^nc|^soil/.test(channel)

export const SensorsConfigs = {
  getConfig: (channel: string): ChannelConfig | undefined => byType.get(channel),
}

interface Device {
  type?: string | null
  sensors?: readonly string[] | null
}

/** What is shown of a sensor, in its own order; of grain and crops all temperatures come first. */
export function channelsOf({ type, sensors }: Device): string[] {
  const shown = shownChannels(sensors).filter(isShown)
  if (!isCropSensor(type)) return shown
  return [...shown.filter(key => key.startsWith('temp')), ...shown.filter(key => key.startsWith('hum'))]
}

/** Those that have a course. */
export const chartsOf = (sensor: Device): ChannelConfig[] => {
  const own = new Set(channelsOf(sensor))
  return configs.filter(({ type }) => own.has(type))
}

const titled = [
  'air_temp1',
  'air_hum1',
  'temp1',
  'temp2',
  'temp3',
  'temp4',
  'temp5',
  'temp6',
  'temp7',
  'temp8',
  'temp9',
  'temp10',
  'temp11',
  'temp12',
  'temp13',
  'hum1',
  'hum2',
  'hum3',
  'hum4',
  'hum5',
  'hum6',
  'hum7',
  'hum8',
  'hum9',
  'hum10',
  'hum11',
  'hum12',
  'hum13',
  'rainVolume',
  'windDir',
  'windSpeed',
  'windImpact',
  'pressure',
  'leafWetness',
  'tempSoil1',
  'tempSoil2',
  'tempSoil3',
  'tempSoil4',
  'tempSoil5',
  'tempSoil6',
  'tempSoil7',
  'tempSoil8',
  'humSoil1',
  'humSoil2',
  'humSoil3',
  'humSoil4',
  'humSoil5',
  'humSoil6',
  'humSoil7',
  'humSoil8',
  'pm25',
  'pm100',
  'pm10',
  'pm40',
  'no2',
  'so2',
  'o3',
  'co',
  'co2',
  'o2',
  'nh3',
] as const
const title = textTable('common.sensorTitles.', titled)
/** A device may measure what nobody has named yet. */
export function channelTitle({ type }: Device, channel: string): string {
  const known = titled.find(each => each === sensorDataType(type, channel))
  return known ? title(known) : channel
}
