import type { Doc, Selector } from '../../platform/data.ts'
import type { TrackerHistory } from './schemas/trackerHistory.ts'

type History = Doc<typeof TrackerHistory>

/** A machine, or an implement with its chip. */
export interface Carrier {
  tracker_id?: string | undefined
  tracker_history?: History | undefined
}

/**
 * The history once another unit is in the machine, `since` when if not from now on. What a unit reports belongs to the machine for as long as it is in
 * it: the next machine that gets the unit must not show this one's rides.
 */
export function afterChange(
  carrier: Carrier & { created?: Date },
  trackerId: string,
  now = new Date(),
  since = now,
): History {
  const { tracker_id: former, tracker_history = [], created = now } = carrier
  if (former === trackerId) return tracker_history
  const known = tracker_history.length || !former ? tracker_history : [{ tracker_id: former, from: created }]
  const ended = known.map(row => (row.to ? row : { ...row, to: now }))
  return trackerId ? [...ended, { tracker_id: trackerId, from: since }] : ended
}

/** What a machine or an implement becomes when it is deleted: past work goes on naming it, and its unit is free for others. */
export const deletion = (carrier: Carrier | undefined) => ({
  deleted: true,
  tracker_id: '',
  tracker_history: carrier && afterChange(carrier, ''),
})

/** Which records of GPS units are this machine's. */
export function getRecordsTrackersQuery({ tracker_id, tracker_history }: Carrier): Selector {
  if (!tracker_history?.length) return { logger_id: tracker_id || { $in: [] } }
  return {
    $or: tracker_history.map(row => ({
      logger_id: row.tracker_id,
      local_date: { $gte: row.from, ...(row.to && { $lte: row.to }) },
    })),
  }
}
