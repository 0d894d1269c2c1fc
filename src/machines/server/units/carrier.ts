import { findUser } from '../../../platform/data.ts'
import { readInTurns } from '../../../platform/server.ts'
import { type Machine, Machines } from '../../data/machineRecords.ts'
import { notDeleted } from '../../data/ownership.ts'
import { TrackerDevices } from '../../data/trackerDevices.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'

export interface Period {
  from: Date
  /** Missing while it lasts. */
  to?: Date | undefined
}

/** What two periods have in common. */
export function common(one: Period, other: Period): Period | undefined {
  const from = one.from > other.from ? one.from : other.from
  const to = !one.to || (other.to && other.to < one.to) ? other.to : one.to
  return to && to < from ? undefined : { from, to }
}

/**
 * The times in which the machine's farm held the unit that it has had since then. One that nobody holds is tried by the
 * service's own people: whoever put it in before it was taken from its last customer sees nothing of it any more.
 */
export function timesHeld({ user_id, company_id }: Machine, unit: string, since: Date): Period[] {
  const all = TrackersAssignments.find({ tracker_id: unit }).fetch()
  if (!all.length) {
    const { returned } = TrackerDevices.findOne({ tracker_id: unit }) ?? {}
    return !returned || since > returned ? [{ from: returned ?? new Date(0) }] : []
  }
  const isOurs = (owner: string) => owner === user_id || (!!company_id && findUser(owner)?.companyId === company_id)
  return all.filter(({ owner_id }) => isOurs(owner_id))
}

/** When the machine got the unit that it has now. */
export const carriedSince = ({ tracker_history, created }: Machine): Date =>
  tracker_history?.findLast(row => !row.to)?.from ?? created ?? new Date(0)

/**
 * The machine that has the unit now. A farm whose time with it is over may still name it in a machine; of several others
 * it is the one that got it last.
 */
export function carrierOf(unit: string, now: Date): Machine | undefined {
  const isHeld = (machine: Machine) =>
    timesHeld(machine, unit, carriedSince(machine)).some(({ from, to }) => from <= now && (!to || now <= to))
  const machines = Machines.find({ tracker_id: unit, ...notDeleted }).fetch()
  return machines.filter(isHeld).sort((one, other) => +carriedSince(other) - +carriedSince(one))[0]
}

/** When units were taken out of machines, by machine; remembered, as it is asked for every few seconds. */
const leavings = new Map<string, { machine_id: string; unit: string; left: Date }[]>()
function noteLeavings({ _id: machine_id, tracker_history = [] }: Pick<Machine, '_id' | 'tracker_history'>): void {
  const left = tracker_history.flatMap(({ tracker_id, to }) => (to ? { machine_id, unit: tracker_id, left: to } : []))
  leavings.set(machine_id, left)
}
for (const hooks of [Machines.after.insert, Machines.after.update]) hooks.push(machine => noteLeavings(machine))
Machines.after.remove.push(({ _id }) => void leavings.set(_id, []))

async function readLeavings(): Promise<void> {
  const all = Machines.find({ tracker_history: { $exists: true } }, { fields: { tracker_history: 1 } })
  // what has changed while the others were read is known better
  for await (const machine of readInTurns(all)) if (!leavings.has(machine._id)) noteLeavings(machine)
}
let reading: Promise<void> | undefined

export async function unitsLeft() {
  await (reading ??= readLeavings())
  return [...leavings.values()].flat()
}
