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
import { Sensors } from '../data/sensors.ts'
import { Widget } from '../data/widget.ts'
import { mayReadAt, readable } from './access.ts'
import { newest, newestWithWind, recordsOf } from './records.ts'
import { removeData } from './repairs.ts'

/** Each station's newest so many. */
const MOST = 30_000

function inRanges(ranges: Ranges, span: AggType): SensorRecord[] {
  const found = readable(Object.keys(ranges)).flatMap(address => {
    // a record that lies in two ranges is one
    const records = new Map<string, SensorRecord>()
    for (const [from, to] of ranges[address]!)
      for (const record of recordsOf(address, span, from, to, MOST)) records.set(record._id, record)
    return [...records.values()].sort(byTime).slice(-MOST)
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

/** Strangers see the newest values where somebody has published them. */
const isPublished = (address: string) =>
  Sensors.find({ address })
    .map(({ _id }) => _id)
    .some(id => Widget.findOne({ sensor_id: id, active: true, show_actual_values: true }))
answer(MqttRecordsApi.getLastSensorData, ({ address }) => {
  if (mayReadAt(address)) return newestWithWind(address)
  const shown = isPublished(address) ? newestWithWind(address) : undefined
  // where the gateways stand is nobody else's business
  delete shown?.orig
  delete shown?.service
  return shown
})

for (const { removeSensorsData } of [MqttRecordsApi, MqttAggregatedApi])
  answer(removeSensorsData, ({ address, dateTo }) => {
    if (userIsInGroup('admins', 'sales')) removeData(address, dateTo)
  })
