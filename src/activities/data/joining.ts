import { Fuel } from '../../core/data/fuel.ts'
import { round } from '../../core/data/numbers.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Units } from '../../core/data/units.ts'
import { copy, Failure, newId } from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import type { Activity } from './activityRecords.ts'
import { type ActivityInput, doseIn, isLivestock, isSameProduct } from './joinedInputs.ts'
import { joinAreas, joinLand } from './joinedLand.ts'
import { asPeopleSaid, shareOf } from './fuelOfActivity.ts'
import { typeOfWork } from './typesOfWork.ts'
import { shiftsOf } from './workTime.ts'

// Several records become one. What they say for each hectare, kilometre or hour must go on saying the same for the whole:
// two halves of a field with 100 kg/ha each are a field with 100 kg/ha.

const isPerArea = (unit: string | undefined) => !!unit && Units.RELATIVE_UNIT_VALUES.includes(unit)
/** Without the traces that sums of fractions leave, such as 119.99999999999999. */
const add = (values: readonly (number | null | undefined)[]) =>
  round(
    values.reduce<number>((sum, value) => sum + (value ?? 0), 0),
    9,
  )
const sizeOf =
  (works: readonly Activity[], of: (work: Activity) => number, whole = add(works.map(of))) =>
  (work: Activity) =>
    whole ? of(work) / whole : 1 / works.length
/** The sum, or nothing where none of the records says anything. */
function total(works: readonly Activity[], of: (work: Activity) => number | undefined): number | undefined {
  const told = works.map(of).filter(value => value !== undefined)
  return told.length ? add(told) : undefined
}

/** How much of a value in this unit each record adds to the whole, which is done on these hectares. */
function shareIn(unit: string | undefined, works: readonly Activity[], hectares: number): (work: Activity) => number {
  if (isPerArea(unit)) return sizeOf(works, computeActivityCompleteArea, hectares)
  return unit === Units.L_KM.value ? sizeOf(works, work => work.distance ?? 0) : () => 1
}

/** What people have said, in the unit that the record shows: that is litres where a station has told since. */
function amountSaid(work: Activity): number {
  const said = asPeopleSaid(work)
  return (said === work ? work.fuel?.consumed : Fuel.getFuelTaken(said)) ?? 0
}

/** Adds up what people have said. What stations have measured since is shared anew, and must not count as said. */
function joinFuel(works: readonly Activity[], hectares: number): Pick<Activity, 'fuel' | 'refueling_id'> {
  const { store_item_id: ownCard, ...known } = works[0]!.fuel ?? {}
  const used = works.flatMap(({ fuel }) => (fuel?.consumed ? [fuel] : []))
  // an amount without a unit counts as litres everywhere
  const units = new Set(used.map(fuel => fuel.unit || Units.L.value))
  if (units.size > 1) throw new Failure('incorect_fuel_unit', 'activities.merge.fuelUnits')
  // what was filled up elsewhere isn't taken from the farm's own tank because the fuel of other work was
  const isOwn = (card: string | undefined) => card !== StoreItems.DO_NOT_USE_STORE && card
  const cards = new Set(used.map(fuel => isOwn(fuel.store_item_id) || undefined))
  if (cards.size > 1) throw new Failure('incorect_fuel_store', 'activities.merge.fuelStores')

  const [unit = known.unit] = units
  const store_item_id = used.length ? used.map(fuel => fuel.store_item_id).find(card => card) : ownCard
  const [share, measured] = [shareIn(unit, works, hectares), shareIn(known.real_unit, works, hectares)]
  const real = works.filter(({ fuel }) => fuel?.real_consumed && fuel.real_unit === known.real_unit)
  const fuel = {
    ...known,
    consumed: add(works.map(work => amountSaid(work) * share(work))),
    ...(real.length && { real_consumed: add(real.map(work => work.fuel!.real_consumed! * measured(work))) }),
    ...(unit && { unit }),
    ...(store_item_id && { store_item_id }),
  }
  // where people have put right all that stations had told, the whole stays as they have said
  const isMeasured = works.some(work => shareOf(work))
  return { fuel, refueling_id: isMeasured ? undefined : works.find(work => work.refueling_id)?.refueling_id }
}

