import { atStart, inTurns, schedule, transact } from '../../../platform/server.ts'
import { type CurrentTracker, CurrentTrackers } from '../../data/currentTrackers.ts'
import { Machines } from '../../data/machineRecords.ts'
import { TrackerDevices } from '../../data/trackerDevices.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'
import { MachinesGuarding } from '../guard.ts'
import { carrierOf } from './carrier.ts'
import { leaveChips } from './chips.ts'

type Owner = { user_id?: string | undefined; company_id?: string | undefined }
const farmOf = ({ user_id, company_id }: Owner) => company_id ?? user_id

/**
 * Gives the state of a unit to the machine that it is in, and so to its farm. What it told of another farm's machine
 * goes: where that one stands is nobody else's business.
 */
export function claim(unit: string, now = new Date()): CurrentTracker {
  const { _id: machine_id, user_id, company_id } = carrierOf(unit, now) ?? {}
  const owner = { machine_id, user_id, company_id }
  const tracker = CurrentTrackers.findOne({ tracker_id: unit })
  if (!tracker) return CurrentTrackers.findOne(CurrentTrackers.insert({ tracker_id: unit, ...owner }))!
  const isOther = farmOf(tracker) !== farmOf(owner)
  const hasMoved = isOther || (!!tracker.machine_id && tracker.machine_id !== machine_id)
  leaveChips(unit, hasMoved ? undefined : machine_id, now)
  if (!hasMoved && tracker.machine_id === machine_id && tracker.user_id === user_id) return tracker
  // the watch over the machine that it was in has nothing to do with this one
  if (hasMoved) MachinesGuarding.remove(unit)
  CurrentTrackers.update(tracker._id, {
    $set: {
      machine_id: machine_id ?? null,
      user_id: user_id ?? null,
      company_id: company_id ?? null,
      ...(hasMoved && { aggs: null, people: null }),
      ...(isOther && { last_record: null, last_position_record: null, moto: null }),
    },
  })
  return CurrentTrackers.findOne(tracker._id)!
}

const reclaim = (...units: (string | undefined)[]) => new Set(units).forEach(unit => void (unit && claim(unit)))

Machines.after.insert.push(({ tracker_id }) => reclaim(tracker_id))
Machines.after.update.push((machine, before) => {
  const isOther = (['tracker_id', 'company_id', 'user_id', 'deleted'] as const).some(
    key => machine[key] !== before[key],
  )
  if (isOther) reclaim(before.tracker_id, machine.tracker_id)
})
Machines.after.remove.push(({ tracker_id }) => reclaim(tracker_id))

/** An assignment that is gone leaves nothing else that tells this unit from one that was never given out. */
function takeBack(tracker_id: string): void {
  const { _id } = TrackerDevices.findOne({ tracker_id }) ?? {}
  const returned = new Date()
  if (_id) TrackerDevices.update(_id, { $set: { returned } })
  else TrackerDevices.insert({ ...TrackerDevices.createNew(tracker_id), returned })
}

TrackersAssignments.after.insert.push(({ tracker_id }) => reclaim(tracker_id))
TrackersAssignments.after.update.push(({ tracker_id }, before) => {
  if (tracker_id !== before.tracker_id) takeBack(before.tracker_id)
  reclaim(before.tracker_id, tracker_id)
})
TrackersAssignments.after.remove.push(({ tracker_id }) => {
  takeBack(tracker_id)
  reclaim(tracker_id)
})

/** An assignment may begin or end at a time that was set long before. */
let looked = new Date()
export async function followAssignments(now = new Date()): Promise<void> {
  const lately = { $gt: looked, $lte: now }
  looked = now
  const turned = TrackersAssignments.distinct('tracker_id', { $or: [{ from: lately }, { to: lately }] }) as string[]
  for await (const unit of inTurns(turned)) claim(unit, now)
}
schedule('* * * * *', () => followAssignments())
// others may have begun or ended while the server was down
atStart(() => transact(() => reclaim(...(CurrentTrackers.distinct('tracker_id') as string[]))))
