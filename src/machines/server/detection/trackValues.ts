import type { Activity } from '../../../activities/data/activityRecords.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { same } from '../../../platform/data.ts'
import { recordTime } from '../units/positions.ts'

// A record follows its machine's track, also once somebody has confirmed it. What he has typed stays: beside each value the
// record keeps what the track has told last, and where it says something else, that is a person's word.

const VALUES = [
  'from_date',
  'to_date',
  'distance',
  'driver_id',
  'coworkers',
  'implements',
  'fuel',
  'from_location',
  'to_location',
  'private_track',
] as const satisfies readonly (keyof Activity)[]
export type TrackValues = Partial<Pick<Activity, (typeof VALUES)[number]>>

export interface LastTrackValues extends TrackValues {
  /** By field, the hectares that were measured; null until they are. */
  land?: Record<string, number | null>
  /** How many places these were measured by, and the metres of one pass. */
  reports?: number
  width?: number
}
const dateOf = (id: string | undefined) => (id ? new Date(recordTime(id)) : undefined)

export const lastTold = ({ telematics, first_record_id, last_record_id }: Activity): LastTrackValues => ({
  from_date: dateOf(first_record_id),
  to_date: dateOf(last_record_id),
  ...telematics,
})

type Area = NonNullable<Activity['land_areas']>[number]
/** Whether nobody has typed the hectares of a field. */
export const isMeasured = (area: Area, { land }: LastTrackValues): boolean =>
  (area.covered_area ?? null) === (land?.[area.land_area_id] ?? null)

export const isAsTold = (record: Activity, value: keyof TrackValues): boolean =>
  same(record[value] ?? null, lastTold(record)[value] ?? null)

/** What a record takes over of what its track tells now. */
export const followed = (record: Activity, news: TrackValues): TrackValues =>
  Object.fromEntries(
    VALUES.filter(value => value in news && isAsTold(record, value)).map(value => [value, news[value]]),
  )

/** When the machine itself was at it, as far as the record knows. */
export const timesTold = ({ first_record_id, last_record_id, from_date, to_date }: Activity) => ({
  from: (dateOf(first_record_id) ?? from_date).getTime(),
  to: (dateOf(last_record_id) ?? to_date).getTime(),
})

/** Nobody has said anything of it yet, so it may be told anew, or become part of another one. */
export function isUntouched(record: Activity): boolean {
  const { is_not_confirmed, activity_type, user_confirmed, archived, note, inputs, land_areas = [] } = record
  const told = lastTold(record)
  return (
    (!!is_not_confirmed || activity_type === ActivityType.TRANSPORT) &&
    !(user_confirmed || archived || note || inputs?.length) &&
    VALUES.every(value => isAsTold(record, value)) &&
    land_areas.length === Object.keys(told.land ?? {}).length &&
    land_areas.every(area => isMeasured(area, told))
  )
}