function isSameHerd({ livestock: one }: ActivityInput, { livestock: other }: ActivityInput): boolean {
  const keys = ['feeding_category_id', 'stalling_type', 'number_unit'] as const
  return keys.every(key => one?.[key] === other?.[key])
}

const DAY = 86_400_000

/**
 * How long somebody was there, however many works tell of it. A herd counts for all the days from the first to the last,
 * so it can't have been away for one of them.
 */
function timeThere(works: readonly Activity[]): number {
  const shifts = works.flatMap(shiftsOf).sort((one, other) => one.from_date.getTime() - other.from_date.getTime())
  let [time, end] = [0, shifts[0]!.from_date.getTime()]
  for (const shift of shifts) {
    const [from, to] = [shift.from_date.getTime(), shift.to_date.getTime()]
    if (from - end >= DAY) throw new Failure('incorect_herd', 'activities.merge.herdAway')
    time += Math.max(0, to - Math.max(from, end))
    end = Math.max(end, to)
  }
  return time
}

/** Ten cows on two days are ten cows, not twenty; ten and four more at one time are fourteen. */
function herdShare(works: readonly Activity[]): (work: Activity) => number {
  const whole = timeThere(works)
  return work => (whole ? timeThere([work]) / whole : 1 / works.length)
}

function joinInputs(works: readonly Activity[], hectares: number): ActivityInput[] {
  const herds = works.filter(({ inputs }) => inputs?.some(isLivestock))
  const shareOfTime = herds.length ? herdShare(herds) : () => 1
  const joined: ActivityInput[] = []

  for (const work of works) {
    for (const { added: _, ...input } of copy(work.inputs ?? [])) {
      const alike = (other: ActivityInput) => other.input_type === input.input_type && isSameProduct(other, input)
      if (isLivestock(input)) {
        const number = input.livestock?.number
        if (number !== undefined) input.livestock!.number = number * shareOfTime(work)
        const herd = joined.find(other => alike(other) && isSameHerd(other, input))
        if (herd?.livestock) herd.livestock.number = add([herd.livestock.number, input.livestock?.number])
        else joined.push(entered(input, joined))
        continue
      }
      const product = joined.find(
        other => alike(other) && doseIn(other.dose_unit, input, computeActivityCompleteArea(work)) !== undefined,
      )
      const unit = (product ?? input).dose_unit
      const dose = doseIn(unit, input, computeActivityCompleteArea(work))! * shareIn(unit, works, hectares)(work)
      if (product) product.dose = add([product.dose, dose])
      else joined.push(entered({ ...input, dose: add([dose]) }, joined))
    }
  }
  return joined
}

/** Records that were filled in together name different inputs alike. */
const entered = (input: ActivityInput, others: readonly ActivityInput[]): ActivityInput =>
  others.some(({ id }) => id === input.id) ? { ...input, id: newId() } : input

type ActivityData = NonNullable<Activity['activity_data']>
const productOf = ({ activity_data: data }: Activity): { amount: number; unit: string | undefined } | undefined => {
  const amount = data?.yield || data?.amount
  return amount ? { amount, unit: data.yield ? data.yield_unit : data.unit } : undefined
}

