import { instantAt } from '../../core/data/clock.ts'
import { Nitro2016, type YieldLevel } from '../../core/data/nitrateLimits.ts'
import { NumberHelpers, round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import type { Activity } from '../../activities/data/activities.ts'
import { isOnMeadow } from '../../crops/data/meadows.ts'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import { t } from '../../platform/data.ts'
import type { AreasOnDay } from './areas.ts'
import {
  type ActivityInput,
  type FeedingCategory,
  feedingCodeOf,
  type FertilizerInputRow,
  fertilizerRow,
  type GrazingManure,
  grazingRow,
} from './fertilizerInputs.ts'
import {
  activityRow,
  type CropActivityRow,
  type CropRow,
  cropRow,
  type FieldAndCrop,
  type ActivityShare,
} from './commonRows.ts'
import { type Amounts, amountsOf, type Nutrient, NutrientsFacts } from './nutrients.ts'
import { type SownPart, sownPart } from './sownPart.ts'

const { NUTRIENTS } = NutrientsFacts

export interface FertilizerActivityRow extends CropActivityRow {
  tillingFromDate?: Date | undefined
  tillingToDate?: Date | undefined
  activity_type?: string | undefined
  straw_decomposition?: boolean | undefined
  pasture?: true
  inputs: FertilizerInputRow[]
}

export interface NitrogenLimit {
  yieldLevel?: YieldLevel | undefined
  /** Kilograms a hectare. */
  nitrogenInputLimit?: number
  /** The rules that gave the limit. */
  nitrogenInputLimitVersion?: 2012 | 2016
  nitrogenInputError?: string
  /** At the lowest and the highest yield level, where that of the land isn't known. */
  nitrogenInputLimits?: [lowest: number, highest: number]
  nitrogenInputOver?: true
}

/** The fertilising of one harvest of a crop on one field. */
export interface FertilizerReportRow extends CropRow, NitrogenLimit {
  /** Kilograms a hectare, over all that the crop stands on. */
  nutrients: Record<Nutrient, number>
  /** What each input brought to a hectare that it reached, and the share of the crop's land that this was. */
  nutrientsValues: Record<Nutrient, number[]>
  nutrientsCoveredAreaRates: Record<Nutrient, number[]>
  /** Kilograms of nitrogen that count towards the limit, on a hectare that every work reached. */
  limitN: number
  /** The same on average over all that the crop stands on, as it is held against the limit. */
  averageN?: number
  /** How much of the land that the crop was entered for it was sown on, if that is not all. */
  partSown?: number
  /** What counts here of a work that is still being written. */
  ofWork?: Pick<ActivityShare, 'part' | 'whole'>
  /** An intercrop, which the limits don't hold for. */
  catchCrop: boolean
  /** Something was spread whose nitrogen nobody can tell: the crop got more than the sums say. */
  isIncomplete?: true
  /** When works spread such a thing that aren't listed: manure of last autumn is in no line of this year. */
  uncounted?: Date[]
  activities: FertilizerActivityRow[]
}

/** Entries of the registers that works name. */
export interface Registers {
  fertilizer(id: string): Fertilizer | undefined
  feedingCategory(code: string): FeedingCategory | undefined
  grazingManure(code: string): GrazingManure | undefined
  /** Limit of nitrogen by the rules of 2012. */
  limit2012(cropId: string): number | undefined
}

const isGrazing = ({ activity_type, inputs }: Activity) =>
  activity_type === ActivityType.PASTURING || !!inputs?.some(input => input.input_type === 'pasture')
const isFertilising = ({ activity_type, inputs }: Activity) =>
  activity_type === ActivityType.FERTILIZING || !!inputs?.some(input => input.input_type === 'fertilizer')

/** The rules of 2016 hold for crops that end on this day or later. */
export const NITRO2016_VALID_FROM_DATE = instantAt(2016, 8, 1)

const PERMANENT_GRASSLAND = 'T'
type OnLand = Parameters<typeof Nitro2016.getYieldLevel>[0]

function limitOf({ field, crop }: FieldAndCrop, towardsLimit: number, registers: Registers): NitrogenLimit {
  const end = crop?.valid_to
  const landUse = isOnMeadow({ cropId: crop?.crop_id ?? '' }, field) ? PERMANENT_GRASSLAND : undefined
  if (end && end < NITRO2016_VALID_FROM_DATE) {
    const limit = registers.limit2012(crop.crop_id)
    return {
      ...(limit && { nitrogenInputLimit: limit, nitrogenInputLimitVersion: 2012 as const }),
      ...(limit && towardsLimit > limit && { nitrogenInputOver: true as const }),
    }
  }
  // an intercrop has no limit
  if (crop?.fertilizer) return {}
  // bare land has no limit, and an empty code would be taken for a crop
  if (!crop?.crop_id && landUse !== PERMANENT_GRASSLAND) return {}
  const yieldLevel = Nitro2016.getYieldLevel(field as OnLand, end ?? new Date())
  const limit = Nitro2016.findNitroLimit(crop?.crop_id ?? '', crop?.nitro, yieldLevel, landUse)
  if (limit !== undefined) return { yieldLevel, nitrogenInputLimit: limit, nitrogenInputLimitVersion: 2016 }
  if (yieldLevel) return { yieldLevel }
  const limits = ([1, 2, 3] as const).flatMap(
    level => Nitro2016.findNitroLimit(crop?.crop_id ?? '', crop?.nitro, level, landUse) ?? [],
  )
  // the law limits some crops at no level, and knowing it would change nothing
  if (!limits.length) return {}
  return {
    nitrogenInputError: t('packages.reports.FieldsFertilizersReport.nitrogenInputError'),
    nitrogenInputLimits: [Math.min(...limits), Math.max(...limits)],
  }
}

/** Whether an input may have brought nitrogen: not lime, nor what was never spread. */
const mayHoldNitrogen = ({ inputType, rates, dose }: FertilizerInputRow) =>
  inputType === 'pasture' || (rates.N !== 0 && dose !== 0)

/**
 * The balance of a crop from all the works that count for it. `shown` says which of them are listed: whatever period
 * and filters a reader has chosen, the sums and the limit stay those of the whole harvest. Of the others `named` says which
 * he may know of: he is told when these were, if their nitrogen is missing in the sums.
 */
export function createReportRow(
  place: FieldAndCrop,
  works: readonly ActivityShare[],
  areas: AreasOnDay,
  registers: Registers,
  shown: (activity: Activity) => boolean = () => true,
  named: (activity: Activity) => boolean = () => false,
): FertilizerReportRow {
  const { field, crop } = place
  const catchCrop = !!crop?.fertilizer
  const sown = sownPart(place, works, areas)

  const spreadBy = (work: ActivityShare, type: 'fertilizer' | 'pasture') =>
    spreadOn(activityRow(field, work, areas), work, type, sown, registers)
  const fertilised = works
    .filter(({ activity }) => isFertilising(activity))
    .map((work): Spread => {
      const { activity_type, straw_decomposition, activity_data } = work.activity
      const tillingFromDate = activity_data?.tilling_from_date ?? undefined
      const tillingToDate = activity_data?.tilling_to_date ?? undefined
      const { row, ...spread } = spreadBy(work, 'fertilizer')
      return {
        ...spread,
        row: { ...row, tillingFromDate, tillingToDate, activity_type, straw_decomposition },
        counts: !catchCrop && !straw_decomposition,
      }
    })
  const grazed = works
    .filter(({ activity }) => isGrazing(activity))
    .map((work): Spread => {
      const { row, ...spread } = spreadBy(work, 'pasture')
      return { ...spread, row: { ...row, pasture: true }, counts: !catchCrop }
    })
  const all = [...fertilised, ...grazed]

  const incomplete = new Set(all.flatMap(({ row, counts, isUnknown }) => (counts && isUnknown ? row.activity_id : [])))
  const shownIds = new Set(works.filter(work => shown(work.activity)).map(work => work.activity._id))
  const isNamed = ({ activity }: ActivityShare) =>
    incomplete.has(activity._id) && !shownIds.has(activity._id) && named(activity)
  const unlisted = works.filter(isNamed).map(({ activity }) => activity.from_date)
  const balance = balanceOf(all)
  return {
    ...cropRow(field, crop),
    ...balance,
    ...(sown.share < 1 && { partSown: sown.share }),
    catchCrop,
    ...(incomplete.size && { isIncomplete: true as const }),
    ...(unlisted.length && { uncounted: unlisted }),
    activities: all.flatMap(({ row }) => (shownIds.has(row.activity_id) ? row : [])),
    ...limitOf(place, balance.limitN, registers),
  }
}

/** What a work brought to a crop. */
interface Spread {
  row: FertilizerActivityRow
  /** Of the crop's land the part that was reached: 1 is all of it. */
  share: number
  /** Neither what feeds an intercrop nor what helps straw to rot counts towards the limit. */
  counts: boolean
  /** Nobody can tell all of its nitrogen. */
  isUnknown: boolean
}

/** What a work brought to a crop as fertilisers, or by its herds. */
function spreadOn(
  row: CropActivityRow,
  { activity, land }: ActivityShare,
  type: 'fertilizer' | 'pasture',
  sown: SownPart,
  registers: Registers,
): Omit<Spread, 'counts'> {
  const hectares = computeActivityCompleteArea(activity)
  const inputs = (activity.inputs ?? [])
    .filter(input => input.input_type === type)
    .map(input =>
      type === 'pasture'
        ? herdRow(input, activity, hectares, registers)
        : onField(fertilizerRow(input, hectares, registers.fertilizer(input.input_id ?? '')), row, hectares),
    )
  const cropHa = sown.hectaresFor(row, land)
  const share = cropHa ? Math.min(1, row.coveredAreaHa / cropHa) : 0
  return {
    row: {
      ...row,
      inputs: share ? inputs : inputs.map(input => ({ missing: 'area', ...input, nutrients: {} })),
    },
    share,
    // somebody may have still to fill in what he spread, or which herd has grazed
    isUnknown: !inputs.length || inputs.some(each => (!share || !!each.missing) && mayHoldNitrogen(each)),
  }
}

function balanceOf(spread: readonly Spread[]) {
  const brought = spread.flatMap(({ row, ...how }) => row.inputs.map(({ nutrients }) => ({ nutrients, ...how })))
  const listsOf = (of: (amount: number, share: number) => number) =>
    ofEach(nutrient =>
      brought.flatMap(({ nutrients: { [nutrient]: amount }, share }) =>
        amount === undefined ? [] : of(amount, share),
      ),
    )
  const nutrientsValues = listsOf(amount => amount)
  const nutrientsCoveredAreaRates = listsOf((_, share) => share)
  const towardsLimit = brought.filter(({ counts }) => counts)
  return {
    nutrients: ofEach(nutrient =>
      NumberHelpers.weightedSum(nutrientsValues[nutrient], nutrientsCoveredAreaRates[nutrient]),
    ),
    nutrientsValues,
    nutrientsCoveredAreaRates,
    limitN: towardsLimit.reduce((sum, { nutrients: { N = 0 } }) => sum + N, 0),
    averageN: towardsLimit.reduce((sum, { nutrients: { N = 0 }, share }) => sum + N * share, 0),
  }
}

const ofEach = <T>(give: (nutrient: Nutrient) => T) =>
  Object.fromEntries(NUTRIENTS.map(nutrient => [nutrient, give(nutrient)])) as Record<Nutrient, T>

/** Of what was spread on all fields of a work, one has its share. */
function onField(input: FertilizerInputRow, { coveredAreaHa }: CropActivityRow, hectares: number): FertilizerInputRow {
  const { absoluteValueInput: whole } = input
  if (!whole || !hectares) return input
  return { ...input, absoluteValueInput: { ...whole, dose: (whole.dose * coveredAreaHa) / hectares } }
}

function herdRow(input: ActivityInput, activity: Activity, hectares: number, registers: Registers): FertilizerInputRow {
  const code = feedingCodeOf(input) ?? ''
  return grazingRow(input, activity, hectares, registers.feedingCategory(code), registers.grazingManure(code))
}

/** Of two balances of one crop: what both brought, and all the rest of the first. */
export function mergeReports<Row extends { nutrients: Amounts; limitN?: number; averageN?: number }>(
  first: Row | null | undefined,
  second: Row | null | undefined,
): Row | null {
  if (!first || !second) return first ?? second ?? null
  const added = amountsOf(nutrient => (first.nutrients[nutrient] ?? 0) + (second.nutrients[nutrient] ?? 0))
  const sum = (of: 'limitN' | 'averageN') => (first[of] ?? 0) + (second[of] ?? 0)
  return { ...first, nutrients: added, limitN: sum('limitN'), averageN: sum('averageN') }
}

/**
 * Kilograms of nitrogen on a hectare, as they are shown and held against the limit wherever a crop has one: without what
 * helps straw to rot or feeds an intercrop, and on average over the field, which is often fertilised part by part.
 */
export const countedNitrogen = ({ limitN, averageN = limitN }: Pick<FertilizerReportRow, 'limitN' | 'averageN'>) =>
  averageN

/** Whether the sums hold more than the listed works: a harvest is fertilised since the autumn before. */
export const countsMore = ({ nutrientsValues, activities }: FertilizerReportRow): boolean =>
  nutrientsValues.N.length >
  activities.flatMap(({ inputs }) => inputs.filter(input => input.nutrients.N !== undefined)).length

/** Whether the nitrogen held against the limit is more than the listed works have brought. */
export function countsMoreNitrogen({ limitN, activities }: FertilizerReportRow): boolean {
  const counted = activities.filter(({ straw_decomposition }) => !straw_decomposition)
  const listed = counted.flatMap(({ inputs }) => inputs.map(({ nutrients }) => nutrients.N ?? 0))
  return round(limitN - listed.reduce((sum, N) => sum + N, 0), 3) > 0
}

export type Judged = Pick<
  FertilizerReportRow,
  'limitN' | 'averageN' | 'nitrogenInputLimit' | 'nitrogenInputLimits' | 'isIncomplete'
>

/**
 * Whether the crop surely got too much: where nobody knows the yield level of its land, that is more than the limit at each
 * level. A sum of doses has traces of its fractions, such as 170.00000000000003, which are over no limit.
 */
export function isOverLimit(row: Judged): boolean {
  const limit = row.nitrogenInputLimit ?? row.nitrogenInputLimits?.[1]
  return !!limit && round(countedNitrogen(row), 3) > limit
}

/** Whether the crop surely got no more than it may: it keeps to the limit at each level, and all that was spread is in its sum. */
export function isInLimit(row: Judged): boolean {
  const limit = row.nitrogenInputLimit ?? row.nitrogenInputLimits?.[0]
  return !!limit && !row.isIncomplete && round(countedNitrogen(row), 3) <= limit
}
