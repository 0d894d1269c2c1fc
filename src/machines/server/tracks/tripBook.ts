import { getUserName } from '../../../accounts/data/userNames.ts'
import { Users } from '../../../accounts/data/users.ts'
import { Activities } from '../../../activities/data/activityRecords.ts'
import { visible } from '../../../activities/data/rights.ts'
import { formatDateShort, formatHour } from '../../../core/data/formatting.ts'
import { round } from '../../../core/data/numbers.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { currentCaller, ownedWhere, textTable } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { machineName, Machines } from '../../data/machineRecords.ts'
import { TracksApi } from '../../data/tracks.ts'
import { byDay, drives, seenTimes } from './seen.ts'

const MINUTE = 60_000

answer(TracksApi.trackerReport, async (ids, from, to, minutes) => {
  currentCaller().unblock()
  const overview = { resLength: 0, moveDuration: 0, stopDuration: 0 }
  for (const seen of seenTimes(ids, from, to))
    for await (const points of byDay(seen))
      for (const drive of drives(points)) {
        const length = drive.at(-1)!.time - drive[0]!.time
        if (length < (minutes ?? 0) * MINUTE || !drive.some(({ speed }) => speed)) continue
        overview.resLength++
        drive.slice(1).forEach(({ time }, i) => {
          const { speed, time: begun } = drive[i]!
          overview[speed ? 'moveDuration' : 'stopDuration'] += time - begun
        })
      }
  return overview
})

const COLUMNS = [
  ...(['date', 'machine', 'registration', 'driver', 'from', 'to', 'minutes', 'distance'] as const),
  ...(['fromPlace', 'toPlace', 'purpose', 'note'] as const),
]
const heading = textTable('machines.tripBook.', COLUMNS)
const purposeOf = textTable('machines.tripBook.purposes.', ['business', 'private'])

answer(TracksApi.downloadTracks, (ids, from, to, minutes) => {
  const machines = new Map(Machines.find(ownedWhere({ _id: { $in: ids } })).map(machine => [machine._id, machine]))
  const rides = { activity_type: ActivityType.TRANSPORT, machine_id: { $in: [...machines.keys()] } }
  const inPeriod = { from_date: { $lte: to }, to_date: { $gte: from }, archived: null }
  const found = Activities.find(visible({ ...rides, ...inPeriod }), { sort: { from_date: 1 }, limit: 20_000 }).fetch()
  const rows = found.flatMap(ride => {
    const { machine_id, driver_id, from_date, to_date, distance, from_location, to_location, note } = ride
    const length = from_date && to_date ? Math.round((to_date.getTime() - from_date.getTime()) / MINUTE) : 0
    if (length < (minutes ?? 0)) return []
    const machine = machines.get(machine_id ?? '')
    return [
      [
        ...[formatDateShort(from_date), machineName(machine), machine?.registration ?? ''],
        ...[driver_id ? getUserName(Users.findOne(driver_id)) : '', formatHour(from_date), formatHour(to_date)],
        ...[length, round((distance ?? 0) / 1000, 1), from_location?.name ?? '', to_location?.name ?? ''],
        ...[purposeOf(ride.private_track ? 'private' : 'business'), note ?? ''],
      ],
    ]
  })
  return [COLUMNS.map(column => heading(column)), ...rows]
})
