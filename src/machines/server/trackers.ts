import { currentCaller, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { CurrentTrackers, CurrentTrackersApi } from '../data/currentTrackers.ts'
import { ScoutStatus, ScoutStatusApi, ScoutStatusHistory, ScoutStatusHistoryApi } from '../data/loggerRecords.ts'
import { seenBy } from './visibleToCaller.ts'

const visible = (selector: Selector): Selector => seenBy(selector, { people: currentCaller().userId })

/** What the map shows of all units; the whole record is sent of a machine that is asked for by itself. */
const LIGHT = Object.fromEntries(
  [
    'tracker_id',
    'company_id',
    'user_id',
    'aggs',
    'moto',
    ...['speed', 'lat', 'lng', 'local_date', 'local_time', 'gps'].map(key => `last_record.${key}`),
    ...['speed', 'lat', 'lng', 'gps'].map(key => `last_position_record.${key}`),
  ].map(key => [key, 1] as const),
)

publish(CurrentTrackersApi.PUB.ALL, machine_id =>
  machine_id ? CurrentTrackers.find(visible({ machine_id })) : CurrentTrackers.find(visible({}), { fields: LIGHT }),
)
publish(CurrentTrackersApi.PUB.ADMIN_ALL, () => CurrentTrackers.find({}, { fields: LIGHT }), 'as asked')

// how far the detection has come says nothing about any farm
publish(ScoutStatusApi.PUB.LAST_PROCESSED_ACTIVITY_ID, () => ScoutStatus.find({ name: 'lastId' }), 'as asked')
publish(ScoutStatusHistoryApi.PUB.ALL, () => ScoutStatusHistory.find({}, { sort: { _id: -1 }, limit: 100 }), 'as asked')

answer(CurrentTrackersApi.getCurrentTrackersByIds, ({ tracker_id }) =>
  CurrentTrackers.find(ownedWhere(visible({ tracker_id: { $in: tracker_id } })), { fields: LIGHT }).fetch(),
)
