import { Activities } from '../../activities/data/activityRecords.ts'
import { same, type Selector } from '../../platform/data.ts'
import { inPortions, type Job, job, Places, transact } from '../../platform/server.ts'
import { Refueling } from '../data/refueling.ts'
import { assign, assignAll, Changes, fillingsOf, pairing, PORTION } from './pairing.ts'

// What concerns all fillings of a machine or a farm is done at once where they are few, as people read the litres right after
// saving. Those of ten years follow in portions, and others are served meanwhile.

/** Fillings, and works of their machines since, that are gone through at once: in some 200 ms. */
const MOST_AT_ONCE = 600

/** Every filling belongs to the machine and to the person whose key it names, also an older one. */
export function pairByKeys(company_id: string, whose: Selector, machineId?: string): void {
  const asked = { $and: [{ company_id }, whose] }
  if (areMany(asked, machineId)) return startAnew({ company_id, whose })
  const fillings = fillingsOf(asked)
  if (fillings.length) assign(fillings, pairing(company_id))
}

/** Shares out anew all that a farm's machines have filled up. */
export function spreadAll(company_id: string): void {
  if (areMany({ company_id })) startAnew({ company_id })
  else spreadEach(fillingsOf({ company_id }))
}

function spreadEach(fillings: Iterable<{ _id: string }>): void {
  for (const { _id } of fillings) {
    const filling = Refueling.findOne(_id)
    if (!filling) continue
    const changes = new Changes()
    changes.add(filling)
    changes.spread()
  }
}

/** Whether fillings and the works since are too many to be gone through at once. `machineId` may be about to get the fillings. */
function areMany(asked: Selector, machineId?: string): boolean {
  const fields = { trans_date: 1, 'machine._id': 1 } as const
  const fillings = Refueling.find(asked, { sort: { trans_date: 1 }, limit: MOST_AT_ONCE + 1, fields }).frozen()
  if (!fillings.length || fillings.length > MOST_AT_ONCE) return fillings.length > 0
  const machines = [...new Set([machineId, ...fillings.map(({ machine }) => machine?._id)])].filter(Boolean)
  const since = { machine_id: { $in: machines }, to_date: { $gt: fillings[0]!.trans_date } }
  return fillings.length + Activities.find(since).count() > MOST_AT_ONCE
}

interface Shared {
  company_id: string
  /** Fillings that are paired anew by their keys. Without it all of the farm's are shared out, each with the machine that it has. */
  whose?: Selector
}

function startAnew(given: Shared): void {
  // a job that is amid the same fillings has begun with the keys and settings of before
  for (const { id, given: former } of sharing.unfinished()) if (same(former, given)) sharing.stop(id)
  sharing.start(given)
}

const sharing: Job<Shared> = job(
  'refueling.sharing',
  async ({ company_id, whose }, running) => {
    if (whose) return assignAll({ $and: [{ company_id }, whose] }, () => pairing(company_id), running)
    for await (const portion of inPortions(fillingsOf({ company_id }), PORTION)) {
      if (running.stopped()) return
      transact(() => spreadEach(portion))
    }
  },
  { places: new Places(4) },
)
