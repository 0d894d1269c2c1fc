import { Activities } from '../../../activities/data/activityRecords.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { unset } from '../../../activities/data/filterQuery.ts'
import { filterMalformerCoords, filterTrack } from '../../../core/data/tracks/index.ts'
import { idTime, same } from '../../../platform/data.ts'
import { asUser, transact, turn, whenFree } from '../../../platform/server.ts'
import { CurrentTrackers } from '../../data/currentTrackers.ts'
import { follow, isDriving, type Visit } from '../../data/detection/visits.ts'
import { isOver, openSince, worksOf } from '../../data/detection/works.ts'
import { ScoutStatus } from '../../data/loggerRecords.ts'
import { type Machine, Machines } from '../../data/machineRecords.ts'
import { notDeleted } from '../../data/ownership.ts'
import { unitsLeft } from '../units/carrier.ts'
import { noticed, takeNews, wasSeen } from '../units/newReports.ts'
import { AT_ONCE, isRecordOf, Positions, readTrack, recordId } from '../units/positions.ts'
import { type ReportWithPlace, reportsOf, withPlace } from '../units/reading.ts'
import { writeStates } from '../units/state.ts'
import { landOf, plotAt, plotBeside, rememberLand } from './land.ts'
import { measureNowAndThen } from './measuring.ts'
import { coveredBy, forget, writeDown } from './records.ts'
import { breaksOf, type KeptActivity, keptSince, shareOut } from './keptActivities.ts'
import { timesTold } from './trackValues.ts'

const HOUR = 3_600_000
/** How far back a machine is followed that nobody has followed yet. */
const PAST = 48 * HOUR
/** Milliseconds of a track that are read in one go at most. */
const SLICE = HOUR
/** Of a track whose works are written down in one go: a whole season would hold up everybody. */
const PORTION = 48 * HOUR
const LONGEST_SILENCE = 12 * HOUR
/** A clock may be so much ahead, and what it tells keeps its time. */
const AHEAD = HOUR / 12
const LONGEST_WORK = 72 * HOUR

/** How far a machine's way is known. */
interface Followed {
  /** The one that has told it; what another unit reports is other work. */
  unit: string
  visits: Visit[]
  /** What was reported of a time until then has been looked at, or comes late. */
  seen: number
  /** When something new was last heard, of whatever time: a phone without a signal tells of its day next morning. */
  heard: number
  last?: ReportWithPlace | undefined
  /** Works of these visits by their ids, as they were last written down. */
  works: Map<string, { from: number; to: number; metres: number; over: boolean }>
}
const followed = new Map<string, Followed>()

const statusOf = (machine: Machine) => ({ name: `machine ${machine._id}` })

/** Begins again where nothing was open, as after a restart, or before something that has come late. */
async function begin(machine: Machine, now: number, late = Infinity): Promise<Followed> {
  const reached = ScoutStatus.findOne(statusOf(machine))?.value
  const open = reached ? idTime(reached).getTime() : await beginningAround(machine, now - PAST)
  const since = Math.min(open, await beginningAround(machine, late))
  const told = { machine_id: machine._id, from_date: { $gte: new Date(since) } }
  const fields = { from_date: 1 } as const
  const works = [
    ...CurrentActivities.find(told, { fields }).frozen(),
    ...Activities.find({ ...told, proposed_by_scout: true }, { fields }).frozen(),
  ].filter(({ _id }) => isRecordOf(machine.tracker_id, _id))
  return {
    unit: machine.tracker_id,
    visits: [],
    seen: since - 1,
    heard: now,
    works: new Map(
      works.map(({ _id, from_date }) => [_id, { from: from_date!.getTime(), to: 0, metres: 0, over: false }]),
    ),
  }
}

/**
 * The last moment up to this one at which nothing can have been going on: before it the machine had stood for longer than any
 * work is interrupted. What it did there may be too little to be told yet.
 */
async function beginningAround(machine: Machine, time: number): Promise<number> {
  if (time === Infinity) return time
  const { _id: machine_id, tracker_id: unit, new_activity_break_time, new_track_break_time } = machine
  const pause = Math.max(new_activity_break_time, new_track_break_time) * 1000
  let begun = time
  // from then on it has stood until it began, as far as is known
  let stood = time
  const earliest = () => Math.max(begun - pause, time - LONGEST_WORK)
  while (stood > earliest()) {
    await whenFree()
    const from = earliest()
    const track = readTrack(unit, from, stood - 1, AT_ONCE)
    begun = track.find(isDriving)?.time ?? begun
    stood = track.length < AT_ONCE ? from : track[0]!.time
  }
  // the farmer may have meant other pauses when these were told; by the track, as people may have typed other times
  const around = {
    from_date: { $gte: new Date(begun - LONGEST_WORK), $lte: new Date(begun + LONGEST_WORK) },
    first_record_id: { $lte: recordId(unit, begun) },
    last_record_id: { $gte: recordId(unit, begun) },
  }
  const works = Activities.find({ machine_id, ...around }).frozen()
  return Math.min(begun, ...works.map(work => timesTold(work).from))
}

