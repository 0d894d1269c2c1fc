import type { Activity } from '../../../activities/data/activityRecords.ts'
import type { CurrentActivity } from '../../../activities/data/currentActivities.ts'
import type { ActivityTheme } from '../../../activities/data/typesOfWork.ts'
import type { UserActivity } from '../../../activities/data/userActivities.ts'
import { idTime } from '../../../platform/data.ts'

/** A drive or a piece of work that was made of what a GPS unit reported, also one that goes on. */
export type MachineTrack = Activity | CurrentActivity

export interface MachineOption {
  value: string
  label: string
  theme?: { color?: string | undefined; dark?: boolean | undefined } | undefined
}

export type GetActivityTheme = (type: string, own?: readonly UserActivity[] | null) => ActivityTheme

/** What the map page tells of its search by name. */
export interface TracksState {
  tracksLoading: boolean
  canCancelSearch: boolean
  /** Percent. */
  machineTrackMapLoadingProgress: number
}
export type ReadTracksState = <Key extends keyof TracksState>(key: Key) => TracksState[Key]

/** What a search of tracks asks for. */
export interface TracksFilter {
  company_branch_id: string[]
  machine_id: string[]
  from: Date
  to: Date
  /** Draws all that was driven, too. */
  showOnMap: boolean
  /** Minutes. */
  min_duration: number
}

/** The ids of its first and last report tell when a track began and ended; work of older farms has its dates alone. */
export function timesOf(track: MachineTrack): { from: Date; to: Date } {
  const { first_record_id, last_record_id, from_date, to_date } = track as TrackTimes
  return {
    from: first_record_id ? idTime(first_record_id) : (from_date ?? new Date()),
    to: last_record_id ? idTime(last_record_id) : (to_date ?? new Date()),
  }
}
interface TrackTimes {
  first_record_id?: string
  last_record_id?: string
  from_date?: Date | undefined
  to_date?: Date | undefined
}

/**
 * Each track once. Work that goes on stands among both, with its kind and distance in the first; in the second it stays
 * for a while after its end.
 */
export function splitTracks(tracks: readonly MachineTrack[], currentTracks: readonly MachineTrack[]) {
  const known = new Map(tracks.map(track => [track._id, track]))
  const running = currentTracks.filter(({ closed }) => !closed).map(track => known.get(track._id) ?? track)
  const runs = new Set(running.map(({ _id }) => _id))
  return { running, finished: tracks.filter(({ _id }) => !runs.has(_id)) }
}
