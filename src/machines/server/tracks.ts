/*
 * Answers questions about where machines drove: the drives of a period or of an activity, measured
 * values, the record nearest to a place, sums of moving and standing time, and a table of
 * transport rides. Questions about tracks by machine first pass the check of which machines the
 * caller may see, those by activity the rights on activities and then the ownership of the
 * machine. Where drives are wanted, records are filtered and cut into them. Long periods are read
 * day by day, with a pause after each day for other work.
 */
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { Activities } from '../../activities/data/activities.ts'
import { CurrentActivities } from '../../activities/data/currentActivities.ts'
import { visible } from '../../activities/data/rights.ts'
import { addDays } from '../../core/data/dates.ts'
import { formatDateShort, formatHour } from '../../core/data/formatting.ts'
import { round } from '../../core/data/numbers.ts'
import {
  cleverSampleTracks,
  colorTracksBySpeed,
  cutToTracks,
  filterMalformerCoords,
  filterTrack,
  sampleTracks,
} from '../../core/data/tracks/index.ts'
import { currentCaller, Failure, ownedWhere, textTable, userIsInRole } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { allowedMachines, type Machine, machineName, Machines } from '../data/machineRecords.ts'
import { TracksApi } from '../data/tracks.ts'
import { type PlacedRecord, placesOf, recordsOf } from './units/reading.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/** A day of a clock change has 25 hours. */
const LONGEST_SLICE = 25 * 60 * MINUTE
/** Days of single machines that one question may look through. */
const MOST_DAYS = 2000

/** Machines whose drives the caller may see; who may see his own work alone sees the tracks of that. */
function seenMachines(ids: readonly string[]): Machine[] {
  // Such a caller gets no machines here, so the track by range, the closest record and the report
  // find nothing for him; the answers by activity do not pass through here.
  if (userIsInRole('activities.owner.view')) return []
  return Machines.find({ $and: [ownedWhere({ _id: { $in: [...ids] } }), allowedMachines()] }).fetch()
}

/** A machine that is parked tells of itself now and then, which makes no drive. */
const drives = (records: readonly PlacedRecord[]) =>
  cutToTracks(filterTrack(filterMalformerCoords(records))).filter(track => track.length > 1)

answer(TracksApi.getTrackByRange, (id, from, to, _a, _b, _c, _d, _e, clever, options) => {
  if (to.getTime() - from.getTime() > LONGEST_SLICE) throw new Failure(501, 'machines.tracks.tooLong')
  const [machine] = seenMachines([id])
  if (!machine) return []
  const { tolerance = undefined, hightQuality = undefined } = options ?? {}
  const tracks = cleverSampleTracks(drives(placesOf(machine, from, to)), {
    ...(typeof tolerance === 'number' && { tolerance }),
    ...(typeof hightQuality === 'boolean' && { hightQuality }),
  })
  return clever ? sampleTracks(tracks) : tracks
})

/** Everything that was recorded during an activity that the caller may see. */
function recordsOfActivity(id: string) {
  const { machine_id, from_date, to_date } =
    Activities.findOne(visible({ _id: id })) ?? CurrentActivities.findOne(visible({ _id: id })) ?? {}
  // An activity that was not found, or that names no machine, turns into `$in: []`, which matches
  // no machine, so the result is empty.
  const machine = Machines.findOne(ownedWhere({ _id: machine_id ?? { $in: [] } }))
  if (!machine || !from_date) return []
  // Work without an end is read up to now, but at most seven days from its start: begun on 1 May
  // and still open on 20 May, it is read until 8 May.
  const end = to_date ?? new Date()
  // work that somebody has written down for weeks is no single track
  return recordsOf(machine, from_date, end < addDays(from_date, 7) ? end : addDays(from_date, 7))
}
const placed = (records: ReturnType<typeof recordsOfActivity>) =>
  records.filter((record): record is PlacedRecord => typeof record.lat === 'number' && typeof record.lng === 'number')

answer(TracksApi.getTrackById, (id, categories) => {
  const tracks = drives(placed(recordsOfActivity(id)))
  return categories ? colorTracksBySpeed(tracks, categories) : tracks
})
answer(TracksApi.getTrackTelematics, id =>
  recordsOfActivity(id).map(({ logger_date, speed, alt, accel, fuel, mrpm, mtemp }) => ({
    ...{ time: logger_date, speed, alt, accel, fuel, mrpm, mtemp },
  })),
)
answer(TracksApi.getRecordsByActivityId, id => placed(recordsOfActivity(id)))