/** Looks at what is new of all machines, and at those whose work may be over as nothing is heard of them. */
export async function detect(now = Date.now()): Promise<void> {
  // who is with a machine is told by the chips, which are written with its state
  await writeStates()
  const news = takeNews()
  const waiting = [...followed].flatMap(([id, { visits }]) => (visits.length ? [id] : []))
  // what a unit could not send in time may be of a machine that it has left since
  const left = await unitsLeft()
  const late = left.filter(({ unit, left }) => (news.get(unit) ?? Infinity) <= left.getTime())
  const others = [...waiting, ...late.map(({ machine_id }) => machine_id)]
  const concerned = { $or: [{ tracker_id: { $in: [...news.keys()] }, ...notDeleted }, { _id: { $in: others } }] }
  for (const { _id, tracker_id } of Machines.find(concerned, { fields: { tracker_id: 1 } }).frozen()) {
    const left = late.filter(({ machine_id }) => machine_id === _id).map(({ unit }) => unit)
    for (const unit of new Set([followed.get(_id)?.unit, ...left, tracker_id]))
      if (unit) await followUnit(_id, unit, news.get(unit), now)
    await turn()
  }
  for (const unit of news.keys()) wasSeen(unit, now)
  const newest = Math.max(0, ...[...followed.values()].map(each => each.last?.time ?? 0))
  if (news.size && newest)
    ScoutStatus.update({ name: 'lastId' }, { $set: { value: recordId('', newest) } }, { upsert: true })
}

const isToldBy = (machine: Machine, unit: string): boolean =>
  !!unit && machine.tracker_id === unit && machine.enable_activities && !machine.deleted

async function followUnit(machine_id: string, unit: string, news: number | undefined, now: number): Promise<void> {
  try {
    const machine = Machines.findOne(machine_id)
    if (machine) await followMachine(machine, unit, news, now)
  } catch (error) {
    console.error('The work of a machine could not be told:', machine_id, error)
    if (news !== undefined) noticed(unit, news)
  }
}

/** What a machine was doing when its unit left it, or was no longer to be followed, has ended there. */
async function followMachine(machine: Machine, unit: string, news: number | undefined, now: number): Promise<void> {
  const last = followed.get(machine._id)
  let known = last?.unit === unit ? last : undefined
  if (!known && (news === undefined || !machine.enable_activities)) return
  const hasLeft = !isToldBy(machine, unit)
  if (known && hasLeft) followed.delete(machine._id)
  const carrying = { ...machine, tracker_id: unit }
  // what a unit sends late may join what was taken for two works, also when the server has started anew meanwhile
  if (!known || (news !== undefined && news < known.seen)) known = await begin(carrying, now, news)
  let kept = keptBy(carrying, known)
  // somebody has said meanwhile when a work began or ended
  const divided = breaksOf(kept).find(time => known!.visits.some(({ from, to }) => from < time && to >= time))
  if (divided !== undefined) {
    known = await begin(carrying, now, divided)
    kept = keptBy(carrying, known)
  }
  if (!hasLeft) followed.set(machine._id, known)
  if (news !== undefined) known.heard = now
  const isToRead = hasLeft || news !== undefined || divided !== undefined
  const latest = now + AHEAD
  let from = known.seen + 1
  do {
    from = (isToRead && Positions.begins(unit, from)) || latest
    const until = Math.min(latest, from + PORTION)
    if (isToRead) await readOn(machine, known, until, kept, from)
    await rememberLand(machine.company_id)
    // what could not be written is tried again
    Object.assign(
      known,
      asUser(machine.user_id, () => transact(() => settle(carrying, known, kept, now, hasLeft))),
    )
    from = until + 1
  } while (from <= latest)
}

const keptBy = (machine: Machine, { visits, seen }: Followed): KeptActivity[] =>
  keptSince(machine, visits[0]?.from ?? seen + 1)

