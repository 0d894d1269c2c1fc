/*
 * Answers questions about stored measurements and removes them on request. What may be read is
 * decided before the records are fetched, by the right to the station or, for the latest record of
 * a single one, also by its being published. Questions for ranges share one limit among their
 * stations and prefer the newest records.
 */
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { userIsInGroup } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import {
  type AggType,
  MOST_RECORDS,
  MqttAggregatedApi,
  MqttRecordsApi,
  type Ranges,
  type SensorRecord,
  type TimeRange,
} from '../data/measurements.ts'
import { joined } from '../data/ranges.ts'
import { isOwn, mayReadAt, readable } from './access.ts'
import { newest, newestWithWind, portionsOf, recordsOf, withoutWay } from './records.ts'
import { published } from './published.ts'
import { removeData } from './repairs.ts'

/** Whoever asks for more stations at once than these would fill gets less of each, as they all have to be held. */
const MOST_IN_ALL = 5 * MOST_RECORDS

/**
 * Up to five stations get MOST_RECORDS each; ten get half of that. Without a readable station the
 * division gives Infinity, but the loop doesn't run and the answer is empty.
 */
async function inRanges(ranges: Ranges, span: AggType): Promise<SensorRecord[]> {
  const addresses = readable(Object.keys(ranges))
  const most = Math.min(MOST_RECORDS, Math.floor(MOST_IN_ALL / addresses.length))
  const found: SensorRecord[][] = []
  for (const address of addresses) {
    const records = (await newestIn(address, span, ranges[address]!, most)).flat()
    found.push(records.map(seenAt(address)))
  }
  return found.length > 1 ? found.flat().sort(byTime) : (found[0] ?? [])
}

/**
 * Goes from the last span back to the first and puts each portion before those already found, so
 * the limit cuts off the oldest. This needs joined to sort upwards and portionsOf to begin with
 * the newest.
 */
async function newestIn(address: string, span: AggType, ranges: TimeRange[], most: number): Promise<SensorRecord[][]> {
  const found: SensorRecord[][] = []
  let left = most
  // ranges that lie over each other are read once
  const spans = joined(ranges.map(([from, to]) => [from.getTime(), to.getTime()] as const))
  for (const [from, to] of spans.reverse())
    for await (const portion of portionsOf(address, span, new Date(from), new Date(to), left)) {
      found.unshift(portion)
      left -= portion.length
    }
  return found
}
const seenAt = (address: string) => (isOwn(address) ? (record: SensorRecord) => record : withoutWay)
const byTime = (one: SensorRecord, other: SensorRecord) => one.date.getTime() - other.date.getTime()

answer(MqttRecordsApi.getDeltas, ranges => inRanges(ranges, 'all'))
// Without a span each of the three kinds has a limit of its own. At equal dates hourly stays
// before daily and monthly, as the sort is stable.
answer(MqttAggregatedApi.getDeltas, async (ranges, span) => {
  if (span) return inRanges(ranges, span)
  const kinds = await Promise.all((['hourly', 'daily', 'monthly'] as const).map(each => inRanges(ranges, each)))
  return kinds.flat().sort(byTime)
})
answer(MqttAggregatedApi.daily, (address, from, to) =>
  mayReadAt(address) ? recordsOf(address, 'daily', startOfDay(from), endOfDay(to)) : [],
)
answer(MqttRecordsApi.getLastSensorsData, ({ addrs }) =>
  readable(addrs ?? []).flatMap(address => {
    const last = newest(address)
    return last ? seenAt(address)(last) : []
  }),
)

answer(MqttRecordsApi.getLastSensorData, ({ address }) => {
  const isSeen = mayReadAt(address) || published([address], { show_actual_values: true }).length > 0
  const last = isSeen ? newestWithWind(address) : undefined
  return last && seenAt(address)(last)
})

// For anybody outside the two groups the call ends without an error and removes nothing.
for (const { removeSensorsData } of [MqttRecordsApi, MqttAggregatedApi])
  answer(removeSensorsData, async ({ address, dateTo }) => {
    if (userIsInGroup('admins', 'sales')) await removeData(address, dateTo)
  })
