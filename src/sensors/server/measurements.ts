import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { userIsInGroup } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import {
  type AggType,
  MqttAggregatedApi,
  MqttRecordsApi,
  type Ranges,
  type SensorRecord,
} from '../data/measurements.ts'
import { joined } from '../data/ranges.ts'
import { mayReadAt, readable } from './access.ts'
import { newest, newestWithWind, recordsOf } from './records.ts'
import { publishes } from './published.ts'
import { removeData } from './repairs.ts'

/** Each station's newest so many, and so many in all: somebody else wants to be served too. */
const MOST = 30_000
const MOST_IN_ALL = 90_000

function inRanges(ranges: Ranges, span: AggType): SensorRecord[] {
  let left = MOST_IN_ALL
  const found = readable(Object.keys(ranges)).flatMap(address => {
    // ranges that lie over each other are read once; the newest records come first
    const spans = joined(ranges[address]!.map(([from, to]) => [from.getTime(), to.getTime()] as const)).reverse()
    const parts: SensorRecord[][] = []
    let most = Math.min(MOST, left)
    for (const [from, to] of spans) {
      if (!most) break
      const part = recordsOf(address, span, new Date(from), new Date(to), most)
      parts.unshift(part)
      most -= part.length
      left -= part.length
    }
    return parts.flat()
  })
  return Object.keys(ranges).length > 1 ? found.sort(byTime) : found
}
const byTime = (one: SensorRecord, other: SensorRecord) => one.date.getTime() - other.date.getTime()

answer(MqttRecordsApi.getDeltas, ranges => inRanges(ranges, 'all'))
answer(MqttAggregatedApi.getDeltas, (ranges, span) => {
  if (span) return inRanges(ranges, span)
  return (['hourly', 'daily', 'monthly'] as const).flatMap(each => inRanges(ranges, each)).sort(byTime)
})
answer(MqttAggregatedApi.daily, (address, from, to) =>
  mayReadAt(address) ? recordsOf(address, 'daily', startOfDay(from), endOfDay(to)) : [],
)
answer(MqttRecordsApi.getLastSensorsData, ({ addrs }) =>
  readable(addrs ?? []).flatMap(address => newest(address) ?? []),
)

answer(MqttRecordsApi.getLastSensorData, ({ address }) => {
  if (mayReadAt(address)) return newestWithWind(address)
  const shown = publishes(address, { show_actual_values: true }) ? newestWithWind(address) : undefined
  // where the gateways stand is nobody else's business
  delete shown?.orig
  delete shown?.service
  return shown
})

for (const { removeSensorsData } of [MqttRecordsApi, MqttAggregatedApi])
  answer(removeSensorsData, ({ address, dateTo }) => {
    if (userIsInGroup('admins', 'sales')) removeData(address, dateTo)
  })
