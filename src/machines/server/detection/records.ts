import { Activities, type Activity } from '../../../activities/data/activityRecords.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { asPeopleSaid } from '../../../activities/data/fuelOfActivity.ts'
import { belongedOn } from '../../../activities/data/peopleOfDay.ts'
import { Users } from '../../../accounts/data/users.ts'
import { addDays } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { Units } from '../../../core/data/units.ts'
import { same } from '../../../platform/data.ts'
import { asUser, removeInTurns, schedule } from '../../../platform/server.ts'
import type { Covers, DetectedWork } from '../../data/detection/works.ts'
import { findImplementWidth, USUAL_WIDTH } from '../../data/implementWidth.ts'
import type { Machine } from '../../data/machineRecords.ts'
import { recordId } from '../units/positions.ts'
import { type Companions, companionsOf } from './companions.ts'
import { calledPlace, landOf, type Plot } from './land.ts'
import type { DetectedPart } from './keptActivities.ts'
import { kindOf } from './kindOfWork.ts'
import { retell } from './thrownAway.ts'
import {
  followed,
  isMeasured,
  isUntouched,
  type LastTrackValues,
  lastTold,
  type TrackValues,
  timesTold,
} from './trackValues.ts'

const MINUTE = 60_000

/** What the track alone tells, which grows while the work goes on. */
function trackOf(machine: Machine, { from, to, metres, driven }: DetectedWork) {
  return {
    distance: Math.round(metres),
    first_record_id: recordId(machine.tracker_id, from),
    last_record_id: recordId(machine.tracker_id, to),
    telematics: { avgSpeed: driven ? round((metres / driven) * 3600, 1) : 0, distance: Math.round(metres) },
  }
}

/**
 * A machine may have a driver and an implement that are always its own, or only while no others are known. A driver who has
 * left stays named in the machine, as he may be back next season, and drives nothing until then.
 */
function crewOf(machine: Machine, { people, implements: attached }: Companions, day: Date) {
  const { default_driver_id: usual, default_implement_id: implement } = machine
  const driver = usual && belongedOn(Users.findOne(usual) ?? {}, day) ? usual : undefined
  const isFixed = (type: string | undefined) => type === 'hard'
  const drivers = driver && (isFixed(machine.default_driver_type) || !people.length) ? [driver, ...people] : people
  const used =
    implement && (isFixed(machine.default_implement_type) || !attached.length) ? [implement, ...attached] : attached
  const [driver_id, ...coworkers] = new Set(drivers)
  return { driver_id, coworkers, implements: [...new Set(used)] }
}

/** Of a field: a ride across, or along its edge, with an implement that is folded covers less. */
const MOST = 0.7

/** Tells by the implement's width whether a machine has worked most of a field. */
export const coveredBy =
  (machine: Machine): Covers =>
  ({ id, from, to, metres }) => {
    const { size } = landOf(machine.company_id, from).find(plot => plot.id === id) ?? {}
    const { implements: used } = crewOf(machine, companionsOf(machine, from, to), new Date(from))
    const width = findImplementWidth(machine._id, used) ?? USUAL_WIDTH
    return !!size && (metres * width) / 10_000 >= size * MOST
  }

type Areas = NonNullable<Activity['land_areas']>

const landAreas = ({ fields }: DetectedWork, plots: readonly Plot[]): Areas =>
  fields.map(({ id, from, to, duration, visits }) => ({
    land_area_id: id,
    full_area: plots.find(plot => plot.id === id)?.size,
    from: new Date(from),
    to: new Date(to),
    duration,
    visits: visits.length,
    visited_at: visits.map(time => new Date(time)),
  }))

/** Writes down what a machine does or has done. Gives who is at work with it. */
export function writeDown(machine: Machine, work: DetectedPart, plots: readonly Plot[], isOver: boolean): string[] {
  const stored = Activities.findOne(work.id)
  const { kind, record } = kindOf(machine, work, isOver, stored)
  if (kind === 'notOurs') return []
  // what was taken for a ride makes way for the work
  if (stored && stored._id !== record?._id) retell(stored._id)
  if (kind === 'written') {
    attachTrack(record, machine, work)
    return []
  }

  const companions = companionsOf(machine, work.from, work.to)
  const crew = crewOf(machine, companions, new Date(work.from))
  if (isOver && !work.fields.length) CurrentActivities.remove(work.id)
  else tellCurrent(machine, work, crew, companions, isOver, record)

  const news = newsOf(machine, work, plots, crew, isOver, record)
  if (kind === 'followed') goOn(record, work, news)
  if (kind === 'new') propose(machine, work, news)
  return isOver ? [] : [crew.driver_id, ...crew.coworkers].filter(id => id !== undefined)
}

type Crew = ReturnType<typeof crewOf>

/** What the track tells by now, as a record takes it over. */
function newsOf(
  machine: Machine,
  work: DetectedWork,
  plots: readonly Plot[],
  crew: Crew,
  isOver: boolean,
  record: Activity | undefined,
) {
  const { distance, telematics, ...ends } = trackOf(machine, work)
  const isRide = !work.fields.length && !record?.land_areas?.length
  const told: TrackValues = {
    from_date: new Date(work.from),
    to_date: new Date(work.to),
    distance,
    ...crew,
    ...(isRide && rideOf(machine, work, plots, crew.driver_id)),
  }
  return {
    track: { ...ends, closed: isOver ? new Date(work.to) : null },
    told,
    seen: landAreas(work, plots),
    avgSpeed: telematics.avgSpeed,
  }
}
type News = ReturnType<typeof newsOf>