/** One record holds one product, and one card of a store. */
function joinProduct(works: readonly Activity[], hectares: number): Activity['activity_data'] {
  const base = works[0]!
  const gained = works.filter(productOf)
  const [first] = gained
  if (!first) return base.activity_data
  const alike = (key: keyof ActivityData) =>
    new Set(gained.map(work => work.activity_data?.[key] ?? undefined)).size === 1
  if (
    gained.some(work => work.activity_type !== base.activity_type) ||
    !(['product_name', 'store_item_id', 'fertilizer_id'] as const).every(alike)
  )
    throw new Failure('incorect_product', 'activities.merge.products')

  const { unit } = productOf(first)!
  const share = shareIn(unit, works, hectares)
  const amounts = gained.map(work => {
    const { amount: dose, unit: dose_unit } = productOf(work)!
    const converted = doseIn(unit, { dose, dose_unit } as ActivityInput, computeActivityCompleteArea(work))
    if (converted === undefined) throw new Failure('incorect_product', 'activities.merge.products')
    return converted * share(work)
  })
  const key = first.activity_data?.yield ? 'yield' : 'amount'
  return {
    ...base.activity_data,
    ...first.activity_data,
    [key]: add(amounts),
    [key === 'yield' ? 'yield_unit' : 'unit']: unit,
  }
}

/** What each work says of its time. A track that a machine proposes names nobody: it was driven by those of the whole. */
export function joinShifts(works: readonly Activity[]): NonNullable<Activity['shifts']> {
  const base = works[0]!
  return works.flatMap(work =>
    shiftsOf(work).map(({ work_id = work._id, from_date, to_date, ...entered }) => {
      const { activity_type, driver_id, coworkers } = work.is_not_confirmed ? base : entered
      return {
        work_id,
        from_date,
        to_date,
        ...(activity_type && { activity_type }),
        ...(driver_id && { driver_id }),
        ...(coworkers?.length && { coworkers: [...coworkers] }),
      }
    }),
  )
}

/** Hired work is written down without VAT, and each piece of it has its own rate. */
function joinVat(works: readonly Activity[]): number | undefined {
  const priced = works.filter(({ price }) => price)
  const whole = add(priced.map(({ price }) => price))
  if (!whole) return works[0]!.price_vat
  return add(priced.map(({ price = 0, price_vat = 0 }) => (price * price_vat) / whole))
}

/** Work that somebody has entered goes before what a machine merely proposes. */
export const baseFirst = (works: readonly Activity[]): readonly Activity[] =>
  [...works].sort((one, other) => Number(!!one.is_not_confirmed) - Number(!!other.is_not_confirmed))

/**
 * The work of all the records as one; what can't be added up is the first one's. A track that a machine proposes only
 * adds to work that somebody has entered.
 */
export function join(selected: readonly Activity[]): Omit<Activity, '_id'> {
  const works = baseFirst(selected)
  const { _id, closed_for: _, merged_to: __, rewritten: ___, ...base } = works[0]!
  const times = (of: 'from_date' | 'to_date') => works.map(work => work[of].getTime())
  const [from_date, to_date] = [new Date(Math.min(...times('from_date'))), new Date(Math.max(...times('to_date')))]
  const land_areas = joinLand(works, typeOfWork(base.activity_type).work === 'livestock')
  const groups = joinAreas(
    works.flatMap(work => work.land_areas_groups ?? []),
    group => group.land_areas_group_id,
  )
  const hectares = computeActivityCompleteArea({ land_areas })
  const sums = ['distance', 'price', 'fuel_input', 'machine_repair_hours', 'machine_repair_price'] as const
  return {
    ...base,
    ...Object.fromEntries(sums.flatMap(key => [[key, total(works, work => work[key])]])),
    price_vat: joinVat(works),
    from_date,
    to_date,
    duration: to_date.getTime() - from_date.getTime(),
    shifts: joinShifts(works),
    ...joinFuel(works, hectares),
    inputs: joinInputs(works, hectares),
    outputs: works.flatMap(work => work.outputs ?? []),
    activity_data: joinProduct(works, hectares),
    land_areas,
    land_areas_groups: groups,
    covered_area: add(land_areas.map(area => area.covered_area)),
    merged_from: selected.map(work => work._id),
  }
}
