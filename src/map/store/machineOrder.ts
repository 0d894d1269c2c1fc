/*
 * Gives the sort order for a list of machines and can then move those that report now to its
 * front.
 */
import { isTrackerOnline, type CurrentTracker, type Machine } from '../data/trackers.ts'
import type { Sort } from '../../platform/data.ts'

const orders: Readonly<Record<string, Sort>> = {
  name_asc: { name: 1 },
  name_desc: { name: -1 },
  order: { order: 1, name: 1 },
  online: { name: 1 },
}
/**
 * An unknown mode gives an empty sort instead of failing.
 */
export const sortFor = (mode: string): Sort => orders[mode] ?? {}

/** Those that report now come first; otherwise the order stays. */
export function onlineFirst<M extends Pick<Machine, 'tracker_id'>>(
  machines: readonly M[],
  trackerOf: (trackerId: string) => CurrentTracker | undefined,
): M[] {
  const isOnline = ({ tracker_id }: M) => !!tracker_id && isTrackerOnline(trackerOf(tracker_id))
  // A set keeps the order in which it was filled, so both halves stay sorted as they came.
  const online = new Set(machines.filter(isOnline))
  return [...online, ...machines.filter(machine => !online.has(machine))]
}
