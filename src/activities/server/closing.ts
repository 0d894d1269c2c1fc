import { atStart, turn } from '../../platform/server.ts'
import { Activities, type Activity } from '../data/activities.ts'
import { CurrentActivities } from '../data/currentActivities.ts'
import { baseFirst, joinShifts } from '../data/joining.ts'

/** Few enough to be rewritten without anybody waiting for it. */
const PORTION = 100
const byId = { _id: 1 } as const

/**
 * Closes the records that people had written before each save did so, and tells merged ones when their works were done. No
 * hook runs: neither stock nor anything else hangs on that.
 */
export async function closeCarriedOut(): Promise<void> {
  for (let begin = '', end: string | undefined; ; begin = end) {
    const ids = Activities.find({ _id: { $gt: begin } }, { sort: byId, limit: PORTION, fields: byId }).frozen()
    end = ids.at(-1)?._id
    if (!end) return
    const portion = { _id: { $gt: begin, $lte: end } }
    const running = CurrentActivities.find({ ...portion, closed: { $ne: true } }, { fields: byId }).frozen()
    const others = { _id: { $nin: running.map(work => work._id) }, closed: null, done: { $ne: false } }
    Activities.direct.update({ $and: [portion, others] }, { $set: { closed: new Date() } }, { multi: true })
    for (const whole of Activities.find({ ...portion, merged_from: { $exists: true }, shifts: null }).frozen())
      Activities.direct.update(whole._id, { $set: { shifts: shiftsFrom(whole) } })
    await turn()
  }
}

function shiftsFrom({ merged_from = [] }: Readonly<Activity>): Activity['shifts'] {
  const works = merged_from.flatMap(id => Activities.findOne(id) ?? [])
  const withShifts = works.map(work =>
    work.merged_from && !work.shifts ? { ...work, shifts: shiftsFrom(work) } : work,
  )
  return joinShifts(baseFirst(withShifts))
}

atStart(closeCarriedOut)
