import { Activities } from '../../../activities/data/activityRecords.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { visible } from '../../../activities/data/rights.ts'
import { addDays } from '../../../core/data/dates.ts'
import { ownedWhere, userIsInRole } from '../../../platform/data.ts'
import { turn } from '../../../platform/server.ts'
import { allowedMachines, type Machine, Machines } from '../../data/machineRecords.ts'
import { mustBeShort } from '../../data/trackSearch.ts'
import { common } from '../units/carrier.ts'
import { allReportsOf, type ReportWithPlace, withPlace } from '../units/reading.ts'

/** A time in which the caller may see where a machine was. */
export interface Seen {
  machine: Machine
  from: Date
  to: Date
}

/** Who may see his own work alone sees where a machine was while he worked with it. */
export function seenTimes(ids: readonly string[], from: Date, to: Date): Seen[] {
  const machines = Machines.find({ $and: [ownedWhere({ _id: { $in: [...ids] } }), allowedMachines()] }).fetch()
  const seen = userIsInRole('activities.owner.view')
    ? machines.flatMap(machine => ownWork(machine, from, to))
    : machines.map(machine => ({ machine, from, to }))
  mustBeShort(seen.reduce((sum, time) => sum + time.to.getTime() - time.from.getTime(), 0))
  return seen
}

function ownWork(machine: Machine, from: Date, to: Date): Seen[] {
  const meanwhile = { machine_id: machine._id, from_date: { $lte: to }, to_date: { $gte: from } }
  const fields = { from_date: 1, to_date: 1 } as const
  const works = [
    ...Activities.find(visible({ ...meanwhile, archived: null }), { fields }).frozen(),
    ...CurrentActivities.find(visible(meanwhile), { fields }).frozen(),
  ]
  return timesOfWork(machine, works, from, to)
}

interface Timed {
  from_date?: Date | undefined
  to_date?: Date | undefined
}

/** The times of these works of a machine, each moment once. */
export function timesOfWork(machine: Machine, works: readonly Timed[], from: Date, to: Date): Seen[] {
  const times: Seen[] = []
  const inOrder = [...works].sort((one, other) => one.from_date!.getTime() - other.from_date!.getTime())
  for (const work of inOrder) {
    const { from: begun, to: ended } = common({ from: work.from_date!, to: work.to_date }, { from, to })!
    const last = times.at(-1)
    // what overlaps is one time, or its drives would count twice
    if (last && begun <= last.to) last.to = ended! > last.to ? ended! : last.to
    else times.push({ machine, from: begun, to: ended! })
  }
  return times
}

/** Long times are read in slices, between which others are served. */
export async function* byDay({ machine, from, to }: Seen): AsyncGenerator<ReportWithPlace[]> {
  for (let start = from; start < to; start = addDays(start, 1)) {
    const end = new Date(Math.min(addDays(start, 1).getTime() - 1, to.getTime()))
    yield withPlace(await allReportsOf(machine, start, end))
    await turn()
  }
}
