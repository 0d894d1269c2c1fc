import { Activities, type Activity } from '../../../activities/data/activityRecords.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { same } from '../../../platform/data.ts'
import type { DetectedWork } from '../../data/detection/works.ts'
import { divide, isWorthTelling } from '../../data/detection/parts.ts'
import type { Machine } from '../../data/machineRecords.ts'
import { isRecordOf, recordId, recordTime } from '../units/positions.ts'

// A record follows its machine's track, also once somebody has confirmed it. What he has typed stays: beside each value the
// record keeps what the track has told last, and where it says something else, that is a person's word.

const VALUES = [
  ...(['from_date', 'to_date', 'distance', 'driver_id', 'coworkers', 'implements'] as const),
  ...(['fuel', 'from_location', 'to_location', 'private_track'] as const),
]
export type Told = Partial<Pick<Activity, (typeof VALUES)[number]>>

export interface LastTold extends Told {
  /** By field, the hectares that were measured; null until they are. */
  land?: Record<string, number | null>
}
const dateOf = (id: string | undefined) => (id ? new Date(recordTime(id)) : undefined)

export const lastTold = ({ telematics, first_record_id, last_record_id }: Activity): LastTold => ({
  from_date: dateOf(first_record_id),
  to_date: dateOf(last_record_id),
  ...telematics,
})

type Area = NonNullable<Activity['land_areas']>[number]
/** Whether nobody has typed the hectares of a field. */
export const isMeasured = (area: Area, { land }: LastTold): boolean =>
  (area.covered_area ?? null) === (land?.[area.land_area_id] ?? null)

const isAsTold = (record: Activity, value: keyof Told): boolean =>
  same(record[value] ?? null, lastTold(record)[value] ?? null)

/** What a record takes over of what its track tells now. */
export const followed = (record: Activity, news: Told): Told =>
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

/** A record that people have made theirs, with the time in which the machine was at it. */
export interface Kept {
  id: string
  from: number
  to: number
  /** Over what somebody has typed it doesn't grow. */
  notBefore: number | undefined
  notAfter: number | undefined
  isRide: boolean
  isThrownAway: boolean
}

const DAY = 86_400_000

/** The kept records of a machine's unit that reach beyond a moment. */
export function keptSince({ _id: machine_id, tracker_id: unit }: Machine, since: number): Kept[] {
  const lately = { from_date: { $gte: new Date(since - DAY) }, last_record_id: { $gte: recordId(unit, since) } }
  return Activities.find({ machine_id, proposed_by_scout: true, ...lately })
    .frozen()
    .filter(record => isRecordOf(unit, record._id) && !isUntouched(record))
    .map(keptOf)
    .sort((one, other) => one.from - other.from)
}

function keptOf(record: Activity): Kept {
  const { _id: id, from_date, to_date, archived, merged_to, activity_type, land_areas } = record
  const { from, to } = timesTold(record)
  // a merged one counts in another, which knows nothing of the track
  const isSet = (end: 'from_date' | 'to_date') => !!merged_to || !isAsTold(record, end)
  return {
    ...{ id, from, to },
    notBefore: isSet('from_date') ? Math.min(from, from_date.getTime()) : undefined,
    notAfter: isSet('to_date') ? Math.max(to, to_date.getTime()) : undefined,
    isRide: activity_type === ActivityType.TRANSPORT && !land_areas?.length,
    isThrownAway: !!archived && !merged_to,
  }
}

/** The moments at which work may have to be divided. */
export const breaksOf = (kept: readonly Kept[]): number[] =>
  kept.flatMap(({ from, to, notBefore = from, notAfter, isRide, isThrownAway }) => {
    const end = notAfter ?? (isRide || isThrownAway ? to : undefined)
    return [notBefore, ...(end === undefined ? [] : [end + 1])]
  })

/** A work, or a part of one, and the record that tells of it. */
export interface Part extends DetectedWork {
  id: string
  /** The machine has gone on to the next part. */
  isPast: boolean
}

/**
 * Each minute of a work stands in one record: those that people keep grow until the next one begins, and what none of
 * them takes becomes a proposal of its own.
 */
export function shared(
  machine: Machine,
  work: DetectedWork,
  visits: Parameters<typeof divide>[1],
  kept: readonly Kept[],
): Part[] {
  const isIn =
    ({ from, to }: DetectedWork) =>
    (record: Kept) =>
      record.from <= to && record.to >= from
  const theirs = kept.filter(isIn(work))
  // a ride doesn't become work, and what was thrown away takes nothing from the others
  const isWhole = ({ isRide, isThrownAway }: Kept) =>
    (isRide && work.fields.length > 0) || (isThrownAway && theirs.length > 1)
  const limits = theirs.map(record => ({
    first: record.notBefore ?? (isWhole(record) ? record.from : undefined),
    last: record.notAfter ?? (isWhole(record) ? record.to : undefined),
  }))
  const cuts = limits.flatMap(({ first, last }, i) => {
    const former = limits[i - 1]
    const begin = first ?? (former && former.last === undefined ? theirs[i]!.from : undefined)
    return [...(begin === undefined ? [] : [begin]), ...(last === undefined ? [] : [last + 1])]
  })
  const parts = divide(work, visits, cuts)
  const waiting = new Set(theirs)
  return parts.flatMap((part, i) => {
    const isPast = i < parts.length - 1
    const record = [...waiting].find(isIn(part))
    if (record) {
      waiting.delete(record)
      return { ...part, id: record.id, isPast }
    }
    // a few minutes after the end that somebody has set are nothing to ask him about
    if (theirs.some(isIn(part)) || (parts.length > 1 && !isWorthTelling(part, machine))) return []
    return { ...part, id: recordId(machine.tracker_id, part.from), isPast }
  })
}
