import { round } from '../../../core/data/numbers.ts'
import { windDirCs } from '../../../core/data/sensors/index.ts'
import { calculationsHelper } from '../../data/calculations.ts'
import { type ChannelConfig, channelNamed, channels, channelsOf, inUnit } from '../../data/channels.ts'
import { hasDirection, type SensorRecord, valueOf } from '../../data/measurements.ts'

/** A record as the table shows it: one value a column, in the unit of its heading. */
export interface TableRow {
  _id: string
  date: Date
  [column: string]: unknown
}

const each = (count: number, names: (n: number) => string[]) =>
  Array.from({ length: count }, (_, i) => names(i + 1)).flat()
/** Columns in their order, which is not that of the charts. Channels that are not named here follow. */
const FIRST_COLUMNS = [
  'temp1',
  'rainVolume',
  'hum1',
  ...each(12, n => [`temp${n + 1}`, `hum${n + 1}`]),
  'pressure',
  'windDir',
  'windSpeed',
  'windImpact',
  'leafWetness',
  'co2',
  'pm10',
  'pm25',
  'pm40',
  'pm100',
  'no2',
  'so2',
  'o3',
  'o2',
  'co',
  'nh3',
]
const COLUMNS = [...new Set([...FIRST_COLUMNS, ...channels.map(({ type }) => type)])]

/** What has extremes in hours, days and months is followed by them. */
export function tableColumns(
  sensor: { type?: string | null; sensors?: readonly string[] | null },
  records: readonly SensorRecord[],
): string[] {
  const own = new Set(channelsOf(sensor))
  const hasExtremes = (channel: string) =>
    !!channelNamed(channel)?.hasExtremes && records.some(record => record[`max_${channel}`] !== undefined)
  return COLUMNS.filter(channel => own.has(channel)).flatMap(channel =>
    hasExtremes(channel) ? [channel, `max_${channel}`, `min_${channel}`] : [channel],
  )
}

/** Where a vane has failed, it is taken to have stood as before; at first, as it stood most of the time. */
function windDirections(records: readonly SensorRecord[]): (string | undefined)[] {
  const known = records.filter(hasDirection)
  let last = known.length ? calculationsHelper.mostFrequency('data.windDir', known) : undefined
  return records.map(({ data }) => {
    if (data?.windDir === 'err') return last
    last = data?.windDir ?? last
    return data?.windDir
  })
}

export const decimalsOf = (column: string): number => (column === 'rainVolume' ? 2 : 1)

export function tableRows(records: readonly SensorRecord[], columns: readonly string[]): TableRow[] {
  const directions = columns.includes('windDir') ? windDirections(records) : []
  const valueAt = (record: SensorRecord, column: string, place: number) => {
    if (column === 'windDir') return windDirCs(directions[place])
    const value = /^m(ax|in)_/.test(column) ? record[column as `min_${string}`] : valueOf(record, column)
    if (typeof value !== 'number') return value
    return round(inUnit(column, value), decimalsOf(column))
  }
  return records.map((record, place) => ({
    _id: record._id,
    date: record.date,
    ...Object.fromEntries(columns.map(column => [column, valueAt(record, column, place)])),
  }))
}

export type Statistic = ChannelConfig['summary'] | 'most' | 'least'

const summaries: Record<ChannelConfig['summary'], (column: string, rows: readonly TableRow[]) => unknown> = {
  average: (column, rows) => calculationsHelper.average(column, rows),
  sum: (column, rows) => calculationsHelper.sum(column, rows, decimalsOf(column)),
  usual: (column, rows) => calculationsHelper.mostFrequency(column, rows),
}

/** What a period comes to in one column. */
export function summaryOf(rows: readonly TableRow[], column: string): { value: unknown; kind: Statistic } | undefined {
  const known = rows.filter(row => row[column] !== undefined && row[column] !== '')
  if (!known.length) return undefined
  const values = known.map(row => row[column] as number)
  if (column.startsWith('max_')) return { kind: 'most', value: values.reduce((one, other) => Math.max(one, other)) }
  if (column.startsWith('min_')) return { kind: 'least', value: values.reduce((one, other) => Math.min(one, other)) }
  const kind = channelNamed(column)?.summary ?? 'average'
  return { kind, value: summaries[kind](column, known) }
}
