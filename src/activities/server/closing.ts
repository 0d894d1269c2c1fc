import { setImmediate as turn } from 'node:timers/promises'
import { atStart } from '../../platform/server.ts'
import { Activities } from '../data/activities.ts'
import { CurrentActivities } from '../data/currentActivities.ts'

/** Few enough to be rewritten without anybody waiting for it. */
const PORTION = 100
const byId = { _id: 1 } as const

/**
 * Closes the records that people had written before each save did so. No hook runs: neither stock nor anything else hangs
 * on that time.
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
    await turn()
  }
}
atStart(closeCarriedOut)
