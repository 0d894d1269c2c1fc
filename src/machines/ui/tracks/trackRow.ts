import type { UserActivity } from '../../../activities/data/userActivities.ts'
import type { GetActivityTheme, MachineOption, MachineTrack } from '../../store/tracks/track.ts'

/** What a row of the list of tracks is given. */
export interface TrackRow {
  track: MachineTrack
  /** Of the farm's machines, for its colour. */
  machine?: MachineOption | undefined
  onTrackClick?: ((machineId: string, trackId: string) => unknown) | undefined
  /** Lays the track on the map, or takes it away. */
  onAddTrackClick?: ((machineId: string, trackId: string) => unknown) | undefined
  selectedTracks: readonly string[]
  /** The track that was clicked last. */
  activeId?: string | undefined
  getActivityTheme: GetActivityTheme
  userActivities?: readonly UserActivity[] | undefined
  /** It still goes on. */
  current?: boolean
}
