import { addDays, daysBetween, startOfDay } from '../../core/data/dates.ts'
import { AnimalHelpers } from '../../core/data/feeding.ts'
import { round } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import type { Activity } from '../../activities/data/activities.ts'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import { textTable } from '../../platform/data.ts'
import { type Amounts, amountsOf, decimal, type Nutrient } from './nutrients.ts'

export type ActivityInput = NonNullable<Activity['inputs']>[number]

const reasons = ['area', 'weight', 'fertilizer', 'feedingCategory', 'time', 'dose'] as const
type Missing = (typeof reasons)[number]
export const whyMissing = textTable('reports.missing.', reasons)

/** A fertiliser or grazing herd, with what it brought to each hectare that it reached. */
export interface FertilizerInputRow {
  fertilizerSource?: string | undefined
  /** Per hectare. */
  dose?: number
  dose_unit?: string
  /** The same on all the hectares that are told of together: those of the work, or of its row in a record book. */
  absoluteValueInput?: { dose: number; dose_unit: string }
  nitrogenDose?: number
  nitrogenDoseUnit?: string
  /** The dose by weight and by volume. */
  doseKg?: number
  doseL?: number
  /** Granulate and manure are weighed: their litres say nothing to a reader. */
  isWeighed?: true
  /** Per cent by weight. */
  rates: Amounts
  /** Kilograms in 100 litres, of what is dosed in litres. */
  volumeRates: Amounts
  /** Kilograms a hectare; of nitrogen those that count. */
  nutrients: Amounts
  nitrogenInputUnit?: string
  /** Per cent of the nitrogen that works in the first year, and counts alone; nothing where all of it does. */
  nitrogenEffect?: number
  /** Why the input adds nothing to the sums though something was spread; `whyMissing` says it to the reader. */
  missing?: Missing
  /** The decree's own figures are not at hand, and these stand in for them. */
  estimated?: true

  inputType?: 'pasture'
  animalsCount?: number | undefined
  animalsCountUnit?: string | undefined
  p2o5Dose?: number
  p2o5DoseUnit?: string
  k2oDose?: number
  k2oDoseUnit?: string
  nitrogenInput?: number
  p2o5Input?: number
  p2o5InputUnit?: string
  k2oInput?: number
  k2oInputUnit?: string
  nitrogenWeightRatio?: number
  p2o5WeightRatio?: number
  k2oWeightRatio?: number
}

const nothing = (): Pick<FertilizerInputRow, 'rates' | 'volumeRates' | 'nutrients'> => ({
  rates: {},
  volumeRates: {},
  nutrients: {},
})

const content = (fertilizer: Fertilizer, nutrient: Nutrient): number | undefined => {
  const entry = fertilizer as Record<string, unknown>
  const plain = decimal(entry[nutrient])
  return plain || (decimal(entry[`CH_${nutrient.toUpperCase()}`]) ?? plain)
}

/** Worked out once for each entry: a year holds thousands of works with the same few fertilisers. */
const knownRates = new WeakMap<Fertilizer, Amounts>()
function ratesOf(fertilizer: Fertilizer): Amounts {
  const known = knownRates.get(fertilizer) ?? amountsOf(nutrient => content(fertilizer, nutrient))
  knownRates.set(fertilizer, known)
  return { ...known }
}

/** Of farm manures only a part of the nitrogen works in the first year; in the register 0 says nothing, and percents are whole. */
function nitrogenEffect({ NS, user_id }: Fertilizer): number {
  const percent = decimal(NS?.KOEF)
  if (user_id) return (percent ?? 100) / 100
  return percent ? Math.trunc(percent) / 100 : 1
}

