import type { Position } from 'geojson'
import { addUnder } from '../../../platform/data.ts'
import type { Machine } from '../machineRecords.ts'
import type { Visit } from './visits.ts'

/** What a machine's record says of when work begins and ends; in seconds. */
export type Limits = Pick<
  Machine,
  | 'only_transports'
  | 'scout_min_activity_time'
  | 'scout_min_transport_time'
  | 'new_activity_break_time'
  | 'new_track_break_time'
>

/** Work on fields, or a ride. Times are milliseconds. */
export interface DetectedWork {
  from: number
  to: number
  metres: number
  /** Without the stops. */
  driven: number
  begun: Position
  ended: Position
  /** In the order in which the machine came to them; a ride has none. */
  fields: WorkedField[]
}
export interface WorkedField {
  id: string
  from: number
  to: number
  /** Without the stops. */
  duration: number
  /** When the machine came, and came back. */
  visits: number[]
}

/** Whether a machine has worked most of a field, however quickly. */
export type Covers = (stay: Pick<WorkedField, 'id' | 'from' | 'to'> & { metres: number }) => boolean

/** Seconds of a new machine's record: a farmer who has written another time there means it. */
const USUAL_LEAST = 600
/** Seconds; nobody works a field in less. */
const QUICKEST = 60

/** Whoever drives across a field now and then carries things: of work, so much of the time is spent driving there. */
const LEAST_SHARE = 0.2
/** Metres; less is moving things about in the yard. */
const SHORTEST_RIDE = 300

const SECOND = 1000
const drivenIn = (visits: readonly Visit[]) => visits.reduce((sum, { from, to }) => sum + to - from, 0)
const metresOf = (visits: readonly Visit[]) => visits.reduce((sum, visit) => sum + visit.metres, 0)
const begin = (visits: readonly Visit[]) => visits[0]!.from
const end = (visits: readonly Visit[]) => visits.at(-1)!.to

/** Visits that belong together, as no break between them is longer than that many seconds. */
function chains(visits: readonly Visit[], pause: number): Visit[][] {
  const found: Visit[][] = []
  for (const visit of visits) {
    const last = found.at(-1)
    if (last && visit.from - end(last) <= pause * SECOND) last.push(visit)
    else found.push([visit])
  }
  return found
}

function chainsOnFields(visits: readonly Visit[], { only_transports, new_activity_break_time }: Limits): Visit[][] {
  if (only_transports) return []
  const byField = new Map<string, Visit[]>()
  for (const visit of visits) {
    if (!visit.field) continue
    addUnder(byField, visit.field, visit)
  }
  return [...byField.values()].flatMap(stays => chains(stays, new_activity_break_time))
}

/** Seconds of a new machine's record. Who lets a machine rest for longer is back at the same work, however short each time. */
const USUAL_PAUSE = 1200
/** Seconds in which a machine has gone, and comes back. Nobody crosses a field for longer. */
const AWAY = 180

/** A stay in the parts between which the machine rested for long, or was at other fields. */
function partsOf(stay: readonly Visit[], visits: readonly Visit[]): { part: Visit[]; wasElsewhere: boolean }[] {
  const parts: { part: Visit[]; wasElsewhere: boolean }[] = []
  let elsewhere = 0
  for (const visit of visits) {
    if (!visit.field || visit.from < begin(stay) || visit.to > end(stay)) continue
    if (visit.field !== stay[0]!.field) {
      elsewhere += visit.to - visit.from
      continue
    }
    const last = parts.at(-1)
    const wasElsewhere = elsewhere >= AWAY * SECOND
    if (last && !wasElsewhere && visit.from - end(last.part) <= USUAL_PAUSE * SECOND) last.part.push(visit)
    else parts.push({ part: [visit], wasElsewhere })
    elsewhere = 0
  }
  return parts
}

/** What of a stay is work, without the ways across the field before and after. */
function workIn(stay: readonly Visit[], visits: readonly Visit[], limits: Limits, covers: Covers): readonly Visit[] {
  const parts = partsOf(stay, visits)
  const areWork = parts.map(({ part }) => isWork(part, limits, covers))
  let [first, last] = [areWork.indexOf(true), areWork.lastIndexOf(true)]
  // all of it may be done in short passes
  if (first < 0) return isWork(stay, limits, covers) ? stay : []
  const goesOn = (one: number, next: number, added: number) => {
    const pause = begin(parts[next]!.part) - end(parts[one]!.part)
    const isSame = !parts[next]!.wasElsewhere || pause <= USUAL_PAUSE * SECOND
    return isSame && drivenIn(parts[added]!.part) >= AWAY * SECOND
  }
  while (first > 0 && goesOn(first - 1, first, first - 1)) first--
  while (last < parts.length - 1 && goesOn(last, last + 1, last + 1)) last++
  return parts.slice(first, last + 1).flatMap(({ part }) => part)
}

/** A wide sprayer is done with a small field before the time that tells work from a ride across. */
function isWork(stay: readonly Visit[], { scout_min_activity_time: least }: Limits, covers: Covers): boolean {
  const driven = drivenIn(stay)
  if (driven < (end(stay) - begin(stay)) * LEAST_SHARE) return false
  if (driven >= least * SECOND) return true
  if (least !== USUAL_LEAST || driven < QUICKEST * SECOND) return false
  return covers({ id: stay[0]!.field!, from: begin(stay), to: end(stay), metres: metresOf(stay) })
}

