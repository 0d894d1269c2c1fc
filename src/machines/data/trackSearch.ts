import { all, live } from '../../activities/data/filterQuery.ts'
import { overlapping } from '../../activities/data/finderQueries.ts'
import { Failure, type Selector } from '../../platform/data.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/** Days of single machines that one question may look through. */
const MOST_DAYS = 2000

/** `time` is that of all machines together, in milliseconds. */
export function mustBeShort(time: number): void {
  if (time > MOST_DAYS * DAY) throw new Failure(501, 'machines.tracks.tooLong')
}

/**
 * What a search of tracks finds: work of these machines that lasts so many minutes at least. The list, its sums and the
 * trip book all go by it, or they would tell three different stories; the book leaves out what began before.
 */
export function trackSearch(machines: readonly string[], from: Date, to: Date, minutes = 0): Selector {
  mustBeShort(machines.length * (to.getTime() - from.getTime()))
  return all({ machine_id: { $in: [...machines] }, duration: { $gte: minutes * MINUTE } }, live, overlapping(from, to))
}
