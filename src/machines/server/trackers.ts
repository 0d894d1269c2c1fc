import { currentCaller, ownedWhere, type Selector, userIsInRole } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { CurrentTrackers, CurrentTrackersApi } from '../data/currentTrackers.ts'
import { ScoutStatus, ScoutStatusApi, ScoutStatusHistory, ScoutStatusHistoryApi } from '../data/loggerRecords.ts'
import { allowedMachines, Machines } from '../data/machineRecords.ts'
import { kept } from '../data/ownership.ts'

/**
 * Where others drive is no business of somebody who may see his own work alone, or whose roles name the machines that he
 * may see.
 */
function visible(selector: Selector): Selector {
  if (userIsInRole('activities.owner.view')) return { $and: [selector, { people: currentCaller().userId }] }
  const limit = allowedMachines()
  if (!Object.keys(limit).length) return selector
  const units = Machines.find(ownedWhere({ ...kept, ...limit })).map(machine => machine.tracker_id)
  return { $and: [selector, { tracker_id: { $in: units.filter(Boolean) } }] }
}

/** What the map shows of all units; the whole record is sent of a machine that is asked for by itself. */
const LIGHT = Object.fromEntries(
  [
    ...['tracker_id', 'company_id', 'user_id', 'aggs', 'moto'],
    ...['speed', 'lat', 'lng', 'local_date', 'local_time', 'gps'].map(key => `last_record.${key}`),
    ...['speed', 'lat', 'lng', 'gps'].map(key => `last_position_record.${key}`),
  ].map(key => [key, 1] as const),
)

publish(CurrentTrackersApi.PUB.ALL, machineId => {
  if (!machineId) return CurrentTrackers.find(visible({}), { fields: LIGHT })
  const machine = Machines.findOne(ownedWhere({ _id: machineId }))
  return CurrentTrackers.find(visible({ tracker_id: machine?.tracker_id || { $in: [] } }))
})
publish(CurrentTrackersApi.PUB.ADMIN_ALL, () => CurrentTrackers.find({}, { fields: LIGHT }), 'as asked')

// how far the detection has come says nothing about any farm
publish(ScoutStatusApi.PUB.LAST_PROCESSED_ACTIVITY_ID, () => ScoutStatus.find({ name: 'lastId' }), 'as asked')
publish(ScoutStatusHistoryApi.PUB.ALL, () => ScoutStatusHistory.find({}, { sort: { _id: -1 }, limit: 100 }), 'as asked')

answer(CurrentTrackersApi.getCurrentTrackersByIds, ({ tracker_id }) => {
  const machines = Machines.find(ownedWhere({ ...kept, tracker_id: { $in: tracker_id } })).frozen()
  const units = machines.map(machine => machine.tracker_id).filter(Boolean)
  return CurrentTrackers.find(ownedWhere(visible({ tracker_id: { $in: units } })), { fields: LIGHT }).fetch()
})
