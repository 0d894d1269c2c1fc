import { Companies } from '../../accounts/data/companies.ts'
import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { fuelledWork, isCorrected, shareOf, writeFuel, writeLitres } from '../../activities/data/fuelOfActivity.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { type Machine, Machines, worksByDriving } from '../../machines/data/machineRecords.ts'
import { same, type Selector } from '../../platform/data.ts'
import { closesWork, isDiesel, Refueling, type Refuelling } from '../data/refueling.ts'
import { DISTRIBUTION_ERROR, type FuelShare, STATUS } from '../data/schemas/refueling.ts'
import { LONGEST, type Refill, refillsOf, spread, type FuelledActivity } from '../data/spreading.ts'

// Diesel is shared among the work that was done since the machine's last filling. A filling that comes late, or work that
// changes later, makes the fillings around it be shared anew: what stood in the work before is given back, and what
// somebody has typed there since stays.

/** Why a filling can't be shared, whatever the machine has done. */
export function faultOf({ machine, product_name, trans_quantity }: Refuelling) {
  if (!machine) return DISTRIBUTION_ERROR.MISSING_MACHINE
  if (!isDiesel(product_name)) return DISTRIBUTION_ERROR.NOT_DIESEL
  if (!(trans_quantity > 0)) return DISTRIBUTION_ERROR.INVALID_QUANTITY
  return undefined
}

const shifted = (time: Date, by: number) => new Date(time.getTime() + by)

/** No machine fills up as often in some days: each of so many stands by itself. */
const MOST_NEAR = 300

/**
 * The refills that a change between two times can have to do with, and the time of the one before them. Which fillings
 * count as one is decided by those of some days around them, so these are read too.
 */
function refillsAround(machine: Machine, from: Date, to: Date) {
  const ofMachine = { 'machine._id': machine._id, status: STATUS.PAIRED, ...closesWork }
  const { merge_transactions_threshold: pause } =
    Companies.findOne(machine.company_id)?.profile?.refueling_settings ?? {}
  const near = pause ? fillingsNear(ofMachine, from, to, LONGEST) : undefined
  const isMany =
    !!near && Refueling.find(near, { limit: MOST_NEAR + 1, fields: { _id: 1 } }).frozen().length > MOST_NEAR
  // between fillings that count as one; none where the farm has set no pause, or where too many lie around
  const minutes = isMany ? undefined : pause
  const reach = minutes ? LONGEST : 0
  const fillings = Refueling.find(minutes ? near! : fillingsNear(ofMachine, from, to, 0), {
    sort: { trans_date: 1, _id: 1 },
    fields: { raw_data: 0, parsed_value: 0 },
  }).fetch()
  const refills = refillsOf(fillings, minutes)

  const [begin, end] = [shifted(from, -2 * reach), shifted(to, 2 * reach)]
  const before = refills.filter(({ at }) => at < begin).length
  // the work until `to` may be closed by a refill long after it
  const until = refills.filter(({ at }) => at <= end).length + 1
  return { refills: refills.slice(before, until), since: refills[before - 1]?.at }
}

/** The fillings between two times and around them, and the next ones on both sides with those around these. */
function fillingsNear(ofMachine: Selector, from: Date, to: Date, reach: number): Selector {
  const next = (limit: Selector, order: 1 | -1) =>
    Refueling.findOne({ ...ofMachine, trans_date: limit }, { sort: { trans_date: order }, fields: { trans_date: 1 } })
  const first = next({ $lt: shifted(from, -3 * reach) }, -1)?.trans_date
  const last = next({ $gt: shifted(to, 3 * reach) }, 1)?.trans_date
  return {
    $and: [
      ofMachine,
      first ? { trans_date: { $gte: shifted(first, -3 * reach) } } : {},
      last ? { trans_date: { $lte: shifted(last, 3 * reach) } } : {},
    ],
  }
}

