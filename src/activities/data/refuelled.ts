import { Units } from '../../core/data/units.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, type Activity } from './activityRecords.ts'
import { all, live } from './filterQuery.ts'
import { confirmed, notPlanned } from './finderQueries.ts'

interface Fuel {
  consumed?: number | null | undefined
  unit?: string | null | undefined
}

const { DO_NOT_USE_STORE, CREATE_NEW_STORE_SELECT_VALUE } = StoreItems
const notOurs: readonly unknown[] = [undefined, null, '', DO_NOT_USE_STORE, CREATE_NEW_STORE_SELECT_VALUE]
/** Diesel out of a tank of the farm's own, and not from a filling station. */
export const isFromOwnTank = ({ fuel }: Pick<Activity, 'fuel'>): boolean => !notOurs.includes(fuel?.store_item_id)

/** A machine's finished work that ended after one time and until another, and wasn't done on the farm's own diesel. */
export function fuelledWork(machineId: string, after: Date, until: Date): Activity[] {
  const during = { machine_id: machineId, to_date: { $gt: after, $lte: until } }
  return Activities.find(all(during, live, confirmed, notPlanned), { sort: { to_date: 1 } })
    .fetch()
    .filter(work => !isFromOwnTank(work))
}

/** What a filling station has measured, or what stood there before it did. Stocks have no part in it. */
export function writeFuel(id: string, { consumed, unit }: Fuel, refuelingId: string | undefined): void {
  const fuel = { 'fuel.consumed': consumed, 'fuel.unit': unit }
  Activities.direct.update(id, { $set: { ...fuel, refueling_id: refuelingId, last_update: new Date() } })
}
export const writeLitres = (id: string, litres: number, refuelingId: string): void =>
  writeFuel(id, { consumed: litres, unit: Units.L.value }, refuelingId)
