/*
 * Sums up how long machines moved and stood during recorded work, and builds the trip book as a
 * table of transport rides. Both start from the same search over activities. The sums also take in
 * work that still goes on, merge the times of each machine and read them day by day, cut into
 * drives; the table takes its figures from the activities themselves and reads no reports.
 */
import { getUserName } from '../../../accounts/data/userNames.ts'
import { Users } from '../../../accounts/data/users.ts'
import { Activities } from '../../../activities/data/activityRecords.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { overlapping } from '../../../activities/data/finderQueries.ts'
import { minutesWorked } from '../../../activities/data/workTime.ts'
import { hoursWorked } from '../../../activities/data/whenWorked.ts'
import { visible } from '../../../activities/data/rights.ts'
import { formatDateShort } from '../../../core/data/formatting.ts'
import { round } from '../../../core/data/numbers.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { ownedWhere, textTable } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { type Machine, machineName, Machines } from '../../data/machineRecords.ts'
import { TracksApi } from '../../data/tracks.ts'
import { trackSearch } from '../../data/trackSearch.ts'
import { drives } from './drives.ts'
import { byDay, timesOfWork } from './visibleTimes.ts'

const MINUTE = 60_000
const TIMES = { machine_id: 1, from_date: 1, to_date: 1 } as const

/** Work that still goes on, which the list of tracks shows above the rest. */
function goingOn(machines: readonly string[], from: Date, to: Date, minutes: number) {
  // `$ne: true` also takes work in which `closed` is not set at all.
  const theirs = { machine_id: { $in: [...machines] }, closed: { $ne: true }, ...overlapping(from, to) }
  return CurrentActivities.find(visible(theirs), { fields: TIMES })
    .frozen()
    .filter(({ from_date, to_date }) => to_date!.getTime() - from_date!.getTime() >= minutes * MINUTE)
}

answer(TracksApi.trackerReport, async (ids, from, to, minutes = 0) => {
  const done = Activities.find(visible(trackSearch(ids, from, to, minutes)), { fields: TIMES }).frozen()
  // Keyed by id, so work found in both lists counts once; the finished one comes later and
  // replaces the other.
  const works = [...new Map([...goingOn(ids, from, to, minutes), ...done].map(work => [work._id, work])).values()]
  const overview = { resLength: works.length, moveDuration: 0, stopDuration: 0 }
  const timesOf = (machine: Machine) => {
    // The times are merged for each machine: work from 8 to 10 and from 9 to 11 is read as one
    // time from 8 to 11, so its drives count once.
    const theirs = works.filter(work => work.machine_id === machine._id)
    return timesOfWork(machine, theirs, from, to)
  }
  for (const machine of Machines.find(ownedWhere({ _id: { $in: ids } })).fetch())
    for (const time of timesOf(machine))
      for await (const points of byDay(time))
        for (const drive of drives(points))
          drive.slice(1).forEach(({ time: ended }, i) => {
            // The speed at the start of a gap decides where the gap goes: speeds 20, 0 and 0 at 0,
            // 15 and 40 seconds add 15 seconds of moving and 25 of standing.
            const { speed, time: begun } = drive[i]!
            overview[speed ? 'moveDuration' : 'stopDuration'] += ended - begun
          })
  return overview
})

/**
 * The cells of each ride further down must keep this order; `hoursWorked` fills both 'from' and
 * 'to' there.
 */
const COLUMNS = [
  'date',
  'machine',
  'registration',
  'driver',
  'from',
  'to',
  'minutes',
  'distance',
  'fromPlace',
  'toPlace',
  'purpose',
  'note',
]
const heading = textTable('machines.tripBook.', COLUMNS)
const purposeOf = textTable('machines.tripBook.purposes.', ['business', 'private'])

answer(TracksApi.downloadTracks, (ids, from, to, minutes) => {
  const machines = new Map(Machines.find(ownedWhere({ _id: { $in: ids } })).map(machine => [machine._id, machine]))
  // a ride over midnight has one distance: it stands where it begins, or two days, and two months, would count it
  const begun = { activity_type: ActivityType.TRANSPORT, from_date: { $gte: from } }
  // Joined by `$and`, because spreading both into one object would let the `from_date` of one
  // replace a condition on the same field in the other.
  const rides = { $and: [trackSearch(ids, from, to, minutes), begun] }
  const rows = Activities.find(visible(rides), { sort: { from_date: 1 } }).map(ride => {
    const { machine_id, driver_id, from_date, to_date, distance, from_location, to_location, note } = ride
    const machine = machines.get(machine_id ?? '')
    return [
      formatDateShort(from_date),
      machineName(machine),
      machine?.registration ?? '',
      driver_id ? getUserName(Users.findOne(driver_id)) : '',
      ...hoursWorked(from_date, to_date),
      minutesWorked(ride),
      round((distance ?? 0) / 1000, 1),
      from_location?.name ?? '',
      to_location?.name ?? '',
      purposeOf(ride.private_track ? 'private' : 'business'),
      note ?? '',
    ]
  })
  return [COLUMNS.map(column => heading(column)), ...rows]
})
