import { dateFrom } from '../../core/data/formatting.ts'
import {
  as,
  collection,
  type DocumentOf,
  free,
  list,
  method,
  publication,
  publicSettings,
  record,
  text,
  userIsInGroup,
} from '../../platform/data.ts'
import { Refusals } from './refusals.ts'
import { CurrentTrackersSchema, type TrackerRecord } from './schemas/currentTrackers.ts'

export type { SeenChip, TrackerRecord } from './schemas/currentTrackers.ts'

/** Milliseconds after which a silent unit counts as offline. */
export const onlineTimeout = (): number => publicSettings.tracker.onlineTimeout

type Reported = { last_record?: TrackerRecord | undefined }
type Asked = Reported | null | undefined

const heard = ({ last_record }: Reported) => last_record?.local_time ?? last_record?.local_date
/** Milliseconds since the unit was last heard. */
const ageOf = (tracker: Reported): number => {
  const time = heard(tracker)
  return time ? Date.now() - new Date(time).getTime() : Infinity
}
export const since = (): Date => new Date(Date.now() - onlineTimeout())

export const isTrackerOnline = (tracker: Asked): boolean => !!tracker?.last_record && ageOf(tracker) < onlineTimeout()

/** Null for no unit, false for one that has never reported. */
function age<T>(tracker: Asked, told: (tracker: Reported) => T): T | null | false {
  if (!tracker) return null
  return tracker.last_record ? told(tracker) : false
}
const lastOnline = (tracker: Asked) => age(tracker, known => dateFrom(heard(known)))

export const TRACKER_STATE = { ONLINE: 'online', ONLINE_NO_GPS: 'onlineNoGps', OFFLINE: 'offline' } as const
export type TrackerState = (typeof TRACKER_STATE)[keyof typeof TRACKER_STATE]

/** What a unit's state can tell of itself. */
export const trackerHelpers = {
  isOnline(this: Reported): boolean {
    return isTrackerOnline(this)
  },
  lastOnline(this: Reported): string | null | false {
    return lastOnline(this)
  },
}

/** The latest record of each GPS unit. Only the server writes them. */
export const CurrentTrackers = collection('Orvana.CurrentTrackers', CurrentTrackersSchema, {
  indexes: ['tracker_id', 'company_id', 'machine_id'],
  helpers: trackerHelpers,
  finders: {
    STATE: TRACKER_STATE,
    isOnline: isTrackerOnline,
    lastOnline,
    lastOnlineInHours: (tracker: Asked) => age(tracker, known => Math.floor(ageOf(known) / 3_600_000)),
    lastOnlineInMinutes: (tracker: Asked) => age(tracker, known => Math.floor(ageOf(known) / 60_000)),

    getTrackerState(tracker: Asked): TrackerState {
      const { local_date, gps } = tracker?.last_record ?? {}
      if (!local_date || new Date(local_date) <= since()) return TRACKER_STATE.OFFLINE
      // fewer satellites give no place to rely on
      return gps?.status && (gps.sat_count ?? 3) >= 3 ? TRACKER_STATE.ONLINE : TRACKER_STATE.ONLINE_NO_GPS
    },
  },
})
export type CurrentTracker = DocumentOf<typeof CurrentTrackers>

const SEE_PLACES = ['map.view', 'machines.view', 'activities.view'] as const
const isAdmin = (): boolean => userIsInGroup('admins')

export const CurrentTrackersApi = {
  PUB: {
    /** Of one machine, or all; the fields to send, and the unit that is being followed. */
    ALL: publication('Orvana_CurrentTrackers_All', {
      args: [text().optional(), free<Record<string, 1>>().optional(), text().optional()],
      may: SEE_PLACES,
    }),
    ADMIN_ALL: publication('Orvana_CurrentTrackers_AdminAll', { may: isAdmin }),
  },

  getCurrentTrackersByIds: method('Kelmora_CurrentTrackers_GetCurrentTrackersByIds', {
    args: [record({ tracker_id: list(text()) })],
    clean: true,
    may: SEE_PLACES,
    on: 'server',
    gives: as<CurrentTracker[]>(),
  }),

  /** Lets a unit drive north, to try the map; not on a server that farms rely on. */
  fakeData: method('Orvana_CurrentTrackers_FakeData', {
    args: [record({ tracker_id: text() })],
    may: isAdmin,
    refused: Refusals.other,
    on: 'server',
    gives: as<void>(),
  }),
  stopFakeData: method('Orvana_CurrentTrackers_StopFakeData', {
    args: [],
    may: isAdmin,
    refused: Refusals.other,
    on: 'server',
    gives: as<void>(),
  }),
}
