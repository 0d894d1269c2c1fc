import type { Activity } from '../../../activities/data/activityRecords.ts'
import { usualKind } from '../../../activities/offers.ts'
import type { MachineTrack } from '../../store/tracks/track.ts'

/** What was done on a track; until somebody has said it, what the implements behind the machine are for. */
export function kindOfTrack(track: MachineTrack): string {
  const work = track as Activity
  return usualKind(work) ?? work.activity_type ?? ''
}
