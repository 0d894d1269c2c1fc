import { yearOf } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Units } from '../../core/data/units.ts'
import { addUnder, copy, Failure, newId, same, t } from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import type { Activity } from './activityRecords.ts'
import { type Amount, isOfOneProduct, mustLeaveFieldsAsTheyWere, productOf, waterOf } from './amountsOfFields.ts'
import { type ActivityInput, doseIn, isLivestock, isSameProduct } from './joinedInputs.ts'
import { fieldsWorked, joinEach, joinLand, landAdded, sizesOf } from './joinedLand.ts'
import { asPeopleSaid, shareOf } from './fuelOfActivity.ts'
import { add, differenceIn, isBlank, joinFields, type Ways, type WorkedOut } from './joiningFields.ts'
import { waysOfData, waysOfGroup, waysOfInput, waysOfObject, waysOfWork } from './joiningRules.ts'
import { type Lack, lacksPurpose, lackText, whatLacks } from './lacking.ts'
import { treatedArea } from './treatedArea.ts'
import { typeOfWork } from './typesOfWork.ts'
import { unready } from './unreadyPiece.ts'
import { endDayOf, shiftsOf, timeWorked } from './workTime.ts'

// Several records become one. What they say for each hectare, kilometre or hour must go on saying the same for the whole:
// two halves of a field with 100 kg/ha each are a field with 100 kg/ha. What can't be said of the whole isn't joined.

const unlike = (what: string) => new Failure('incorect_difference', t('activities.merge.differs', { what }))

function mustBeAlike<R extends object>(ways: Ways<R>, records: readonly R[], name?: string): void {
  const difference = differenceIn(ways, records)
  if (difference?.refusal) throw new Failure(...difference.refusal)
  if (difference) throw unlike([name, t(difference.label)].filter(Boolean).join(': '))
}

const isPerArea = (unit: string | undefined) => !!unit && Units.RELATIVE_UNIT_VALUES.includes(unit)
const sizeOf =
  (works: readonly Activity[], of: (work: Activity) => number, whole = add(works.map(of))) =>
  (work: Activity) =>
    whole ? of(work) / whole : 1 / works.length
/** How much of a value in this unit each record adds to the whole, which is done on these hectares. */
function shareIn(unit: string | undefined, works: readonly Activity[], hectares: number): (work: Activity) => number {
  if (isPerArea(unit)) return sizeOf(works, treatedArea, hectares)
  return unit === Units.L_KM.value ? sizeOf(works, work => work.distance ?? 0) : () => 1
}

/** What people have said, in the unit that the record shows: that is litres where a station has told since. */
function amountSaid(work: Activity): number {
  const said = asPeopleSaid(work)
  return (said === work ? work.fuel?.consumed : Fuel.getFuelTaken(said)) ?? 0
}

