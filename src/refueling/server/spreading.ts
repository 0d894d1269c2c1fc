import { Companies } from '../../accounts/data/companies.ts'
import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { fuelledWork, isFromOwnTank, writeFuel, writeLitres } from '../../activities/data/refuelled.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { MachinesTypes } from '../../machines/data/machineRecords.ts'
import { same } from '../../platform/data.ts'
import { isDiesel, Refueling, type Refuelling } from '../data/refueling.ts'
import { DISTRIBUTION_ERROR, type FuelledWork, STATUS } from '../data/schemas/refueling.ts'
import { type Refill, refillsOf, spread, type Work } from '../data/spreading.ts'

// Diesel is shared among the work that was done since the machine's last filling. A filling that comes late, or work that
// changes later, makes its filling and the one after it be shared anew: what stood in the work before is given back, and
// what somebody has typed there since stays.

const BEGINNING = new Date(0)
const FOREVER = new Date(8.64e15)

/** Why a filling can't be shared, whatever the machine has done. */
export function faultOf({ machine, product_name, trans_quantity }: Refuelling) {
  if (!machine) return DISTRIBUTION_ERROR.MISSING_MACHINE
  if (!isDiesel(product_name)) return DISTRIBUTION_ERROR.NOT_DIESEL
  if (!(trans_quantity > 0)) return DISTRIBUTION_ERROR.INVALID_QUANTITY
  return undefined
}

/** Shares out anew what the machine burned between two times, as its records stand now. */
export function spreadFuel(machineId: string, from = BEGINNING, to = FOREVER): void {
  const ofMachine = { 'machine._id': machineId, status: STATUS.PAIRED }
  const all = Refueling.find(ofMachine, {
    sort: { trans_date: 1, _id: 1 },
    fields: { raw_data: 0, parsed_value: 0 },
  }).fetch()
  if (!all.length) return
  const minutes = Companies.findOne(all[0]!.company_id)?.profile?.refueling_settings?.merge_transactions_threshold
  const refills = refillsOf(
    all.filter(filling => !faultOf(filling)),
    minutes,
  )
  // the one that closes the last of this work and the one after it, and that before, which a filling between held together
  const place = (time: Date) => refills.filter(({ at }) => at < time).length
  const first = Math.max(0, place(from) - 1)
  const touched = refills.slice(first, place(to) + 2)
  const begins = refills[first - 1]?.at ?? BEGINNING
  const faulty = all.filter(faultOf)
  const sharing = [...touched.flatMap(({ fillings }) => fillings), ...faulty]
  const held = new Map(sharing.flatMap(sharesOf).map(share => [share._id, share]))
  const works = touched.length ? fuelledWork(machineId, begins, touched.at(-1)!.at) : []
  const isCar = all[0]!.machine?.type === MachinesTypes.TYPE.CAR

  const carried = new Set<string>()
  let since = begins
  for (const refill of touched) {
    const isFirst = refill === refills[0]
    const mine = works.filter(({ to_date }) => to_date > since && to_date <= refill.at)
    const outcome = isFirst
      ? undefined
      : spread(
          refill.litres,
          mine.map(work => asWork(work, held.get(work._id))),
          isCar,
        )
    const head = refill.fillings.at(-1)!._id
    const shares = mine.flatMap(work => {
      const litres = outcome?.shares.get(work._id)
      if (litres === undefined) return []
      carried.add(work._id)
      return [carry(work, litres, held.get(work._id), head)]
    })
    const { FIRST_TRANSACTION, MISSING_ACTIVITIES } = DISTRIBUTION_ERROR
    const error = isFirst ? FIRST_TRANSACTION : outcome ? undefined : MISSING_ACTIVITIES
    tell(refill, shares, { fuel_distribution_error: error, fuel_distribution_method: outcome?.method })
    since = refill.at
  }
  for (const share of held.values()) if (!carried.has(share._id)) giveBack(share)
  for (const filling of faulty) store(filling, { ...UNSHARED, fuel_distribution_error: faultOf(filling) })
}

const sharesOf = ({ activities }: Refuelling) => (activities ?? []).filter(({ litres }) => litres !== undefined)
export const UNSHARED = {
  fuel_distribution_method: undefined,
  activities: undefined,
  merged_transactions: undefined,
  merged_trans_quantity: undefined,
}

/** Whether the work still says what the station has told. */
const isAsGiven = ({ fuel }: Pick<Activity, 'fuel'>, { litres }: FuelledWork) =>
  fuel?.consumed === litres && fuel?.unit === Units.L.value

function asWork(work: Activity, share: FuelledWork | undefined): Work {
  return {
    _id: work._id,
    isRide: work.activity_type === 'transport',
    area: computeActivityCompleteArea(work),
    distance: Number(work.distance) || 0,
    typed: share && !isAsGiven(work, share) ? (Fuel.getFuelTaken(work) ?? 0) : undefined,
  }
}
function carry(work: Activity, litres: number, share: FuelledWork | undefined, refuelingId: string): FuelledWork {
  const { consumed, unit } = work.fuel ?? {}
  const entry = { _id: work._id, activity_type: work.activity_type, former: share?.former ?? { consumed, unit } }
  if (share && !isAsGiven(work, share)) return { ...entry, litres: share.litres! }
  if (!share || share.litres !== litres || work.refueling_id !== refuelingId) writeLitres(work._id, litres, refuelingId)
  return { ...entry, litres }
}

/** A filling that isn't this machine's any more, or was never made, leaves no litre in its work. */
export const takeBack = (filling: Refuelling): void => sharesOf(filling).forEach(giveBack)

/** The work has again what it had before the filling. */
function giveBack(share: FuelledWork): void {
  const work = Activities.findOne(share._id)
  if (!work) return
  const { consumed, unit } = isAsGiven(work, share) && !isFromOwnTank(work) ? (share.former ?? {}) : (work.fuel ?? {})
  writeFuel(work._id, { consumed, unit }, undefined)
}

/** Each of those that count as one says so, and shows the same work; the last one keeps what it was given. */
function tell({ fillings, litres }: Refill<Refuelling>, shares: FuelledWork[], outcome: Partial<Refuelling>): void {
  const ids = fillings.map(({ _id }) => _id)
  const merged = ids.length > 1 && { merged_transactions: ids, merged_trans_quantity: litres }
  const shown = shares.map(({ _id, activity_type }) => ({ _id, activity_type }))
  for (const filling of fillings) {
    const activities = filling._id === ids.at(-1) ? shares : shown
    store(filling, { ...UNSHARED, ...merged, ...outcome, activities: activities.length ? activities : undefined })
  }
}

function store(filling: Refuelling, values: Partial<Refuelling>): void {
  const isNew = Object.entries(values).some(
    ([name, value]) => !same(filling[name as 'activities'] ?? null, value ?? null),
  )
  if (isNew) Refueling.direct.update(filling._id, { $set: values })
}
