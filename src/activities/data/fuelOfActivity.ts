import { Units } from '../../core/data/units.ts'
import type { Machine } from '../../machines/data/machineRecords.ts'
import { Refueling, type Refuelling } from '../../refueling/data/refueling.ts'
import type { FuelShare } from '../../refueling/data/schemas/refueling.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, type Activity } from './activityRecords.ts'
import { all, live } from './filterQuery.ts'
import { confirmed, notPlanned } from './finderQueries.ts'

// The fuel of a work is what people say of it, or what a filling station has measured since. `refueling_id` names the
// filling that told last. It keeps what people had said before; where they have typed something else since, that stays.

type Fuelled = Pick<Activity, '_id' | 'fuel' | 'refueling_id'>
type Amount = NonNullable<FuelShare['former']>

const { DO_NOT_USE_STORE, CREATE_NEW_STORE_SELECT_VALUE } = StoreItems
const notOurs: readonly unknown[] = [null, '', DO_NOT_USE_STORE, CREATE_NEW_STORE_SELECT_VALUE]
/** Diesel out of a tank of the farm's own, and not from a filling station. */
export const isFromOwnTank = ({ fuel }: Pick<Activity, 'fuel'>): boolean =>
  !notOurs.includes(fuel?.store_item_id ?? null)

/** What the work has got of the filling that told last, as long as that is what it says. */
export function shareOf({ _id, fuel, refueling_id }: Fuelled, filling?: Refuelling): FuelShare | undefined {
  if (!refueling_id || fuel?.unit !== Units.L.value) return undefined
  const { activities } = filling ?? Refueling.findOne(refueling_id) ?? {}
  return activities?.find(share => share._id === _id && share.litres === fuel.consumed)
}

/** Whether somebody has put right what a station had told. */
export const isCorrected = ({ refueling_id }: Fuelled, share: FuelShare | undefined): boolean =>
  !!refueling_id && !share

/** With another amount, or none; a work of whose fuel nobody has said anything has no fuel at all. */
function withAmount(fuel: Activity['fuel'], { consumed, unit }: Amount): Activity['fuel'] {
  const { consumed: _, unit: __, ...others } = fuel ?? {}
  const changed = { ...others, ...(typeof consumed === 'number' && { consumed }), ...(unit && { unit }) }
  return Object.keys(changed).length ? changed : undefined
}

/** The work as people have told of it, or its machine, before a station did. */
export function asPeopleSaid(work: Activity): Activity {
  const share = shareOf(work)
  return share ? { ...work, fuel: withAmount(work.fuel, share.former ?? {}), refueling_id: undefined } : work
}

/**
 * What a change leaves of the station's part. Whoever empties the amount leaves it to the station again; whoever says that
 * the diesel was the farm's own says so of the litres that he sees, which are his from then on.
 */
export function keepApart(work: Activity): void {
  if (typeof work.fuel?.consumed !== 'number' || (isFromOwnTank(work) && shareOf(work))) work.refueling_id = undefined
}

/** No machine does more on one filling: of a longer list, as after years without any, the last ones have burned it. */
const MOST_FUELLED = 300

/**
 * A machine's finished work that ended after one time and until another, and wasn't done on the farm's own diesel.
 * Whoever names another farm's machine has no part in what it has filled up.
 */
export function fuelledWork({ _id, company_id, user_id }: Machine, after: Date, until: Date): Activity[] {
  const during = { machine_id: _id, to_date: { $gt: after, $lte: until } }
  const ours = { $or: [{ user_id }, ...(company_id ? [{ company_id }] : [])] }
  const filledUp = { 'fuel.store_item_id': { $in: notOurs } }
  const last = { sort: { to_date: -1 }, limit: MOST_FUELLED } as const
  return Activities.find(all(during, live, confirmed, notPlanned, ours, filledUp), last)
    .fetch()
    .reverse()
}

/** What a filling station has measured, or what stood there before it did. Stocks have no part in it. */
export function writeFuel({ _id, fuel }: Activity, amount: Amount, refueling_id?: string): void {
  const last_update = new Date()
  Activities.direct.update(_id, { $set: { fuel: withAmount(fuel, amount), refueling_id, last_update } })
}
export const writeLitres = (work: Activity, litres: number, filling: string): void =>
  writeFuel(work, { consumed: litres, unit: Units.L.value }, filling)
