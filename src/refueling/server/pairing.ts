import { Users } from '../../accounts/data/users.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { type Machine, Machines } from '../../machines/data/machineRecords.ts'
import { addUnder, same, type Selector } from '../../platform/data.ts'
import { inPortions, type Running, transact } from '../../platform/server.ts'
import { burnedUntil, firstOf } from '../data/keys.ts'
import { PLACES, Refueling, type Refuelling } from '../data/refueling.ts'
import { STATUS } from '../data/schemas/refueling.ts'
import { faultOf, spreadFuel, takeBack, UNSHARED } from './spreading.ts'

const MONTH = 31 * 86_400_000
/** Fillings that are taken in or paired in one transaction: fewer where much work was done on each. */
export const PORTION = { items: 25, ms: 20 }

/** When each machine's fillings are others than before. */
export class Changes {
  private readonly times = new Map<string, number[]>()

  add({ machine, trans_date }: Pick<Refuelling, 'machine' | 'trans_date'>): void {
    if (!machine) return
    addUnder(this.times, machine._id, trans_date.getTime())
  }
  /** What lies close together is shared out at once, and nothing of the time in between otherwise. */
  spread(): void {
    for (const [machineId, times] of this.times) {
      times.sort((a, b) => a - b)
      let from = times[0]!
      times.forEach((time, i) => {
        const next = times[i + 1]
        if (next !== undefined && next - time < MONTH && areFew(machineId, time, next)) return
        spreadFuel(machineId, new Date(from), new Date(time))
        from = next!
      })
    }
  }
}

/** Fillings. Those between two changes are as they were: where there are more, each change is shared out alone. */
const MOST_BETWEEN = 100
function areFew(machineId: string, from: number, to: number): boolean {
  const between = { 'machine._id': machineId, trans_date: { $gte: new Date(from), $lte: new Date(to) } }
  return Refueling.find(between, { limit: MOST_BETWEEN + 1, fields: { _id: 1 } }).frozen().length <= MOST_BETWEEN
}

type Pair = Pick<Refuelling, 'machine' | 'user'>
type Keyed = Pick<
  Refuelling,
  (typeof PLACES)[number] | 'uk_driver' | 'driver_evidence_number' | 'machine' | 'trans_date'
>

/** Tells whose each filling of a farm is, by the keys as they are now. */
export function pairing(company_id: string): (filling: Keyed) => Pair {
  const [machineOf, userOf] = [machinesByKey(company_id), usersByKey(company_id)]
  return filling => ({ machine: machineOf(filling), user: userOf(filling) })
}

type PairOf = (filling: Refuelling) => Pair

const living = { status: { $in: [STATUS.PAIRED, STATUS.STORED] } }
const WITHOUT_SOURCE = { raw_data: 0, parsed_value: 0 } as const
const PAIRED = {
  name: 1,
  registration: 1,
  type: 1,
  deleted: 1,
  last_update: 1,
  refueling_machine_pairing_key: 1,
} as const

/** All fillings of a farm or some of them, however many these are; `pairsNow` tells whose they are as the keys are at the time. */
export async function assignAll(asked: Selector, pairsNow: () => PairOf, running?: Running<object>): Promise<void> {
  for await (const portion of inPortions(fillingsOf(asked), PORTION)) {
    if (running?.stopped()) return
    transact(() => assign(portion, pairsNow()))
  }
}

export const fillingsOf = (asked: Selector): readonly { _id: string }[] =>
  Refueling.find({ $and: [living, asked] }, { sort: { trans_date: 1 }, fields: { _id: 1 } }).frozen()

export function assign(fillings: Iterable<{ _id: string }>, pairOf: PairOf): void {
  for (const { _id } of fillings) {
    // somebody may have changed it since
    const filling = Refueling.findOne({ _id, ...living }, { fields: WITHOUT_SOURCE })
    if (!filling) continue
    const pair = pairOf(filling)
    const ofPair = ({ machine, user }: Pair) => [machine?._id, machine?.type, user?._id]
    if (same(ofPair(pair), ofPair(filling))) continue
    const changes = new Changes()
    change(filling, pair, changes)
    changes.spread()
  }
}

/** What decides about the litres of a filling. */
const sharedBy = ({ machine, status, trans_date, trans_quantity, product_name }: Refuelling) => [
  machine?._id,
  machine?.type,
  status === STATUS.REVERTED,
  trans_date,
  trans_quantity,
  product_name,
]

