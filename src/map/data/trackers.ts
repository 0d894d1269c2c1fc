import { as, collection, date, free, list, method, number, publication, record, text } from '../../platform/data.ts'

/** A record of a GPS unit. */
export interface TrackerRecord {
  lat?: number
  lng?: number
  /** km/h, as a number or a text with a comma. */
  speed?: number | string
  local_date?: Date | string
  local_time?: Date | string
  gps?: { status?: unknown; sat_count?: number }
}

export interface SpeedRow {
  speed: number | string
  color: string
}

/** What the map reads of machines; their own area keeps the whole records. */
export const Machines = collection(
  'Kelmora.Machines',
  record({
    _id: text().optional(),
    user_id: text().optional(),
    company_id: text().optional(),
    created: date().optional(),
    name: text(),
    type: text().optional(),
    tracker_id: text().optional(),
    default_implement_id: text().optional(),
    default_implement_type: text().optional(),
    speed_categories: list(free<SpeedRow>()).optional(),
    track_arrow_spacing: number().optional(),
    theme: free<{ color?: string }>().optional(),
  }).open(),
  { indexes: ['tracker_id'] },
)
export type Machine = NonNullable<ReturnType<typeof Machines.findOne>>

export const MImplements = collection(
  'Orvana.MImplements',
  record({
    _id: text().optional(),
    user_id: text().optional(),
    company_id: text().optional(),
    name: text().optional(),
    tracker_id: text().optional(),
  }).open(),
)

const CurrentTrackersSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  tracker_id: text(),
  last_record: free<TrackerRecord>().optional(),
  last_position_record: free<TrackerRecord>().optional(),
  /** Bluetooth chips that the unit sees, by their addresses. */
  aggs: free<Record<string, { connected?: boolean }>>().optional(),
}).open()

/** The latest record of each GPS unit. */
export const CurrentTrackers = collection('Orvana.CurrentTrackers', CurrentTrackersSchema, { indexes: ['tracker_id'] })
export type CurrentTracker = NonNullable<ReturnType<typeof CurrentTrackers.findOne>>

/** What a device asks for itself, when positions are not to come by themselves. */
export const PolledTrackers = collection('PolledTrackers', CurrentTrackersSchema, { local: true })

/** Milliseconds after which a silent unit counts as offline. */
export const ONLINE_TIMEOUT = 5 * 60_000

const ageOf = ({ last_record }: Pick<CurrentTracker, 'last_record'>): number => {
  const told = last_record?.local_time ?? last_record?.local_date
  return told ? Date.now() - new Date(told).getTime() : Infinity
}
export const isTrackerOnline = (tracker: Pick<CurrentTracker, 'last_record'>): boolean =>
  ageOf(tracker) < ONLINE_TIMEOUT
export const lastOnlineInMinutes = (tracker: Pick<CurrentTracker, 'last_record'>): number =>
  Math.floor(ageOf(tracker) / 60_000)

const may = ['map.view', 'machines.view', 'activities.view'] as const

export const TrackersApi = {
  MACHINES: publication('Orvana_Machines_All', { args: [text().optional()], may }),
  IMPLEMENTS: publication('Orvana_MImplements_All', { args: [text().optional()], may }),
  /** Of one machine, or all; the fields to send, and the unit that is being followed. */
  TRACKERS: publication('Orvana_CurrentTrackers_All', {
    args: [text().optional(), free<Record<string, 1>>().optional(), text().optional()],
    may,
  }),
  getByIds: method('Kelmora_CurrentTrackers_GetCurrentTrackersByIds', {
    args: [record({ tracker_id: list(text()) })],
    clean: true,
    may,
    on: 'server',
    gives: as<CurrentTracker[]>(),
  }),
}