function propose(machine: Machine, work: DetectedPart, { track, told, seen, avgSpeed }: News): void {
  const { _id: machine_id, user_id, company_id } = machine
  const telematics = { ...told, avgSpeed, land: landTold(seen) }
  Activities.insert({
    _id: work.id,
    user_id,
    company_id,
    machine_id,
    done: true,
    proposed_by_scout: true,
    year: new Date(work.from).getFullYear(),
    duration: work.to - work.from,
    ...track,
    ...told,
    ...(seen.length ? { ...UNDECIDED, land_areas: seen } : { activity_type: ActivityType.TRANSPORT }),
    telematics,
  })
}

/** What was done on the fields is for the farmer to say. */
const UNDECIDED = { activity_type: ActivityType.SCOUT_UNDECIDED, is_not_confirmed: true }

function rideOf(machine: Machine, work: DetectedWork, plots: readonly Plot[], driver: string | undefined) {
  const { transport_fuel_consumption: litres } = machine
  return {
    fuel: litres ? { consumed: litres, unit: Units.L_KM.value } : undefined,
    from_location: calledPlace(plots, work.begun),
    to_location: calledPlace(plots, work.ended),
    private_track: Users.findOne(driver)?.profile?.scoutPrivateTrack === true,
  }
}

const landTold = (areas: Areas, known: LastTrackValues['land'] = {}) =>
  Object.fromEntries(areas.map(({ land_area_id: id }) => [id, known[id] ?? null]))

function goOn(stored: Activity, work: DetectedPart, { track, told, seen, avgSpeed }: News): void {
  const { _id, closed, merged_to, land_areas = [] } = stored
  const [last, times] = [lastTold(stored), timesTold(stored)]
  const isLonger = work.from !== times.from || Math.abs(work.to - times.to) >= MINUTE
  // what was thrown away may be taken back, and is whole then
  if (merged_to || (!closed && !track.closed && !isLonger)) return
  const news = followed(stored, told)
  const { from_date, to_date } = { ...stored, ...news }
  // a type of work that lies on no field has none
  const land = land_areas.length && seen.length ? landOfBoth(land_areas, seen, last) : []
  const changes = {
    ...track,
    ...news,
    duration: to_date.getTime() - from_date.getTime(),
    ...(land.length && { land_areas: land }),
    telematics: { ...last, ...news, avgSpeed, land: landTold(seen, last.land) },
  }
  if (Object.entries(changes).some(([key, value]) => !same(value ?? null, stored[key as keyof Activity] ?? null)))
    Activities.update(_id, { $set: changes })
}

/** A field that somebody has added, taken out or measured himself stays as he left it; the others follow the track. */
function landOfBoth(stored: Areas, seen: Areas, last: LastTrackValues): Areas {
  const isOf = (id: string) => (area: Areas[number]) => area.land_area_id === id
  const known = stored.flatMap(area => {
    const worked = seen.find(isOf(area.land_area_id))
    return worked ? { ...area, ...worked } : isMeasured(area, last) ? [] : area
  })
  return [...known, ...seen.filter(({ land_area_id: id }) => !stored.some(isOf(id)) && !(id in (last.land ?? {})))]
}

function tellCurrent(
  machine: Machine,
  work: DetectedPart,
  { implements: implement_id, ...crew }: Crew,
  { people, implements: attached }: Companions,
  closed: boolean,
  stored: Activity | undefined,
): void {
  const { _id: machine_id, name, user_id, company_id } = machine
  const track = { from_date: new Date(work.from), to_date: new Date(work.to), ...trackOf(machine, work) }
  const at = (time: number, [lng, lat]: readonly number[]) => {
    const date = new Date(time)
    return { local_time: date, local_date: date, lat, lng }
  }
  const told = {
    user_id,
    company_id,
    machine_id,
    machine: { _id: machine_id, name },
    closed,
    implement_id,
    ...track,
    ...crew,
    activity_type:
      stored?.activity_type ?? (work.fields.length ? ActivityType.SCOUT_UNDECIDED : ActivityType.TRANSPORT),
    first_record: at(work.from, work.begun),
    last_record: at(work.to, work.ended),
    land_area_ids: work.fields.map(field => field.id),
    connected: { users: people.map(_id => ({ _id })), m_implements: attached.map(_id => ({ _id })) },
  }
  CurrentActivities.update(work.id, { $set: told }, { upsert: true })
}

/** A work that turned out to be part of another one. */
export function forget(id: string): void {
  const stored = Activities.findOne(id)
  if (stored?.proposed_by_scout && isUntouched(asPeopleSaid(stored))) retell(id)
  CurrentActivities.remove(id)
}

/** Lets a record that somebody has written down show its track. */
export function attachTrack(activity: Activity, machine: Machine, work: DetectedWork): void {
  const { first_record_id: first, last_record_id: last, telematics, distance } = trackOf(machine, work)
  const { first_record_id = first, last_record_id = last } = activity
  // the work that the record got its kilometres from, and not a later one of the same day
  const isSame = first === first_record_id
  const track = {
    first_record_id: first < first_record_id ? first : first_record_id,
    last_record_id: last > last_record_id ? last : last_record_id,
    telematics: isSame ? telematics : (activity.telematics ?? telematics),
    ...(isSame && activity.distance === activity.telematics?.distance && { distance }),
  }
  asUser(machine.user_id, () => Activities.update(activity._id, { $set: track }))
}

/** Of work that is over, only what was proposed is looked at again. */
schedule('20 3 * * *', () =>
  removeInTurns(CurrentActivities.find({ closed: true, to_date: { $lt: addDays(new Date(), -30) } })),
)
