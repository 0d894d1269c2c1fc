/*
 * Gives works that are already recorded a drive that fits them. drivePast takes the latest ones
 * that ended before a given moment, makes legs of each, lets reportAt turn these into reports,
 * hands them to receive and then attaches a track to the work. The way leads over the recorded
 * land, or to and fro between a field and the yard where there is none. The speed follows from the
 * way and the working hours, not from the habits of the machine.
 */
import type { Position } from 'geojson'
import { Activities, type Activity } from '../../../activities/data/activities.ts'
import { startOfDay } from '../../../core/data/dates.ts'
import { partsOf } from '../../../core/data/geometry/index.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { turn } from '../../../platform/server.ts'
import { findImplementWidth, USUAL_WIDTH } from '../../data/implementWidth.ts'
import { Machines } from '../../data/machineRecords.ts'
import { attachTrack } from '../detection/records.ts'
import { forgetNews } from '../units/newReports.ts'
import { receive } from '../units/receive.ts'
import { EVERY, type Ground, type Leg, reportAt } from './days.ts'
import type { Habits } from './fleet.ts'
import { fieldWay, road, type Way, wayOf } from './ways.ts'

const HOUR = 3_600_000
/** Hours between which people work; what isn't done by evening goes on in the morning. */
const [BEGINS, ENDS] = [7, 19]
/** Works of a machine that have a track: enough to look at, and quickly driven. */
const WORKS = 12
/** km/h that nobody drives over a field. */
const TOO_FAST = 18

/** Drives what the farm has written down of a machine before that day, so that its records have their tracks. */
export async function drivePast(habits: Habits, ground: Ground, before: Date): Promise<void> {
  // Without a machine the empty $in below matches no work, and nothing is driven.
  const machine = Machines.findOne({ tracker_id: habits.unit })
  const works = Activities.find(
    { machine_id: machine?._id ?? { $in: [] }, to_date: { $lt: before }, archived: null },
    { sort: { from_date: -1 }, limit: WORKS },
  ).fetch()
  // The newest works were chosen by sorting backwards; reversed, they are driven from the oldest
  // on.
  for (const work of works.reverse()) {
    const legs = legsOf(work, ground)
    const driven: number[] = []
    for (const { from, to } of legs)
      for (let time = Math.ceil(from / EVERY.moving) * EVERY.moving; time < to; time += EVERY.moving) {
        const report = reportAt(habits, legs, ground, time)
        if (!report) continue
        void receive(report)
        driven.push(time)
      }
    // Works without dates or working hours give no reports, and then no track is attached.
    if (machine && driven[0]) attachTrack(work, machine, driveOf(legs, driven[0], driven.at(-1)!))
    await turn()
  }
  forgetNews(habits.unit)
}

function driveOf(legs: readonly Leg[], from: number, to: number) {
  const driven = legs.reduce((sum, leg) => sum + leg.to - leg.from, 0)
  // The legs of one work share a single way, so the first stands for them all. There must be at
  // least one.
  const way = legs[0]!.way
  return { from, to, driven, metres: way.length, begun: way.points[0]!, ended: way.points.at(-1)!, fields: [] }
}

function legsOf(work: Activity, { yard }: Ground): Leg[] {
  const { from_date, to_date } = work
  if (!from_date || !to_date) return []
  const hours = workingHours(from_date, to_date)
  const time = hours.reduce((sum, { from, to }) => sum + to - from, 0)
  const way = work.land_areas?.length ? overFields(work) : backAndForth(work, yard)
  // The speed that fills the time with the way: 45,000 m in 6 hours (21,600,000 ms) give 7.5 km/h.
  // Over fields it is capped, and the end of a very long way is then not reached.
  const speed = Math.min(work.land_areas?.length ? TOO_FAST : Infinity, (way.length / time) * 3600)
  let start = 0
  return hours.map(({ from, to }) => {
    const leg = { from, to, way, start, speed }
    // The next day begins at the metre where the evening before left off.
    start += ((to - from) / 3600) * speed
    return leg
  })
}

function workingHours(from: Date, to: Date): { from: number; to: number }[] {
  const hours = []
  // 26 hours from midnight fall into the next day even when that day has 25, as when clocks go
  // back; 24 would then stay in the same day and the loop would not end.
  for (let day = startOfDay(from); day < to; day = startOfDay(new Date(day.getTime() + 26 * HOUR))) {
    // From 15:00 on one day to 10:00 on the next gives 15 to 19 and 7 to 10, seven hours. Work
    // from 20:00 to 23:00 gives none.
    const begins = Math.max(from.getTime(), new Date(day).setHours(BEGINS))
    const ends = Math.min(to.getTime(), new Date(day).setHours(ENDS))
    if (begins < ends) hours.push({ from: begins, to: ends })
  }
  return hours
}

function overFields({ land_areas = [], machine_id, implements: used, activity_type }: Activity): Way {
  const width = findImplementWidth(machine_id, used, activity_type) ?? USUAL_WIDTH
  const fields = Fields.find({ _id: { $in: land_areas.map(area => area.land_area_id) } }).frozen()
  const parts = fields.flatMap(({ polygon }) => (polygon ? partsOf(polygon) : []))
  return wayOf(parts.flatMap(part => fieldWay(part, width).points))
}

/** Loads that are carried from a field to the yard, as many as the distance gives. */
function backAndForth({ from_location, distance = 0, company_id }: Activity, yard: Position): Way {
  const field = Fields.findOne({ name: from_location?.name ?? { $in: [] }, company_id })
  const place = field?.polygon && partsOf(field.polygon)[0]?.coordinates[0]?.[0]
  // A way of one point has no length, so the speed becomes 0 and the machine reports from the
  // yard, standing.
  if (!place) return wayOf([yard])
  const [there, back] = [road(yard, place), road(place, yard)]
  // With 10,000 m recorded and a road of 1200 m, 10,000 / 2400 rounds to 4 trips; a short distance
  // still gives one.
  const trips = Math.max(1, Math.round(distance / (2 * there.length)))
  return wayOf(Array.from({ length: trips }, () => [...there.points, ...back.points]).flat())
}