/** Shares out anew what the machine burned between two times, as its records stand now. */
export function spreadFuel(machineId: string, from: Date, to: Date): void {
  const machine = Machines.findOne(machineId)
  if (!machine) return
  const { refills, since } = refillsAround(machine, from, to)
  const fillings = new Map(refills.flatMap(refill => refill.fillings.map(filling => [filling._id, filling])))
  const drives = worksByDriving(machine.type)
  const carried = new Set<string>()
  let begun = since
  for (const refill of refills) {
    const mine = (begun ? fuelledWork(machine, begun, refill.at) : []).map(work => {
      const share = shareOf(work, fillings.get(work.refueling_id ?? ''))
      return { work, share, typed: isCorrected(work, share) }
    })
    const weighed = mine.map(({ work, typed }) => asFuelled(work, typed))
    const outcome = begun && spread(refill.litres, weighed, drives)
    const head = refill.fillings.at(-1)!._id
    const shares = mine.flatMap(({ work, share, typed }): FuelShare[] => {
      const litres = outcome?.shares.get(work._id)
      if (litres === undefined) return []
      const entry = { _id: work._id, activity_type: work.activity_type }
      if (typed) return [entry]
      carried.add(work._id)
      if (share?.litres !== litres || work.refueling_id !== head) writeLitres(work, litres, head)
      const { consumed, unit } = work.fuel ?? {}
      return [{ ...entry, litres, former: share?.former ?? { consumed, unit } }]
    })
    const { FIRST_TRANSACTION, MISSING_ACTIVITIES } = DISTRIBUTION_ERROR
    const error = begun ? (outcome ? undefined : MISSING_ACTIVITIES) : FIRST_TRANSACTION
    tell(refill, shares, { fuel_distribution_error: error, fuel_distribution_method: outcome?.method })
    begun = refill.at
  }
  for (const filling of fillings.values()) takeBack(filling, carried)
}

export const UNSHARED = {
  fuel_distribution_method: undefined,
  activities: undefined,
  merged_transactions: undefined,
  merged_trans_quantity: undefined,
}

const asFuelled = (work: Activity, isTyped: boolean): FuelledActivity => ({
  _id: work._id,
  isRide: work.activity_type === 'transport',
  area: computeActivityCompleteArea(work),
  distance: Number(work.distance) || 0,
  typed: isTyped ? (Fuel.getFuelTaken(work) ?? 0) : undefined,
})

/** The work that a filling was shared among says again what it said before, but for what has been `carried` anew. */
export function takeBack(filling: Refuelling, carried?: ReadonlySet<string>): void {
  for (const { _id, litres, former } of filling.activities ?? []) {
    const work = litres === undefined || carried?.has(_id) ? undefined : Activities.findOne(_id)
    if (work?.refueling_id === filling._id && shareOf(work, filling)) writeFuel(work, former ?? {})
  }
}

/** More are of no use to anybody who looks at one of them. */
const MOST_LISTED = 100
/** Works that fillings which count as one show together: ten of them show as many as there may be. */
const MOST_SHOWN = 3000

/** Each of those that count as one says so, and shows the same work; the last one keeps what it was given. */
function tell({ fillings, litres }: Refill<Refuelling>, shares: FuelShare[], outcome: Partial<Refuelling>): void {
  const merged = fillings.length > 1 && {
    merged_transactions: fillings.slice(0, MOST_LISTED).map(({ _id }) => _id),
    merged_trans_quantity: litres,
  }
  const shown = shares
    .slice(0, Math.ceil(MOST_SHOWN / fillings.length))
    .map(({ _id, activity_type }) => ({ _id, activity_type }))
  for (const filling of fillings) {
    const activities = filling === fillings.at(-1) ? shares : shown
    const values = { ...UNSHARED, ...merged, ...outcome, activities: activities.length ? activities : undefined }
    const isNew = Object.entries(values).some(
      ([name, value]) => !same(filling[name as 'activities'] ?? null, value ?? null),
    )
    if (isNew) Refueling.direct.update(filling._id, { $set: values })
  }
}