/** Writes down what is new about a filling. Where its litres count otherwise now, they leave the work, to be shared anew. */
export function change(stored: Refuelling, values: Partial<Refuelling>, changes: Changes): void {
  const filling = { ...stored, ...values }
  const isOther = !same(sharedBy(stored), sharedBy(filling))
  if (isOther) {
    takeBack(stored)
    changes.add(stored)
    changes.add(filling)
  }
  const state = stateOf(filling)
  Refueling.direct.update(stored._id, {
    $set: { ...values, status: state.status, ...(isOther && { ...UNSHARED, ...state }) },
  })
}

/** How a filling stands before it is shared. */
export function stateOf(filling: Refuelling): Pick<Refuelling, 'status' | 'fuel_distribution_error'> {
  if (filling.status === STATUS.REVERTED) return { status: STATUS.REVERTED, fuel_distribution_error: undefined }
  return { status: filling.machine ? STATUS.PAIRED : STATUS.STORED, fuel_distribution_error: faultOf(filling) }
}

/** A machine that was sold, in the order in which machines were entered. */
interface Sold {
  machine: Machine
  place: number
  /** Its work has burned what it filled up until then. */
  until: number
  /** When it left the farm: nobody has changed it any more after that. Where that isn't known, it counts as here until now. */
  left: number | undefined
}

/** No chip has been in so many machines: of more, those that were sold last count. */
const MOST_SOLD = 300

/**
 * Tells by its keys which machine a filling was for. One that is no longer at the farm keeps what its work has burned. What else it
 * filled up until it left is its, too, as long as no other has its key.
 */
function machinesByKey(company_id: string) {
  const keyed = new Map<string, { machine: Machine; place: number }[]>()
  Machines.find({ company_id, refueling_machine_pairing_key: { $ne: null } }, { fields: PAIRED })
    .fetch()
    .forEach((machine, place) => addUnder(keyed, machine.refueling_machine_pairing_key!, { machine, place }))
  // thousands may have had one key, and each filling names others beside it
  const known = new Map<string, { present: Machine | undefined; sold: Sold[] }>()
  const burned = new Map<string, number>()
  function untilOf(id: string): number {
    const until = burned.get(id) ?? lastBurned(id)
    burned.set(id, until)
    return until
  }
  function having(keys: readonly string[]) {
    const machines = keys.flatMap(key => keyed.get(key)!)
    const leftOn = ({ machine }: (typeof machines)[number]) => machine.last_update?.getTime() ?? Date.now()
    return {
      present: firstOf(machines.flatMap(({ machine }) => (machine.deleted ? [] : machine))),
      sold: machines
        .filter(({ machine }) => machine.deleted)
        .sort((one, other) => leftOn(other) - leftOn(one))
        .slice(0, MOST_SOLD)
        .map(({ machine, place }) => ({
          machine,
          place,
          until: untilOf(machine._id),
          left: machine.last_update?.getTime(),
        }))
        .sort((one, other) => one.until - other.until || one.place - other.place),
    }
  }
  return (refueling: Keyed): Refuelling['machine'] => {
    const keys = [...new Set(PLACES.flatMap(place => refueling[place] || []))].filter(key => keyed.has(key))
    const all = JSON.stringify(keys)
    if (!known.has(all)) known.set(all, having(keys))
    const { present, sold } = known.get(all)!
    const time = refueling.trans_date.getTime()
    const owner = sold.find(({ until }) => time <= until)?.machine ?? present
    if (owner) return shownMachine(owner)
    const there = sold.filter(({ left }) => time <= (left ?? Date.now()))
    const last = there.find(({ machine }) => machine._id === refueling.machine?._id) ?? there.at(-1)
    return shownMachine(last?.machine)
  }
}

function lastBurned(machineId: string): number {
  const shared = { 'machine._id': machineId, activities: { $ne: null } }
  const last = Refueling.findOne(shared, { sort: { trans_date: -1 }, fields: WITHOUT_SOURCE })
  return last ? burnedUntil([last], machineId) : 0
}

function shownMachine(machine: Machine | undefined): Refuelling['machine'] {
  if (!machine) return undefined
  const { _id, name, registration, type } = machine
  return { _id, name, registration, type }
}

function usersByKey(company_id: string) {
  const people = Users.find({ companyId: company_id, 'profile.refueling_user_pairing_key': { $ne: null } }).fetch()
  return ({ driver_evidence_number, uk_driver }: Keyed): Refuelling['user'] => {
    const keys = [driver_evidence_number, uk_driver].filter(Boolean)
    const keyed = people.filter(({ profile }) => keys.includes(profile?.refueling_user_pairing_key ?? ''))
    const person = firstOf(keyed.filter(({ deleted }) => !deleted)) ?? firstOf(keyed)
    return person && { _id: person._id, name: getUserName(person) }
  }
}
