import { Activities } from '../../../activities/data/activityRecords.ts'
import { collection, record, text, whole } from '../../../platform/data.ts'
import { removeInTurns, schedule } from '../../../platform/server.ts'
import type { DetectedWork } from '../../data/detection/works.ts'
import { timesTold } from './trackValues.ts'

/** When machines did what people have deleted: a position that comes late has their ways told anew. */
const ThrownAway = collection(
  'Orvana.ThrownAwayWork',
  record({ _id: text().optional(), machine_id: text(), from: whole(), to: whole() }),
  { indexes: ['machine_id'] },
)

let isRetold = false
/** Removes a proposal that another one takes the place of. */
export function retell(id: string): void {
  isRetold = true
  try {
    Activities.remove(id)
  } finally {
    isRetold = false
  }
}

Activities.after.remove.push(work => {
  const { machine_id, proposed_by_scout, closed, land_areas } = work
  // a ride that still goes on is told once it is over
  if (isRetold || !proposed_by_scout || !machine_id || !(closed || land_areas?.length)) return
  ThrownAway.insert({ machine_id, ...timesTold(work) })
})

export const thrownAwaySince = (machine_id: string, since: number) =>
  ThrownAway.find({ machine_id, to: { $gte: since } }).frozen()

/** Whether somebody has deleted at least half of this. */
export function isThrownAway(machine_id: string, { from, to }: Pick<DetectedWork, 'from' | 'to'>): boolean {
  const deleted = ThrownAway.find({ machine_id, from: { $lte: to }, to: { $gte: from } }).frozen()
  const both = deleted.reduce((sum, each) => sum + Math.min(to, each.to) - Math.max(from, each.from), 0)
  return deleted.length > 0 && both >= (to - from) / 2
}

// units tell nothing that is older than a year
schedule('25 3 * * *', () => removeInTurns(ThrownAway.find({ to: { $lt: Date.now() - 370 * 86_400_000 } })))
