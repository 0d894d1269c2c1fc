import { as, date, Failure, free, list, method, record, text } from '../../platform/data.ts'

/** A probe in the soil: its humidity in percent, as it is reckoned from what its converter reads. */
export interface SoilReading {
  hum?: number
  temp?: number
  hum_adc?: number
  min_hum_adc?: number
  max_hum_adc?: number
}
export interface Gateway {
  lat: number
  lon: number
  rssi: number
  snr: number
}

/** What a station has measured, by channel; the wind's speed and the rain stand beside it. */
export interface Measured {
  data?: { [channel: string]: number | string | SoilReading | null | undefined } & {
    /** Volts of the battery. */
    batt?: number
    /** Code of how often the station reports. */
    period?: number | string
    windDir?: string
    /** Pascals. */
    pressure?: number
  }
  /** km/h */
  windSpeed?: number
  rain?: { volumeMm: number }
  /** Who has filled in what the station had missed, and what stood there before. */
  service?: {
    name: string
    type: 'insert' | 'update'
    sensors?: string[]
    history?: { date: string; data: Measured }[]
  }
  orig?: { gws?: Gateway[]; data?: string }
}

/** A record as it came, or one that stands for an hour, a day or a month: then with `min_` and `max_` of each channel. */
export interface SensorRecord extends Measured {
  _id: string
  addr: string
  date: Date
  ld?: Date
  type?: string
  agg_type?: Exclude<AggType, 'all'>
  [extreme: `${'min' | 'max'}_${string}`]: number | undefined
}

const types = { ALL: 'all', HOURLY: 'hourly', DAILY: 'daily', MONTHLY: 'monthly' } as const
export type AggType = (typeof types)[keyof typeof types]
export const AGG_TYPES: readonly AggType[] = Object.values(types)
export const isAggType = (value: unknown): value is AggType => AGG_TYPES.includes(value as AggType)

/** From one moment to another, both included. */
export type TimeRange = [from: Date, to: Date]
export type Ranges = Record<string, TimeRange[]>

/** So many records of a station are read and shown at once, the newest ones. */
export const MOST_RECORDS = 30_000
const MOST_STATIONS = 200
const MOST_RANGES = 400

function areRanges(ranges: object): true | string {
  const all = Object.values(ranges) as unknown[]
  const isRange = (range: unknown) =>
    Array.isArray(range) && range.length === 2 && range.every(end => end instanceof Date && !isNaN(end.getTime()))
  const fine =
    all.length <= MOST_STATIONS && all.every(of => Array.isArray(of) && of.length <= MOST_RANGES && of.every(isRange))
  return fine || 'common.badArguments'
}
const asked = free<Ranges>().check(areRanges)
const may = 'sensors.view' as const

/** Everything that stations have measured, asked for by address and time. */
export const MqttRecordsApi = {
  /** The newest record; of a vane that fails, with the last direction that it knew. */
  getLastSensorData: method('Orvana_Mqtt_GetLastSensorData', {
    args: [record({ address: text().max(100) })],
    may: 'everyone',
    on: 'server',
    gives: as<SensorRecord | undefined>(),
  }),
  getLastSensorsData: method('Orvana_Mqtt_GetLastSensorsData', {
    args: [record({ addrs: list(text().max(100)).max(200).optional() })],
    may,
    on: 'server',
    gives: as<SensorRecord[]>(),
  }),
  /** Of each station its newest records, the oldest first. */
  getDeltas: method('Orvana_MqttRecords_GetDeltas', {
    args: [asked],
    may,
    on: 'server',
    gives: as<SensorRecord[]>(),
  }),
  removeSensorsData: method('Orvana_MqttRecords_RemoveSensorsData', {
    args: [record({ address: text().max(100), dateTo: date() })],
    may: 'signedIn',
    on: 'server',
  }),
}

export const MqttAggregatedApi = {
  AGG_TYPES: types,
  /** Of one kind alone where it is named. */
  getDeltas: method('Orvana_MqttAggregated_GetDeltas', {
    args: [asked, text().allowed(['hourly', 'daily', 'monthly']).optional()],
    may,
    on: 'server',
    gives: as<SensorRecord[]>(),
  }),
  removeSensorsData: method('Orvana_MqttAggregated_RemoveSensorsData', {
    args: [record({ address: text().max(100), dateTo: date() })],
    may: 'signedIn',
    on: 'server',
  }),
  /** The days of a period, the last one included. */
  daily: method('Orvana_MqttAggregated_Daily', {
    args: [text().max(100), date(), date()],
    may,
    on: 'server',
    gives: as<SensorRecord[]>(),
  }),
}

/** A station's value under a channel as screens name it: "tempSoil2" is the temperature of its second probe. */
export function valueOf(of: Measured | undefined, channel: string): number | string | undefined {
  if (!of) return undefined
  if (channel === 'windSpeed') return of.windSpeed
  if (channel === 'rainVolume' || channel === 'rain.volumeMm') return of.rain?.volumeMm
  const [, part, probe] = /^(temp|hum)Soil(\d)$/.exec(channel) ?? []
  if (part && probe) return (of.data?.[`soil${probe}`] as SoilReading | undefined)?.[part as 'temp' | 'hum']
  const value = of.data?.[channel]
  return typeof value === 'object' ? undefined : value
}

/** Whether the vane has told a direction: one that fails says "err", and many stations have none. */
export const hasDirection = ({ data }: Measured): boolean => !!data?.windDir && data.windDir !== 'err'

/** A soil probe counts as two channels on the screen. */
export const shownChannels = (sensors: readonly string[] | null | undefined): string[] =>
  (sensors ?? []).flatMap(key => {
    const probe = /^soil(\d)$/.exec(key)?.[1]
    return probe ? [`tempSoil${probe}`, `humSoil${probe}`] : [key]
  })

export const noSuchSensor = (): Failure => new Failure(501, 'sensor_not_found')
