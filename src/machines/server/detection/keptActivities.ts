import { Activities, type Activity } from '../../../activities/data/activityRecords.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { divide, isWorthTelling } from '../../data/detection/divideWork.ts'
import type { DetectedWork } from '../../data/detection/works.ts'
import type { Machine } from '../../data/machineRecords.ts'
import { isRecordOf, recordId } from '../units/positions.ts'
import { thrownAwaySince } from './thrownAway.ts'
import { isAsTold, isUntouched, timesTold } from './trackValues.ts'

/** A record that people have made theirs, with the time in which the machine was at it. */
export interface KeptActivity extends Span {
  id: string
  /** Over what somebody has typed it doesn't grow. */
  notBefore: number | undefined
  notAfter: number | undefined
  /** When it was by what people read. */
  said: Span
  fields: readonly string[]
  isRide: boolean
  /** Thrown away once the machine had ended; until then it goes on all the same. */
  isThrownAway: boolean
  /** It counts in another record, which knows nothing of the track. */
  isMerged: boolean
  /** Somebody has written it down himself, with about the time that it took. */
  isWritten?: boolean
}
type Span = Pick<DetectedWork, 'from' | 'to'>

const DAY = 86_400_000

/** The kept records of a machine's unit that reach beyond a moment. */
export function keptSince({ _id: machine_id, tracker_id: unit }: Machine, since: number): KeptActivity[] {
  const lately = { from_date: { $gte: new Date(since - DAY) }, last_record_id: { $gte: recordId(unit, since) } }
  const proposed = Activities.find({ machine_id, proposed_by_scout: true, ...lately })
    .frozen()
    .filter(record => isRecordOf(unit, record._id) && !isUntouched(record))
    .map(keptOf)
  return [...proposed, ...writtenSince(machine_id, since), ...deletedSince(machine_id, unit, since)].sort(byTime)
}

/** Deleted work takes no more with it than what the machine had done by then. */
const deletedSince = (machine_id: string, unit: string, since: number): KeptActivity[] =>
  thrownAwaySince(machine_id, since).map(({ from, to }) => ({
    id: recordId(unit, from),
    from,
    to,
    notBefore: undefined,
    notAfter: undefined,
    said: { from, to },
    fields: [],
    isRide: false,
    isThrownAway: true,
    isMerged: false,
  }))

/** Work on fields that people have written down themselves. */
function writtenSince(machine_id: string, since: number): KeptActivity[] {
  const lately = { from_date: { $gte: new Date(since - 3 * DAY) }, to_date: { $gte: new Date(since) } }
  return Activities.find({ machine_id, archived: null, proposed_by_scout: null, ...lately })
    .frozen()
    .filter(({ planned, merged_from, land_areas }) => !planned && !merged_from?.length && land_areas?.length)
    .map(record => {
      const said = { from: record.from_date.getTime(), to: record.to_date.getTime() }
      return { ...keptOf(record), ...said, notBefore: said.from, notAfter: said.to, isWritten: true }
    })
}
const byTime = (one: Span, other: Span) => one.from - other.from

function keptOf(record: Activity): KeptActivity {
  const { _id: id, from_date, to_date, closed, archived, merged_to, activity_type, land_areas = [] } = record
  const { from, to } = timesTold(record)
  const isMerged = !!merged_to
  const isSet = (end: 'from_date' | 'to_date') => isMerged || !isAsTold(record, end)
  return {
    id,
    from,
    to,
    isMerged,
    notBefore: isSet('from_date') ? Math.min(from, from_date.getTime()) : undefined,
    notAfter: isSet('to_date') ? Math.max(to, to_date.getTime()) : undefined,
    said: { from: from_date.getTime(), to: to_date.getTime() },
    fields: land_areas.map(area => area.land_area_id),
    isRide: activity_type === ActivityType.TRANSPORT && !land_areas.length,
    isThrownAway: !!archived && !!closed && !isMerged,
  }
}