answer(TracksApi.getClosestRecord, async (id, from, to, lat, lng) => {
  const [machine] = seenMachines([id])
  // A degree of longitude gets shorter towards the poles: at latitude 60 the factor is 0.5, so
  // 0.02 degrees of longitude weigh as much as 0.01 of latitude. The result serves to compare
  // distances and is not in metres.
  const narrower = Math.cos((lat * Math.PI) / 180)
  let nearest: { record: PlacedRecord; away: number } | undefined
  for await (const records of machine ? byDay(machine, from, to) : [])
    for (const record of records) {
      const away = Math.hypot(record.lat - lat, (record.lng - lng) * narrower)
      if (!nearest || away < nearest.away) nearest = { record, away }
    }
  return nearest?.record
})

/** Long periods are read in slices, between which others are served. */
async function* byDay(machine: Machine, from: Date, to: Date): AsyncGenerator<PlacedRecord[]> {
  for (let start = from; start < to; start = addDays(start, 1)) {
    const end = addDays(start, 1)
    // A slice ends a millisecond before the next begins, so that no moment lies in two. Monday
    // 06:00 to Tuesday 12:00 gives Monday 06:00 to Tuesday 05:59:59.999, then Tuesday 06:00 to
    // 12:00.
    yield placesOf(machine, start, new Date(Math.min(end.getTime() - 1, to.getTime())))
    await new Promise(setImmediate)
  }
}

function notTooMuch(machines: readonly Machine[], from: Date, to: Date): void {
  // Ten machines over 200 days make 2000 and pass; over 201 days they make 2010 and fail.
  if (((to.getTime() - from.getTime()) / DAY) * machines.length > MOST_DAYS)
    throw new Failure(501, 'machines.tracks.tooLong')
}

answer(TracksApi.trackerReport, async (ids, from, to, minutes) => {
  currentCaller().unblock()
  const machines = seenMachines(ids)
  notTooMuch(machines, from, to)
  const overview = { resLength: 0, moveDuration: 0, stopDuration: 0 }
  for (const machine of machines)
    for await (const records of byDay(machine, from, to))
      for (const drive of drives(records)) {
        const length = drive.at(-1)!.logger_date.getTime() - drive[0]!.logger_date.getTime()
        // With 5 minutes asked for, a drive of 299 seconds is left out, and so is one in which no
        // record has a speed other than zero.
        if (length < (minutes ?? 0) * MINUTE || !drive.some(({ speed }) => speed)) continue
        overview.resLength++
        // Each gap counts by the speed at its beginning, `drive[i]` being the record before this
        // one. Speeds 30, 0 and 12 at 0, 10 and 25 seconds give 10 seconds of moving and 15 of
        // standing; the last speed counts for nothing.
        drive.slice(1).forEach(({ logger_date }, i) => {
          const { speed, logger_date: begun } = drive[i]!
          overview[speed ? 'moveDuration' : 'stopDuration'] += logger_date.getTime() - begun.getTime()
        })
      }
  return overview
})

const heading = textTable('machines.tripBook.', [
  ...['date', 'machine', 'registration', 'driver', 'from', 'to', 'minutes', 'distance', 'fromPlace', 'toPlace', 'note'],
])

answer(TracksApi.downloadTracks, (ids, from, to, minutes) => {
  const machines = new Map(Machines.find(ownedWhere({ _id: { $in: ids } })).map(machine => [machine._id, machine]))
  const rides = { activity_type: 'transport', machine_id: { $in: [...machines.keys()] } }
  const inPeriod = { from_date: { $lte: to }, to_date: { $gte: from }, archived: null }
  const found = Activities.find(visible({ ...rides, ...inPeriod }), { sort: { from_date: 1 }, limit: 20_000 }).fetch()
  const rows = found.flatMap(
    ({ machine_id, driver_id, from_date, to_date, distance, from_location, to_location, note }) => {
      // Rounded before it is compared: 4 minutes 40 seconds become 5 and pass when 5 are asked
      // for.
      const length = from_date && to_date ? Math.round((to_date.getTime() - from_date.getTime()) / MINUTE) : 0
      if (length < (minutes ?? 0)) return []
      const machine = machines.get(machine_id ?? '')
      return [
        [
          ...[formatDateShort(from_date), machineName(machine), machine?.registration ?? ''],
          ...[driver_id ? getUserName(Users.findOne(driver_id)) : '', formatHour(from_date), formatHour(to_date)],
          ...[length, round((distance ?? 0) / 1000, 1), from_location?.name ?? '', to_location?.name ?? '', note ?? ''],
        ],
      ]
    },
  )
  const titles = [
    ...[heading('date'), heading('machine'), heading('registration'), heading('driver'), heading('from')],
    ...[heading('to'), heading('minutes'), heading('distance'), heading('fromPlace'), heading('toPlace')],
    heading('note'),
  ]
  return [titles, ...rows]
})
