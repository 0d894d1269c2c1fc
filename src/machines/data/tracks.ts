import { anything, as, date, flag, list, method, number, record, text } from '../../platform/data.ts'
import type { Place } from '../../core/data/geometry/index.ts'
import type { SpeedCategory } from '../../core/data/tracks/index.ts'
import type { LoggerRecord } from './loggerRecords.ts'

const may = ['map.view', 'machines.view', 'activities.view'] as const
const reading = { may, on: 'reader' } as const

/** Lines of a track, each in one piece and one colour, which its first record tells. */
export type Track = (LoggerRecord & Place & { color?: string })[][]

export interface TelematicsSample {
  time: Date
  speed?: number | undefined
  alt?: number | undefined
  accel?: number | undefined
  fuel?: number | undefined
  mrpm?: number | undefined
  mtemp?: number | undefined
}

/** Milliseconds, of all asked machines together. */
export interface TracksOverview {
  /** How many drives there were. */
  resLength: number
  moveDuration: number
  stopDuration: number
}

/** Machines, from, to, and the least minutes of a drive. */
const search = [list(text()).max(500), date(), date(), number().min(0).optional()] as const
const nothing = () => anything().optional()

/** They come from a machine's record or from what is typed into a graph. */
const isCategories = (given: unknown): true | string =>
  given === false ||
  (Array.isArray(given) &&
    given.length <= 50 &&
    given.every((each: unknown) => {
      const { speed, color = '' } = (each ?? {}) as Record<string, unknown>
      return Number.isFinite(Number(speed)) && typeof color === 'string' && /^(#[0-9a-f]{3,8})?$/i.test(color)
    })) ||
  'common.badArguments'

export const TracksApi = {
  /** A day of one machine at most. Three arguments are left from former times. */
  getTrackByRange: method('Orvana_Machines_GetTrackByRange', {
    args: [
      text(),
      date(),
      date(),
      nothing(),
      nothing(),
      nothing(),
      nothing(),
      nothing(),
      flag().optional(),
      record({ tolerance: number().min(0).max(1).optional(), hightQuality: flag().optional() }).optional(),
    ],
    ...reading,
    gives: as<Track>(),
  }),
  /** The track of an activity, coloured by these speeds, or with `false` in no colour; nothing if there is no such work. */
  getTrackById: method('Orvana_Machines_GetTrackById', {
    args: [text(), anything<false | readonly SpeedCategory[]>().check(isCategories).optional()],
    ...reading,
    gives: as<Track | undefined>(),
  }),
  getTrackTelematics: method('Orvana_Machine_GetTrackTelematics', {
    args: [text()],
    ...reading,
    gives: as<TelematicsSample[]>(),
  }),
  trackerReport: method('Orvana_Machines_TrackerReport', { args: search, ...reading, gives: as<TracksOverview>() }),
  /** The trip book: rows of cells, the first with the headings. */
  downloadTracks: method('Orvana_Machines_DownloadTracks', {
    args: search,
    ...reading,
    gives: as<(string | number)[][]>(),
  }),

  getRecordsByActivityId: method('Orvana_Logger_GetRecordsByActivityId', {
    args: [text()],
    ...reading,
    gives: as<LoggerRecord[]>(),
  }),
  /** What the machine reported nearest to a place: its latitude, then its longitude. */
  getClosestRecord: method('Orvana_Logger_GetClosestRecord', {
    args: [text(), date(), date(), number(), number()],
    ...reading,
    gives: as<LoggerRecord | undefined>(),
  }),
}