/** Takes up the work that was open when the server stopped, in machines that nobody would look at any more. */
export async function takeUpLeft(now = Date.now()): Promise<void> {
  for (const { _id, machine_id, from_date, to_date } of CurrentActivities.find({ closed: { $ne: true } }).frozen()) {
    const machine = Machines.findOne(machine_id)
    if (!machine || !from_date || !to_date || followed.has(machine._id)) continue
    const carried = [machine.tracker_id, ...(machine.tracker_history ?? []).map(row => row.tracker_id)]
    const unit = carried.find(each => isRecordOf(each, _id))
    if (!unit) continue
    if (isToldBy(machine, unit)) {
      endLeftBehind(machine, _id, to_date)
      continue
    }
    const carrying = { ...machine, tracker_id: unit }
    const known = await begin(carrying, now, from_date.getTime())
    await readOn(machine, known, to_date.getTime(), keptBy(carrying, known))
    // what it reported later was not to be followed
    known.seen = now
    if (known.visits.length) followed.set(machine._id, known)
    else CurrentActivities.remove(_id)
  }
}

/** What lies before all that may still change is over. By a clock that was ahead, works have been left open there. */
function endLeftBehind(machine: Machine, id: string, to_date: Date): void {
  const reached = ScoutStatus.findOne(statusOf(machine))?.value
  if (!reached || to_date >= idTime(reached)) return
  CurrentActivities.update(id, { $set: { closed: true } })
  Activities.update({ _id: id, closed: unset }, { $set: { closed: to_date } })
}

async function readOn(
  machine: Machine,
  known: Followed,
  now: number,
  kept: readonly KeptActivity[],
  since = known.seen + 1,
): Promise<void> {
  const breaks = breaksOf(kept)
  let next: number
  for (let from = since; from <= now; from = next) {
    next = Math.min(from + SLICE, Positions.begins(known.unit, from, AT_ONCE) ?? Infinity)
    const reports = reportsOf(machine, new Date(from), new Date(Math.min(now, next - 1)))
    const points = withPlace(reports).filter(({ unit }) => unit === known.unit)
    if (points.length) {
      await rememberLand(machine.company_id)
      const plots = landOf(machine.company_id, from)
      const before = known.last
      // the last one before tells whether the first of these is a jump
      const trusted = filterTrack(filterMalformerCoords(before ? [before, ...points] : points))
      for (const point of trusted)
        if (point !== before)
          follow(
            known.visits,
            point,
            place => plotAt(plots, place)?.id,
            machine.new_track_break_time * 1000,
            place => plotBeside(plots, place)?.id,
            breaks,
          )
      known.last = points.at(-1)
      known.seen = known.last!.time
    }
    await turn()
  }
}

/** Writes down what a machine has done, and gives what of it is still open. */
function settle(
  machine: Machine,
  { visits, works: before, seen, heard }: Readonly<Followed>,
  kept: readonly KeptActivity[],
  now: number,
  hasLeft: boolean,
): Partial<Followed> {
  const works = worksOf(visits, machine, coveredBy(machine))
  const people = new Set<string>()
  const written: Followed['works'] = new Map()
  for (const work of shareOut(machine, works, visits, kept)) {
    const { id } = work
    const over = hasLeft || work.isPast || isOver(work, visits, machine, now)
    const told = { from: work.from, to: work.to, metres: work.metres, over }
    written.set(id, told)
    // what the unit could not send in time, or a neighbour that gives way, may still lengthen it
    if (over && same(before.get(id), told)) continue
    writeDown(machine, work, landOf(machine.company_id, work.from), over).forEach(person => people.add(person))
    if (work.fields.length) measureNowAndThen(id, over, now)
  }
  for (const id of before.keys()) if (!written.has(id)) forget(id)
  if (!hasLeft) tellPeople(machine, [...people])

  // what a unit could not send yet may go on where it fell silent, but not for ever
  // by a clock that is ahead, work would be left behind before it is over
  const reachedBy = Math.min(seen, now) + Math.max(0, now - heard - LONGEST_SILENCE)
  const since = openSince(visits, works, machine, reachedBy)
  const [reached, known] = [recordId(machine.tracker_id, since), ScoutStatus.findOne(statusOf(machine))?.value]
  if (!hasLeft && known !== reached)
    ScoutStatus.update(statusOf(machine), { $set: { value: reached } }, { upsert: true })
  // another unit may be in its place
  if (hasLeft && known && isRecordOf(machine.tracker_id, known)) ScoutStatus.remove(statusOf(machine))
  return {
    seen: Math.max(seen, since),
    visits: visits.filter(visit => visit.to >= since),
    works: new Map([...written].filter(([, { from }]) => from >= since)),
  }
}

/** Who may see his own work alone sees the machine that he is at work with. */
function tellPeople({ _id, tracker_id }: Machine, people: readonly string[]): void {
  const tracker = CurrentTrackers.findOne({ tracker_id, machine_id: _id })
  if (tracker && !same(tracker.people ?? [], people))
    CurrentTrackers.update(tracker._id, { $set: { people: [...people] } })
}
