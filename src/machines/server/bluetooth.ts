/*
 * Serves the Bluetooth chips, their present connections and their events to pages. Queries for
 * connections and events pass through `seenBy`, together with a condition on what belongs to the
 * caller himself.
 */
import { currentUser } from '../../accounts/data/users.ts'
import { currentCaller, type Selector } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { CurrentActiveConnections, IdDevices } from '../data/bluetooth.ts'
import { TrackersEvents, TrackersEventsApi } from '../data/trackersEvents.ts'
import { seenBy } from './visibleToCaller.ts'

/** A list page that wants more pages through them with `getEvents`. */
const latest = { sort: { date: -1 }, limit: 500 } as const

publish(IdDevices.PUB.ALL, () => IdDevices.find())
publish(CurrentActiveConnections.PUB.ALL, machines => {
  // Upper case, since the comparison with `device_mac` is exact.
  const fob = currentUser()?.profile?.trackerId?.toUpperCase()
  const asked = machines ? { machine_id: { $in: machines } } : {}
  // Without a fob the empty $in matches nothing; an undefined value would not say that clearly.
  return CurrentActiveConnections.find(seenBy(asked, { device_mac: fob || { $in: [] } }))
})

const { PUB } = TrackersEventsApi
/**
 * A function and not a constant, because the caller differs from one request to the next.
 */
const visible = (selector: Selector) => seenBy(selector, { holder_id: currentCaller().userId })
publish(PUB.ALL_BY_USER, holder_id => TrackersEvents.find(visible({ holder_id }), latest))
publish(PUB.ALL_BY_IMPLEMENT, implement_id => TrackersEvents.find(visible({ implement_id }), latest))
publish(PUB.ALL_BY_MACHINE, machine_id => TrackersEvents.find(visible({ machine_id }), latest))

answer(TrackersEventsApi.getEvents, request => TrackersEvents.getEvents(currentCaller().userId, request, visible({})))
