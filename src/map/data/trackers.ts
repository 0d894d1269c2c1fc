/*
 * Gives the map one place to import machines, implements and trackers from, together with their
 * publications. It adds a local collection with the trackers' own schema and helpers, so polled
 * records can be handled like published ones.
 */
import {
  type CurrentTracker,
  CurrentTrackers,
  CurrentTrackersApi,
  isTrackerOnline,
  trackerHelpers,
  type TrackerRecord,
} from '../../machines/data/currentTrackers.ts'
import { MImplements, MImplementsApi } from '../../machines/data/implements.ts'
import { type Machine, Machines, MachinesApi } from '../../machines/data/machines.ts'
import { notDeleted } from '../../machines/data/ownership.ts'
import { CurrentTrackersSchema } from '../../machines/data/schemas/currentTrackers.ts'
import { collection } from '../../platform/data.ts'

export {
  type CurrentTracker,
  CurrentTrackers,
  isTrackerOnline,
  notDeleted,
  type Machine,
  Machines,
  MImplements,
  type TrackerRecord,
}

export interface SpeedRow {
  speed: number | string
  color: string
}

/** What a device asks for itself, when positions are not to come by themselves. */
export const PolledTrackers = collection('PolledTrackers', CurrentTrackersSchema, {
  local: true,
  helpers: trackerHelpers,
})

/** Infinite for a unit that has never reported. */
export function lastOnlineInMinutes(tracker: Pick<CurrentTracker, 'last_record'>): number {
  const minutes = CurrentTrackers.lastOnlineInMinutes(tracker)
  // An answer that isn't a number must not leak out: compared with a limit of 90, undefined would
  // be false both ways, whereas Infinity counts as longer ago than any limit.
  return typeof minutes === 'number' ? minutes : Infinity
}

export const TrackersApi = {
  MACHINES: MachinesApi.PUB.ALL,
  IMPLEMENTS: MImplementsApi.PUB.ALL,
  TRACKERS: CurrentTrackersApi.PUB.ALL,
  getByIds: CurrentTrackersApi.getCurrentTrackersByIds,
}