/** The moments at which work may have to be divided. */
export const breaksOf = (kept: readonly KeptActivity[]): number[] =>
  kept.flatMap(({ from, to, notBefore = from, notAfter, isRide, isThrownAway }) => {
    const end = notAfter ?? (isRide || isThrownAway ? to : undefined)
    return [notBefore, ...(end === undefined ? [] : [end + 1])]
  })

/** A work, or a part of one, and the record that tells of it. */
export interface DetectedPart extends DetectedWork {
  id: string
  /** The machine has gone on to the next part. */
  isPast: boolean
}

const common = (one: Span, other: Span) => Math.min(one.to, other.to) - Math.max(one.from, other.from)
const meets = (one: Span) => (other: Span) => common(one, other) >= 0

/** What turns out to be several works leaves a record with the one that people mean by it. */
function meantBy(record: KeptActivity, works: readonly DetectedWork[]): DetectedWork | undefined {
  const isAlike = ({ fields }: DetectedWork) =>
    record.isRide ? !fields.length : fields.some(({ id }) => record.fields.includes(id))
  const rank = (work: DetectedWork) => (meets(record.said)(work) ? 2 : 0) + (isAlike(work) ? 1 : 0)
  return works
    .filter(work => meets(record)(work) && (!record.isWritten || isAlike(work)))
    .sort((one, other) => rank(other) - rank(one) || common(record, other) - common(record, one))[0]
}

/**
 * Each minute of a machine's works stands in one record: those that people keep grow until the next one begins, and what
 * none of them takes becomes a proposal of its own.
 */
export function shareOut(
  machine: Machine,
  works: readonly DetectedWork[],
  visits: Parameters<typeof divide>[1],
  kept: readonly KeptActivity[],
): DetectedPart[] {
  const meant = new Map(kept.map(record => [record, meantBy(record, works)]))
  const taken = new Set(kept.map(record => record.id))
  return works.flatMap(work => {
    const told = kept.filter(
      record => !record.isWritten && (meant.get(record) === work || (record.isMerged && meets(work)(record))),
    )
    // what somebody has written down is the whole work, unless the machine was at it for much longer
    const written = kept.filter(
      record =>
        record.isWritten &&
        meant.get(record) === work &&
        common(record, work) < (work.to - work.from) / 2 &&
        !told.some(meets(record)),
    )
    const theirs = [...told, ...written].sort(byTime)
    const parts = divide(work, visits, cutsOf(work, theirs))
    const waiting = new Set(theirs.filter(record => meant.get(record) === work))
    return parts.flatMap((part, i) => {
      const isPast = i < parts.length - 1
      const record = [...waiting].find(meets(part))
      if (record) {
        waiting.delete(record)
        return { ...part, id: record.id, isPast }
      }
      // a few minutes after the end that somebody has set are nothing to ask him about
      if (told.some(meets(part)) || (parts.length > 1 && !isWorthTelling(part, machine))) return []
      return { ...part, id: freeId(machine.tracker_id, part.from, taken), isPast }
    })
  })
}

function cutsOf(work: DetectedWork, theirs: readonly KeptActivity[]): number[] {
  // a ride doesn't become work, and what was thrown away takes no more with it
  const isWhole = ({ isRide, isThrownAway }: KeptActivity) => (isRide && work.fields.length > 0) || isThrownAway
  const limits = theirs.map(record => ({
    first: record.notBefore ?? (isWhole(record) ? record.from : undefined),
    last: record.notAfter ?? (isWhole(record) ? record.to : undefined),
  }))
  return limits.flatMap(({ first, last }, i) => {
    const former = limits[i - 1]
    const begin = first ?? (former && former.last === undefined ? theirs[i]!.from : undefined)
    return [...(begin === undefined ? [] : [begin]), ...(last === undefined ? [] : [last + 1])]
  })
}

/** A record keeps its id when its beginning moves, so that another one may begin where it did. */
function freeId(unit: string, from: number, taken: ReadonlySet<string>): string {
  const id = recordId(unit, from)
  return taken.has(id) ? freeId(unit, from + 1, taken) : id
}