/** Adds up what people have said. What stations have measured since is shared anew, and must not count as said. */
function joinFuel(
  works: readonly Activity[],
  hectares: number,
): Record<'fuel', Activity['fuel']> & Record<'refueling_id', Activity['refueling_id']> {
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

const mustBeFilledIn = (work: Activity, lack: Lack) =>
  unready(
    work,
    work.is_not_confirmed ? t('activities.merge.notConfirmed') : t('activities.merge.lacks', { what: lackText(lack) }),
  )

/** Each field of the whole would have been treated with whatever the inputs say. */
function mustBeSpreadAlike(works: readonly Activity[]): void {
  const known: { work: Activity; input: ActivityInput }[] = []
  for (const work of works)
    for (const input of work.inputs ?? []) {
      if (isLivestock(input)) continue
      const same = known.filter(other => isOfOneProduct(other.input, input))
      const others = same.filter(other => other.work !== work)
      for (const other of others) {
        const untold = [other, { work, input }].filter(each => lacksPurpose(each.input))
        if (untold.length === 1) throw mustBeFilledIn(untold[0]!.work, 'purpose')
        mustBeAlike(waysOfInput, [other.input, input], input.input_name)
      }
      if (!others.length) known.push({ work, input })
    }
}

function joinInputs(works: readonly Activity[], hectares: number): ActivityInput[] {
  mustBeSpreadAlike(works)
  const herds = works.filter(({ inputs }) => inputs?.some(isLivestock))
  const shareOfTime = herds.length ? herdShare(herds) : () => 1
  const joined: ActivityInput[] = []
  const addTo = (known: ActivityInput, input: ActivityInput) =>
    Object.assign(known, { ...known, ...joinFields(waysOfInput, [known, input]) })

  for (const work of works) {
    const area = treatedArea(work)
    for (const { added: _, ...input } of copy(work.inputs ?? [])) {
      const alike = (other: ActivityInput) => other.input_type === input.input_type && isSameProduct(other, input)
      if (isLivestock(input)) {
        const { number } = input.livestock ?? {}
        if (number !== undefined) input.livestock!.number = number * shareOfTime(work)
        const herd = joined.find(other => alike(other) && isSameHerd(other, input))
        if (herd?.livestock) herd.livestock.number = add([herd.livestock.number, input.livestock?.number])
        else joined.push(entered(input, joined))
        continue
      }
      const product = joined.find(
        other =>
          alike(other) &&
          !differenceIn(waysOfInput, [other, input]) &&
          doseIn(other.dose_unit, input, area) !== undefined,
      )
      const unit = (product ?? input).dose_unit
      // what nobody knows yet is no zero
      const dose = isBlank(input.dose) ? [] : [doseIn(unit, input, area)! * shareIn(unit, works, hectares)(work)]
      const whole = dose.length ? { dose: add([product?.dose, ...dose]) } : {}
      if (product) Object.assign(addTo(product, input), whole)
      else joined.push(entered({ ...input, ...whole }, joined))
    }
  }
  return joined
}

/** Records that were filled in together name different inputs alike. */
const entered = (input: ActivityInput, others: readonly ActivityInput[]): ActivityInput =>
  others.some(({ id }) => id === input.id) ? { ...input, id: newId() } : input

type ActivityData = NonNullable<Activity['activity_data']>

/** What the works tell of the whole, in the unit of the first; nothing where one of them can't be told in it. */
function joinAmounts(
  works: readonly Activity[],
  amountOf: (work: Activity) => Amount | undefined,
  hectares: number,
): Amount | undefined {
  const told = works.flatMap(work => {
    const amount = amountOf(work)
    return amount ? [{ work, ...amount }] : []
  })
  const unit = told[0]?.unit
  const share = shareIn(unit, works, hectares)
  const amounts = told.map(({ work, amount: dose, unit: dose_unit }) => {
    const converted = doseIn(unit, { dose, dose_unit }, treatedArea(work))
    return converted === undefined ? undefined : converted * share(work)
  })
  return amounts.includes(undefined) ? undefined : { amount: add(amounts), unit }
}

/** A record has one product. */
function joinProduct(works: readonly Activity[], hectares: number): Activity['activity_data'] {
  const base = works[0]!
  const dataOf = (some: readonly Activity[]) => some.flatMap(({ activity_data }) => activity_data ?? [])
  const gained = works.filter(productOf)
  if (gained.some(work => work.activity_type !== base.activity_type))
    throw new Failure('incorect_product', 'activities.merge.products')
  const ofKind = works.filter(work => work.activity_type === base.activity_type)
  const filledIn = ofKind.filter(hasAmounts)
  // who spread manure and tells nothing more has not worked it in yet
  const told = filledIn.map(({ activity_data }) => activity_data ?? {})
  mustBeAlike(waysOfData, told.length ? told : dataOf(ofKind))

  const [first] = gained
  const all = dataOf(ofKind)
  const joined: ActivityData | undefined = all.length ? joinFields(waysOfData, all) : undefined
  if (!first) {
    const { amount, unit, yield: gain, yield_unit } = base.activity_data ?? {}
    return joined && { ...joined, amount, unit, yield: gain, yield_unit }
  }
  const whole = joinAmounts(works, productOf, hectares)
  if (!whole) throw new Failure('incorect_product', 'activities.merge.products')
  return {
    ...joined,
    ...(first.activity_data?.yield
      ? { yield: whole.amount, yield_unit: whole.unit }
      : { amount: whole.amount, unit: whole.unit }),
  }
}

function joinWater(works: readonly Activity[], hectares: number): Activity['water'] {
  if (!works.some(waterOf)) return works.find(({ water }) => water)?.water
  const whole = joinAmounts(works, waterOf, hectares)
  if (!whole) throw unlike(t('activities.form.water'))
  return whole as Activity['water']
}

/** Of twine or salt no record book asks on which land it was used. */
const isSpread = (input: ActivityInput) => !isLivestock(input) && input.input_type !== 'other'
const hasAmounts = (work: Activity) => !!work.inputs?.some(isSpread) || !!productOf(work) || !!waterOf(work)

/** What was spread or harvested counts on all the land of a record, so none of it may have had other work. */
function mustBeOneWork(works: readonly Activity[]): void {
  const onLand = works.filter(
    work => !work.is_not_confirmed && !ActivityType.SCOUTS.includes(work.activity_type ?? '') && treatedArea(work),
  )
  if (!onLand.some(hasAmounts)) return
  if (new Set(onLand.map(work => work.activity_type)).size > 1) throw unlike(t('activities.form.type'))
  // beside fields an object only says where a product came from
  if (new Set(onLand.map(work => !!computeActivityCompleteArea(work))).size > 1)
    throw unlike(t('packages.ui-activities.components.ActivityLandAreas.titles.objects'))
}

/**
 * A record has one time for all its land: from it the books and the ministry read when a field was sprayed, and under which
 * crop. So work of several days is one only where it went on on the same fields.
 */
function mustShareDays(works: readonly Activity[]): void {
  const fieldsOf = fieldsWorked(works)
  const spanOf = (some: readonly Activity[]) => {
    const shifts = some.flatMap(shiftsOf)
    return [shifts.map(({ from_date }) => dayOf(from_date)).sort()[0], shifts.map(endDayOf).sort().at(-1)]
  }
  const whole = spanOf(works)
  const onField = new Map<string, Activity[]>()
  for (const work of works) for (const id of fieldsOf(work)) addUnder(onField, id, work)
  if ([...onField.values()].some(some => !same(spanOf(some), whole)))
    throw new Failure('incorect_days', 'activities.merge.otherDays')
}

const isInStores = ({ fuel, activity_data, inputs = [] }: Activity) =>
  [fuel, activity_data, ...inputs].some(part => part?.item_move_id)

/**
 * A work counts where it began. The books are closed by the year, stocks by the month, and the tax on diesel is claimed
 * back by the month: what has been told of them already must stay.
 */
function mustBeOfOnePeriod(works: readonly Activity[]): void {
  const begins = works.map(work => work.from_date)
  if (new Set(begins.map(yearOf)).size > 1) throw new Failure('incorect_year', 'activities.merge.otherYears')
  const monthOf = (date: Date) => dayOf(date).slice(0, 7)
  const [first = ''] = begins.map(monthOf).sort()
  const isTold = (work: Activity) => !!Fuel.getFuelTaken(work) || isInStores(work)
  if (works.some(work => isTold(work) && monthOf(work.from_date) !== first))
    throw new Failure('incorect_month', 'activities.merge.otherMonths')
}

/** The farm's own attributes stand in one field; each is told by itself. */
function joinAttributes(works: readonly Activity[]): Activity['custom_attributes'] {
  type Attributes = Record<string, unknown>
  const given = works.flatMap(work => (work.custom_attributes ? [work.custom_attributes] : []))
  const told = { label: 'widgets.filters.customAttributes', ifTold: true } as const
  const ways: Ways<Attributes> = Object.fromEntries(given.flatMap(each => Object.keys(each)).map(key => [key, told]))
  mustBeAlike(ways, given)
  return given.length ? joinFields(ways, given) : undefined
}

/** What each work says of its time. A track that a machine proposes names nobody: it was driven by those of the whole. */
export function joinShifts(works: readonly Activity[]): NonNullable<Activity['shifts']> {
  const base = works[0]!
  return works.flatMap(work =>
    shiftsOf(work).map(({ work_id = work._id, from_date, to_date, ...entered }) => {
      const { activity_type, driver_id, coworkers } = work.is_not_confirmed ? base : entered
      const land_areas = (entered.land_areas ?? []).flatMap(({ land_area_id, covered_area }) =>
        land_area_id ? { land_area_id, covered_area: Number(covered_area) || 0 } : [],
      )
      return {
        work_id,
        from_date,
        to_date,
        ...(activity_type && { activity_type }),
        ...(driver_id && { driver_id }),
        ...(coworkers?.length && { coworkers: [...coworkers] }),
        ...(land_areas.length && { land_areas }),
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
 * Whoever fills in a part later would no longer find what it lacks, and what the others tell of a hectare would come to less.
 * The weight of a whole harvest is that of the whole, whichever part tells it.
 */
function mustHideNoLack(works: readonly Activity[], joined: Activity): void {
  const { activity_type, activity_data } = joined
  const lacksOf = (work: Activity) => whatLacks({ ...work, activity_type, is_not_confirmed: false })
  const open: Lack[] = [...lacksOf(joined), ...(isPerArea(activity_data?.yield_unit) ? [] : (['yield'] as const))]
  const added = landAdded(works)
  for (const work of works) {
    const hidden = added(work).length ? lacksOf(work).find(lack => !open.includes(lack)) : undefined
    if (hidden) throw mustBeFilledIn(work, hidden)
  }
}

/** The work of all the records as one. A track that a machine proposes only adds to work that somebody has entered. */
export function join(selected: readonly Activity[]): Omit<Activity, '_id' | 'created'> {
  const works = baseFirst(selected)
  mustBeOfOnePeriod(works)
  mustShareDays(works)
  mustBeOneWork(works)
  mustBeAlike(waysOfWork, works)
  const times = (of: 'from_date' | 'to_date') => works.map(work => work[of].getTime())
  const [from_date, to_date] = [new Date(Math.min(...times('from_date'))), new Date(Math.max(...times('to_date')))]
  const land_areas = joinLand(works, typeOfWork(works[0]!.activity_type).work === 'livestock')
  const custom_objects = joinEach(
    waysOfObject,
    works.flatMap(work => work.custom_objects ?? []),
    object => object.custom_object_id || object.name,
  )
  const hectares = treatedArea({ land_areas, custom_objects })
  const workedOut = {
    price_vat: joinVat(works),
    from_date,
    to_date,
    duration: to_date.getTime() - from_date.getTime(),
    time_worked: add(works.map(timeWorked)),
    shifts: joinShifts(works),
    ...joinFuel(works, hectares),
    water: joinWater(works, hectares),
    inputs: joinInputs(works, hectares),
    outputs: works.flatMap(work =>
      (work.outputs ?? []).map(output => ({
        ...output,
        ...(output.amount && { amount: add([output.amount * shareIn(output.unit, works, hectares)(work)]) }),
      })),
    ),
    activity_data: joinProduct(works, hectares),
    custom_attributes: joinAttributes(works),
    custom_objects,
    land_areas,
    land_areas_groups: joinEach(
      waysOfGroup,
      works.flatMap(work => work.land_areas_groups ?? []),
      group => group.land_areas_group_id,
    ),
    covered_area: add(land_areas.map(area => area.covered_area)),
    covered_area_ratio: ratioOf(land_areas, works),
    merged_from: selected.map(work => work._id),
  } satisfies Record<WorkedOut<typeof waysOfWork>, unknown>
  const joined = { ...joinFields(waysOfWork, works), ...workedOut } as Activity
  mustHideNoLack(works, joined)
  mustLeaveFieldsAsTheyWere(works, joined)
  return joined
}

/** How much of the fields' whole area the work covered. */
function ratioOf(land_areas: NonNullable<Activity['land_areas']>, works: readonly Activity[]): number | undefined {
  const whole = add([...sizesOf(works).values()])
  return whole ? computeActivityCompleteArea({ land_areas }) / whole : undefined
}
