import { ownedWhere, type Selector, userIsInRole } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { CurrentTrackers, Machines, MImplements, TrackersApi } from '../data/trackers.ts'

const nothing = { _id: { $in: [] } }
/** Where others drive is no business of somebody who may see his own work alone. */
const visible = (selector: Selector): Selector => (userIsInRole('activities.owner.view') ? nothing : selector)

/** What the map shows of all units; the whole record is sent of a machine that is asked for by itself. */
const LIGHT = Object.fromEntries(
  [
    ...['tracker_id', 'company_id', 'user_id', 'aggs', 'moto'],
    ...['speed', 'lat', 'lng', 'local_date', 'gps'].map(key => `last_record.${key}`),
    ...['speed', 'lat', 'lng', 'gps'].map(key => `last_position_record.${key}`),
  ].map(key => [key, 1] as const),
)

publish(TrackersApi.MACHINES, id => Machines.find(id ?? {}))
publish(TrackersApi.IMPLEMENTS, id => MImplements.find(id ?? {}))
publish(TrackersApi.TRACKERS, machineId => {
  if (!machineId) return CurrentTrackers.find(visible({}), { fields: LIGHT })
  const machine = Machines.findOne(ownedWhere({ _id: machineId }))
  return CurrentTrackers.find(visible({ tracker_id: machine?.tracker_id ?? { $in: [] } }))
})
answer(TrackersApi.getByIds, ({ tracker_id }) =>
  CurrentTrackers.find(ownedWhere(visible({ tracker_id: { $in: tracker_id } })), { fields: LIGHT }).fetch(),
)