/** What a fertiliser of a work brought, on `hectares` that it was spread on in all. */
export function fertilizerRow(
  { dose: given, dose_unit: unit = '', input_name }: ActivityInput,
  hectares: number,
  fertilizer: Fertilizer | undefined,
): FertilizerInputRow {
  const fertilizerSource = fertilizer?.NAZ ?? input_name
  // what nobody has filled in yet is no zero
  if (typeof given !== 'number')
    return { fertilizerSource, ...nothing(), ...(fertilizer && { rates: ratesOf(fertilizer) }), missing: 'dose' }
  const { dose, dose_unit } = Units.transformToRelative(given, unit, hectares)
  const row: FertilizerInputRow = {
    dose,
    dose_unit,
    fertilizerSource,
    absoluteValueInput: Units.transformToAbsolute(given, unit, hectares),
    ...nothing(),
  }
  const byWeight = Units.WEIGHT_VALUES.includes(dose_unit)
  const isMeasured = byWeight || Units.LIQUID_VALUES.includes(dose_unit)
  const base = isMeasured && hectares ? Units.weightToBaseValue(dose, dose_unit) : undefined
  // without its entry nobody knows what a litre weighs
  if (!fertilizer) return { ...row, ...(base && { [byWeight ? 'doseKg' : 'doseL']: base }), missing: 'fertilizer' }
  Object.assign(row, { nitrogenDose: dose, nitrogenDoseUnit: dose_unit, nitrogenInputUnit: Units.KG_HA.value })
  if (!hectares) return { ...row, missing: 'area' }
  const rates = ratesOf(fertilizer)
  // nobody knows what a piece or a sack weighs
  if (base === undefined) return { ...row, rates, missing: 'weight' }

  const density = decimal(fertilizer.KOEFPREP) || 1
  const [doseKg, doseL] = byWeight ? [base, base / density] : [base * density, base]
  const effect = nitrogenEffect(fertilizer)
  const kilograms = (nutrient: Nutrient) => {
    const rate = rates[nutrient]
    return rate === undefined ? undefined : (rate / 100) * doseKg * (nutrient === 'N' ? effect : 1)
  }
  return {
    ...row,
    doseKg,
    doseL,
    ...(byWeight && fertilizer.TYP_MJ === 'H' && { isWeighed: true as const }),
    rates,
    nutrients: amountsOf(kilograms),
    ...(effect < 1 && { nitrogenEffect: round(effect * 100, 1) }),
    ...(!byWeight && { volumeRates: amountsOf(nutrient => (rates[nutrient] ?? NaN) * density) }),
  }
}

/** What the decree says that grazing animals leave behind. */
export interface GrazingManure {
  feeding_category_ids: readonly string[]
  /** Tonnes a livestock unit gives in a year, and kilograms in a tonne. */
  manures_t_y: number
  n_kg_t: number
  p2o5_kg_t: number
  k2o_kg_t: number
}
export interface FeedingCategory {
  Kod: string
  Popis?: string | undefined
  PrumernaHmotnost?: number | undefined
}

const MINUTE = 60_000

export type Times = Pick<Activity, 'from_date' | 'to_date'>

export const feedingCodeOf = ({ livestock }: ActivityInput): string | undefined =>
  AnimalHelpers.getFeedingCategoryIdFromSelectValue(livestock?.feeding_category_id ?? '')

/** A day's last minute is how forms write its end, so both are the midnight after it. */
function endOf(date: Date): Date {
  const midnight = startOfDay(addDays(date, 1))
  return midnight.getTime() - date.getTime() <= MINUTE ? midnight : date
}

export function wholeDays({ from_date, to_date }: Times): number {
  const end = endOf(to_date)
  const days = daysBetween(from_date, end)
  return Math.max(0, addDays(from_date, days) > end ? days - 1 : days)
}

/** What a herd left on the `hectares` that it grazed. */
export function grazingRow(
  input: ActivityInput,
  times: Times,
  hectares: number,
  category: FeedingCategory | undefined,
  manure: GrazingManure | undefined,
): FertilizerInputRow {
  const { number: count = 0, number_unit, feeding_category_name } = input.livestock ?? {}
  const row: FertilizerInputRow = {
    inputType: 'pasture',
    fertilizerSource: category?.Popis ?? feeding_category_name,
    animalsCount: count,
    animalsCountUnit: number_unit,
    estimated: true,
    ...nothing(),
  }
  if (!manure) return { ...row, missing: 'feedingCategory' }
  if (!hectares) return { ...row, missing: 'area' }
  const inHeads = number_unit === Units.ITEMS.value
  if (inHeads && !category?.PrumernaHmotnost) return { ...row, missing: 'weight' }

  const units = inHeads ? (count * category!.PrumernaHmotnost!) / Units.AU_VALUE_KG : count
  const days = wholeDays(times)
  const dose = ((days / 365) * units * manure.manures_t_y) / hectares
  const [n, p2o5, k2o] = [manure.n_kg_t, manure.p2o5_kg_t, manure.k2o_kg_t]
  const [tonnes, kilograms] = [Units.T_HA.value, Units.KG_HA.value]
  // kilograms in a tonne are tenths of a per cent
  const ratio = (perTonne: number) => (dose ? perTonne / 10 : 0)
  return {
    ...row,
    ...(!days && { missing: 'time' as const }),
    doseKg: dose * 1000,
    nitrogenDose: dose,
    nitrogenDoseUnit: tonnes,
    nitrogenInput: dose * n,
    nitrogenInputUnit: kilograms,
    p2o5Dose: dose,
    p2o5DoseUnit: tonnes,
    p2o5Input: dose * p2o5,
    p2o5InputUnit: kilograms,
    k2oDose: dose,
    k2oDoseUnit: tonnes,
    k2oInput: dose * k2o,
    k2oInputUnit: kilograms,
    nitrogenWeightRatio: ratio(n),
    p2o5WeightRatio: ratio(p2o5),
    k2oWeightRatio: ratio(k2o),
    nutrients: { N: dose * n, P: dose * p2o5, K: dose * k2o },
    rates: { N: ratio(n), P: ratio(p2o5), K: ratio(k2o) },
  }
}