/** Where an outline is drawn too small, the rounds along the edge lie beside the field and are work all the same. */
function withEdge(stay: readonly Visit[], visits: readonly Visit[], { new_track_break_time: pause }: Limits): Visit[] {
  const [first, last] = [visits.indexOf(stay[0]!), visits.indexOf(stay.at(-1)!)]
  const whole = [...stay]
  const isEdge = ({ beside }: Visit, away: number) => beside === stay[0]!.field && away <= pause * SECOND
  for (const visit of visits.slice(0, first).reverse()) {
    if (!isEdge(visit, begin(whole) - visit.to)) break
    whole.unshift(visit)
  }
  for (const visit of visits.slice(last + 1)) {
    if (!isEdge(visit, visit.from - end(whole))) break
    whole.push(visit)
  }
  return whole
}

/** What a machine has done on its way: work on fields, and the rides between. */
export function worksOf(visits: readonly Visit[], limits: Limits, covers: Covers = () => false): DetectedWork[] {
  const stays = chainsOnFields(visits, limits)
    .map(stay => workIn(stay, visits, limits, covers))
    .filter(stay => stay.length)
    .map(stay => withEdge(stay, visits, limits))
    .sort((one, other) => begin(one) - begin(other))
  const together: Visit[][][] = []
  for (const stay of stays) {
    const last = together.at(-1)
    // a machine that goes to and fro between two fields does one thing on both
    if (last && begin(stay) < Math.max(...last.map(end))) last.push(stay)
    else together.push([stay])
  }
  const works = together.map(joined => workOf(visits, joined))
  return [...works, ...ridesBetween(visits, works, limits)].sort((one, other) => one.from - other.from)
}

function workOf(visits: readonly Visit[], stays: readonly Visit[][]): DetectedWork {
  const from = Math.min(...stays.map(begin))
  const to = Math.max(...stays.map(end))
  const way = visits.filter(visit => visit.from >= from && visit.to <= to)
  return { ...summary(way), fields: stays.map(workedField) }
}

/** Whoever works the field beside turns on this one again and again, for seconds: that is no coming back. */
const isTurning = (coming: readonly Visit[]): boolean =>
  drivenIn(coming) < Math.max(QUICKEST * SECOND, (end(coming) - begin(coming)) * LEAST_SHARE)

export function workedField(stay: readonly Visit[]): WorkedField {
  const all = chains(stay, AWAY)
  const worked = all.filter(coming => !isTurning(coming))
  // a narrow field is worked in passes that are as short
  const comings = worked.length ? worked : all.slice(0, 1)
  return {
    id: stay.find(visit => visit.field)!.field!,
    from: begin(stay),
    to: end(stay),
    duration: drivenIn(stay),
    visits: comings.map(begin),
  }
}

export const summary = (way: readonly Visit[]) => ({
  from: begin(way),
  to: end(way),
  metres: metresOf(way),
  driven: drivenIn(way),
  begun: way[0]!.begun,
  ended: way.at(-1)!.ended,
})

function ridesBetween(visits: readonly Visit[], works: readonly DetectedWork[], limits: Limits): DetectedWork[] {
  const gaps = [-Infinity, ...works.map(work => work.to)].map((after, i) => {
    const until = works[i]?.from ?? Infinity
    return visits.filter(({ from, to }) => from >= after && to <= until)
  })
  return gaps
    .flatMap(between => chains(between, limits.new_track_break_time))
    .map(ride => ({ ...summary(ride), ...endsOf(ride, visits, limits), fields: [] }))
    .filter(ride => isLongEnough(ride, limits))
}

export const isLongEnough = ({ from, to, metres }: DetectedWork, limits: Limits): boolean =>
  to - from >= limits.scout_min_transport_time * SECOND && metres >= SHORTEST_RIDE

/** A ride leads from the field where the machine was to the one where it goes on, not to the last place before it. */
function endsOf(ride: readonly Visit[], visits: readonly Visit[], { new_track_break_time }: Limits) {
  const before = visits[visits.indexOf(ride[0]!) - 1]
  const after = visits[visits.indexOf(ride.at(-1)!) + 1]
  const isNear = (from: number, to: number) => to - from <= new_track_break_time * SECOND
  return {
    ...(before && isNear(before.to, begin(ride)) && { begun: before.ended }),
    ...(after && isNear(end(ride), after.from) && { ended: after.begun }),
  }
}

/** Whether the machine has gone on to something else, or has stood too long for the work to be the same still. */
export function isOver({ to, fields }: DetectedWork, visits: readonly Visit[], limits: Limits, now: number): boolean {
  const pause = fields.length ? limits.new_activity_break_time : limits.new_track_break_time
  return now - to > pause * SECOND || (!fields.length && end(visits) > to)
}

/**
 * The moment from which on everything may still change, as the machine may go on with what it did then. What lies before
 * stays as it is.
 */
export function openSince(
  visits: readonly Visit[],
  works: readonly DetectedWork[],
  limits: Limits,
  now: number,
): number {
  const isOpen = (pause: number) => (chain: readonly Visit[]) => now - end(chain) <= pause * SECOND
  const onFields = chainsOnFields(visits, limits).filter(isOpen(limits.new_activity_break_time))
  const lastOnField = Math.max(-Infinity, ...works.filter(work => work.fields.length).map(work => work.to))
  const lately = visits.filter(visit => visit.from >= lastOnField)
  const drive = chains(lately, limits.new_track_break_time).slice(-1).filter(isOpen(limits.new_track_break_time))
  const open = works.filter(work => work.fields.length && !isOver(work, visits, limits, now))
  const since = Math.min(now, ...[...onFields, ...drive].map(begin), ...open.map(work => work.from))
  // no work is cut in two
  return works.reduceRight((first, { from, to }) => (from < first && to >= first ? from : first), since)
}
