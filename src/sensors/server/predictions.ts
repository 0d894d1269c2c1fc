import { answer, publish } from '../../platform/server.ts'
import {
  PredictionsAggregated,
  PredictionsAggregatedApi,
  PredictionsData,
  PredictionsDataApi,
} from '../data/predictions.ts'
import { Sensors } from '../data/sensors.ts'
import { Widget } from '../data/widget.ts'
import { readable } from './access.ts'

const modelsAt = (addresses: readonly string[]) => PredictionsData.find({ address: { $in: readable(addresses) } })

publish(PredictionsDataApi.PUB.ALL, addresses => modelsAt(addresses), 'as asked')
answer(PredictionsDataApi.getAllData, ({ addrs }) => modelsAt(addrs ?? []).fetch())

/** Those whose predictions somebody shows to everybody. */
function published(addresses: readonly string[]): string[] {
  const sensors = Sensors.find({ address: { $in: [...addresses] }, archived: null }, { fields: { address: 1 } }).fetch()
  const shown = Widget.find({ sensor_id: { $in: sensors.map(({ _id }) => _id) }, active: true, show_predictions: true })
  const ids = new Set(shown.map(({ sensor_id }) => sensor_id))
  return sensors.flatMap(({ _id, address }) => (ids.has(_id) && address ? [address] : []))
}

publish(
  PredictionsAggregatedApi.PUB.SELECTED,
  wanted => {
    const asked = Object.keys(wanted)
    const seen = new Set([...readable(asked), ...published(asked)])
    const each = asked
      .filter(address => seen.has(address))
      .map(address => ({ address, disease: { $in: wanted[address] } }))
    return PredictionsAggregated.find(each.length ? { $or: each } : { _id: { $in: [] } }, { sort: { date: 1 } })
  },
  'as asked',
)
