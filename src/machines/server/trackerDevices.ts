/*
 * Answers questions about the inventory of units and about who holds them. The search and the
 * question of the last report both start from the list of assigned units, while the import writes
 * to the inventory after its own call has returned. That later work runs in one transaction under
 * the user who asked, so the user is read before the work is put off.
 */
import { currentCaller, userIsInGroup } from '../../platform/data.ts'
import { answer, asUser, publish, transact } from '../../platform/server.ts'
import { TrackerDevices, TrackerDevicesApi } from '../data/trackerDevices.ts'
import { TrackersAssignments, TrackersAssignmentsApi, unitOf } from '../data/trackersAssignments.ts'
import { Positions } from './units/positions.ts'

publish(TrackerDevicesApi.PUB.ALL, () => TrackerDevices.find({ archived: null, removed: null }), 'as asked')
publish(TrackersAssignmentsApi.PUB.ADMIN_ALL, () => TrackersAssignments.find(), 'as asked')
publish(
  TrackersAssignmentsApi.PUB.ALL,
  () => {
    const { userId, user } = currentCaller()
    // A caller without a company owner has one entry here, and one who is not logged in has none,
    // for which `$in` matches nothing.
    const holders = [userId, user?.companyOwnerId].filter(Boolean)
    return TrackersAssignments.find({ owner_id: { $in: holders } })
  },
  'as asked',
)

answer(TrackerDevicesApi.getTrackers, request => TrackerDevices.getTrackers(request))
answer(TrackerDevicesApi.searchTrackerDevices, ({ search }) => {
  // a farmer finds the units that he holds, not those of other customers
  const mine = TrackersAssignments.getAssignedTrackersOptions().map(({ value }) => value)
  const found = TrackerDevices.find(
    {
      $and: [
        search ? { tracker_id: { $contains: search } } : {},
        userIsInGroup('admins', 'sales', 'gpsAdmins') ? {} : { tracker_id: { $in: mine } },
      ],
    },
    { sort: { tracker_id: 1 }, limit: 30 },
  )
  return { results: found.map(({ _id, tracker_id }) => ({ _id, tracker_id })) }
})

answer(TrackerDevicesApi.lastHeard, typed => {
  const ours = TrackersAssignments.getAssignedTrackersOptions().map(({ value }) => value)
  const unit = unitOf(ours, typed)
  const last = unit ? Positions.latest(unit) : undefined
  return last && new Date(last.time)
})

/** Registers the units that the inventory lacks; the caller need not wait for it. */
export function importFromTrackersIds(ids: readonly string[]): void {
  const { userId } = currentCaller()
  const register = () =>
    transact(() => {
      const known = new Set(TrackerDevices.distinct('tracker_id', { tracker_id: { $in: [...ids] } }))
      // The set takes an id that is given twice only once: 'A', 'A' and an empty id, with A
      // unknown so far, insert a single A.
      for (const id of new Set(ids)) if (id && !known.has(id)) TrackerDevices.insert(TrackerDevices.createNew(id))
    })
  setImmediate(() => asUser(userId, register))
}
