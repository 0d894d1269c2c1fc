import { currentCaller } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { CurrentActiveConnections, IdDevices } from '../data/bluetooth.ts'
import { TrackersEvents, TrackersEventsApi } from '../data/trackersEvents.ts'

/** A list page that wants more pages through them with `getEvents`. */
const latest = { sort: { date: -1 }, limit: 500 } as const

publish(IdDevices.PUB.ALL, () => IdDevices.find())
publish(CurrentActiveConnections.PUB.ALL, machines =>
  CurrentActiveConnections.find(machines ? { machine_id: { $in: machines } } : {}),
)

const { PUB } = TrackersEventsApi
publish(PUB.ALL_BY_USER, holder_id => TrackersEvents.find({ holder_id }, latest))
publish(PUB.ALL_BY_IMPLEMENT, implement_id => TrackersEvents.find({ implement_id }, latest))
publish(PUB.ALL_BY_MACHINE, machine_id => TrackersEvents.find({ machine_id }, latest))

answer(TrackersEventsApi.getEvents, request => TrackersEvents.getEvents(currentCaller().userId, request))
