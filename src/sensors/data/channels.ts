import type texts from '../../core/texts/cs.json'
import { isCropSensor, sensorDataType } from '../../core/data/sensors/index.ts'
import { textTable } from '../../platform/data.ts'
import { shownChannels } from './measurements.ts'

type TitleIn<Key> = Key extends `common.sensorTitles.${infer Channel}` ? Channel : never

/**
 * One thing that stations measure. A new one needs a row in `channels` and its title, beside the others in
 * `src/core/texts/cs.json`; what stations else call its unit stands in `SENT_UNITS` of `reported.ts`.
 * An icon that nothing else has is collected by `node src/platform/kit/collect-icons.js`, or it isn't drawn.
 */
export interface ChannelConfig {
  /** As it is named among a sensor's channels; probes in the soil count as two. */
  type: TitleIn<keyof typeof texts>
  icon: string
  /** As screens show it and stations mean it. */
  unit: string
  /** How much one of this unit is in records, where they keep another. */
  stored?: number
  /**
   * What stands for its values of an hour, a day and a month (`condense` of `../server/records.ts`), and under its column in the
   * table. Amounts that come bit by bit, as rain does, are added up; of words the one that is said most often holds.
   */
  summary: 'average' | 'sum' | 'usual'
  /** How its course is drawn; a direction has none. */
  graph?: 'line' | 'column'
  /** Tables of hours, days and months show its least and greatest values too. */
  hasExtremes?: true
  /** A value beyond these, in this unit, can't be right and is refused. */
  least: number
  most: number
  /** An air sensor has a dozen of these, which are better seen as charts than in a list. */
  isAirQuality?: true
}
type Quantity = Omit<ChannelConfig, 'type'>

// a broken probe tells 85 or −127
const temperature: Quantity = {
  icon: 'thermostat',
  unit: '°C',
  summary: 'average',
  graph: 'line',
  least: -60,
  most: 84,
}
const airTemperature: Quantity = { ...temperature, hasExtremes: true }
const humidity: Quantity = { icon: 'water_drop', unit: '%', summary: 'average', graph: 'line', least: 0, most: 100 }
const wind: Quantity = { icon: 'air', unit: 'km/h', summary: 'average', graph: 'line', least: 0, most: 300 }
const gas: Quantity = {
  icon: 'cloud',
  unit: 'μg/m³',
  summary: 'average',
  graph: 'line',
  least: 0,
  most: 100_000,
  isAirQuality: true,
}
const particles: Quantity = { ...gas, icon: 'blur_on' }

/** Everything that stations measure, in the order in which people ask for its course. */
export const channels: readonly ChannelConfig[] = [
  { type: 'temp1', ...airTemperature },
  { type: 'hum1', ...humidity },
  { type: 'rainVolume', icon: 'grain', unit: 'mm', summary: 'sum', graph: 'column', least: 0, most: 300 },
  { type: 'temp2', ...airTemperature },
  { type: 'temp3', ...airTemperature },
  { type: 'temp4', ...airTemperature },
  { type: 'temp5', ...airTemperature },
  { type: 'temp6', ...airTemperature },
  { type: 'temp7', ...airTemperature },
  { type: 'temp8', ...airTemperature },
  { type: 'temp9', ...airTemperature },
  { type: 'temp10', ...airTemperature },
  { type: 'temp11', ...airTemperature },
  { type: 'temp12', ...airTemperature },
  { type: 'temp13', ...airTemperature },
  { type: 'hum2', ...humidity },
  { type: 'hum3', ...humidity },
  { type: 'hum4', ...humidity },
  { type: 'hum5', ...humidity },
  { type: 'hum6', ...humidity },
  { type: 'hum7', ...humidity },
  { type: 'hum8', ...humidity },
  { type: 'hum9', ...humidity },
  { type: 'hum10', ...humidity },
  { type: 'hum11', ...humidity },
  { type: 'hum12', ...humidity },
  { type: 'hum13', ...humidity },
  { type: 'tempSoil1', ...temperature },
  { type: 'humSoil1', ...humidity },
  { type: 'tempSoil2', ...temperature },
  { type: 'humSoil2', ...humidity },
  { type: 'tempSoil3', ...temperature },
  { type: 'humSoil3', ...humidity },
  { type: 'tempSoil4', ...temperature },
  { type: 'humSoil4', ...humidity },
  { type: 'tempSoil5', ...temperature },
  { type: 'humSoil5', ...humidity },
  { type: 'tempSoil6', ...temperature },
  { type: 'humSoil6', ...humidity },
  { type: 'tempSoil7', ...temperature },
  { type: 'humSoil7', ...humidity },
  { type: 'tempSoil8', ...temperature },
  { type: 'humSoil8', ...humidity },
  { type: 'windSpeed', ...wind },
  { type: 'windImpact', ...wind },
  { type: 'windDir', icon: 'air', unit: '°', summary: 'usual', least: 0, most: 360 },
  // records keep pascals
  {
    type: 'pressure',
    icon: 'speed',
    unit: 'hPa',
    stored: 100,
    summary: 'average',
    graph: 'line',
    least: 800,
    most: 1100,
  },
  { type: 'leafWetness', icon: 'eco', unit: '%', summary: 'average', graph: 'line', least: 0, most: 100 },
  { type: 'pm25', ...particles },
  { type: 'pm100', ...particles },
  { type: 'pm10', ...particles },
  { type: 'pm40', ...particles },
  { type: 'no2', ...gas },
  { type: 'so2', ...gas },
  { type: 'o3', ...gas },
  { type: 'co', ...gas },
  { type: 'co2', ...gas, unit: 'ppm' },
  { type: 'o2', ...gas, unit: '%', most: 100 },
  { type: 'nh3', ...gas, unit: 'ppm' },
]
const byType = new Map<string, ChannelConfig>(channels.map(channel => [channel.type, channel]))
export const channelNamed = (name: string): ChannelConfig | undefined => byType.get(name)

/** A record's value in the channel's unit. */
export const inUnit = (channel: string, stored: number): number => stored / (channelNamed(channel)?.stored ?? 1)

/** Of channels without a row, some tell a farmer nothing: air sensors count particles, too. */
export const isShown = (channel: string): boolean => byType.has(channel) || !/^(windAvg|tps)$|^nc|^soil/.test(channel)

export const SensorsConfigs = {
  /** Of a channel that has a course. */
  getConfig(channel: string): ChannelConfig | undefined {
    const config = channelNamed(channel)
    return config?.graph && config
  },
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
  return channels.filter(({ type, graph }) => graph && own.has(type))
}

const title = textTable('common.sensorTitles.', ['air_temp1', 'air_hum1', ...byType.keys()])
/** A device may measure what nobody has named yet. */
export const channelTitle = ({ type }: Device, channel: string): string =>
  channelNamed(channel) ? title(sensorDataType(type, channel)) : channel
