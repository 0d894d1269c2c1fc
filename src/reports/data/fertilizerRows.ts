import { instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, endOfDay } from '../../core/data/dates.ts'
import { Nitro2016, type YieldLevel } from '../../core/data/nitrateLimits.ts'
import { NumberHelpers, round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import type { Activity } from '../../activities/data/activities.ts'
import { workedInGoes } from '../../activities/data/goes.ts'
import { isSownAnew } from '../../crops/data/annualCrops.ts'
import { haveLandOf } from '../../crops/data/cropEnds.ts'
import { isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { isOnMeadow } from '../../crops/data/meadows.ts'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { MEASURED } from '../../fields/data/sizeChange.ts'
import { t } from '../../platform/data.ts'
import { type AreasOnDay, type FieldInBook, getCoveredArea } from './areas.ts'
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
import { isSownWith, seedsOf } from './sowings.ts'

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
  /** When that was, of works that aren't listed: manure of last autumn is in no line of this year. */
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

/** What rules of 2016 hold for: crops that end then or later. */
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

/** Not lime, nor what was never spread. */
const mayHoldNitrogen = ({ inputType, rates, dose }: FertilizerInputRow) =>
  inputType === 'pasture' || (rates.N !== 0 && dose !== 0)

const [MARCH, JUNE, AUGUST, DECEMBER] = [3, 6, 8, 12]
/** Days after the beginning of a crop's entry in which it is sown. */
const SOWN_WITHIN = 30
/** What is sown later mends a crop that stands there. Many are entered from the beginning of a season, and sown in its midst. */
function sownUntil({ valid_from }: FieldCrop): Date {
  const year = yearOf(valid_from)
  const season =
    valid_from < instantAt(year, MARCH) ? JUNE : valid_from >= instantAt(year, AUGUST) ? DECEMBER : undefined
  const end = addDays(valid_from, SOWN_WITHIN)
  return season && instantAt(year, season) > end ? instantAt(year, season) : end
}

/** When the crop was sown first, if it is told by sowings how much of its field it is on. */
function sowingDayOf({ crop, isSowing }: FieldAndCrop, sowings: readonly ActivityShare[]): Date | undefined {
  const cropId = crop?.crop_id ?? ''
  if (!crop || isSowing || !isSownAnew({ cropId, isMown: isCloverOrGrass(cropId) })) return undefined
  const isFounding = ({ activity }: ActivityShare) =>
    activity.from_date < sownUntil(crop) && seedsOf(activity).some(seed => isSownWith(crop, seed))
  const founded = sowings.filter(isFounding).map(({ activity }) => activity.from_date.getTime())
  return founded.length ? new Date(Math.min(...founded)) : undefined
}

/**
 * How much of the land that a crop was entered for it was sown on: it is entered for all of a field also where the rest stays
 * bare. Headlands that were left out count as sown. What else was sown there counts too, as nobody knows which of them was
 * fertilised.
 */
function partSownOf(field: FieldInBook, day: Date, sowings: readonly ActivityShare[], areas: AreasOnDay): number {
  // mustard of the autumn before has made way
  const since = addDays(day, -SOWN_WITHIN)
  const share = sowings.reduce((sum, work) => {
    if (work.activity.from_date < since) return sum
    const { coveredAreaHa, fieldAreaHa } = activityRow(field, work, areas)
    return sum + (fieldAreaHa ? coveredAreaHa / fieldAreaHa : 1)
  }, 0)
  return !share || haveLandOf({}, [{ share }]) ? 1 : share
}

/**
 * Whether the crop may be on all of some land, though it was sown on a part: the field was divided since, most likely where the
 * crop ends.
 */
function mayBeAllSown({ _id, size = 0 }: FieldInBook, sowings: readonly ActivityShare[]): boolean {
  const hectares = sowings.reduce((sum, { activity, land }) => sum + getCoveredArea(activity, land._id), 0)
  return sowings.every(({ land }) => land._id !== _id) && hectares >= MEASURED * size
}

/** Hectares that were worked in all the goes of each work, by the ids of these. */
function hectaresInGoes(works: readonly ActivityShare[]): ReadonlyMap<string, number> {
  const hectares = new Map<Activity, number>()
  for (const { activity, land, part } of works)
    hectares.set(activity, (hectares.get(activity) ?? 0) + getCoveredArea(activity, land._id) * part)
  return workedInGoes(
    [...hectares.keys()],
    activity => hectares.get(activity)!,
    () => true,
  )
}

/**
 * The balance of a crop from all the works that count for it. `shown` says which of them are listed: whatever period
 * and filters a reader has chosen, the sums and the limit stay those of the whole harvest. Of the others `named` says which
 * he may know of, where their nitrogen is missing in the sums.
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
  const values = emptyLists()
  const shares = emptyLists()
  const catchCrop = !!crop?.fertilizer
  let [towardsLimit, averageN] = [0, 0]
  const uncounted = new Set<string>()
  const { covered_area: sown } = crop ?? {}
  // the field may have got more land since the sowing
  const onPart = sown && field.size && sown < MEASURED * field.size ? sown : Infinity
  const sowings = works.filter(({ activity }) => activity.activity_type === ActivityType.PLANTING)
  const sownOn = sowingDayOf(place, sowings)
  const sownInAll = sownOn ? partSownOf(field, sownOn, sowings, areas) : 1
  const partSownOn = (land: FieldInBook) => (sownInAll < 1 && mayBeAllSown(land, sowings) ? 1 : sownInAll)
  const partSown = partSownOn(field)
  // on the bare field people work all of it in several goes, the last one right before the drill; later on they come back to
  // what they have sown
  const bareUntil = sownOn && endOfDay(sownOn)
  const worked =
    sownInAll < 1 ? hectaresInGoes(works.filter(({ activity }) => activity.from_date <= bareUntil!)) : undefined

  function counted(row: FertilizerActivityRow, land: FieldInBook): FertilizerActivityRow {
    const entered = Math.min(row.fieldAreaHa || row.landAreaHa || 0, onPart)
    // what was spread on more than the crop has was spread beside it too
    const hectares = Math.min(
      entered,
      Math.max(entered * partSownOn(land), worked?.get(row.activity_id) ?? row.coveredAreaHa),
    )
    const share = hectares ? Math.min(1, row.coveredAreaHa / hectares) : 0
    const counts = !catchCrop && !row.straw_decomposition
    // somebody may have still to fill in what he spread, or which herd has grazed
    const isUncounted = !row.inputs.length || row.inputs.some(each => (!share || each.missing) && mayHoldNitrogen(each))
    if (counts && isUncounted) uncounted.add(row.activity_id)
    if (!share) {
      return { ...row, inputs: row.inputs.map(input => ({ missing: 'area', ...input, nutrients: {} })) }
    }
    for (const input of row.inputs) {
      const { nutrients } = input
      if (counts) {
        towardsLimit += nutrients.N ?? 0
        averageN += (nutrients.N ?? 0) * share
      }
      for (const nutrient of NUTRIENTS) {
        const amount = nutrients[nutrient]
        if (amount === undefined) continue
        values[nutrient].push(amount)
        shares[nutrient].push(share)
      }
    }
    return row
  }

  function rowOf(work: ActivityShare, type: 'fertilizer' | 'pasture', more: Partial<FertilizerActivityRow>) {
    const { activity } = work
    const hectares = computeActivityCompleteArea(activity)
    const inputs = (activity.inputs ?? []).filter(input => input.input_type === type)
    const row = activityRow(field, work, areas)
    const ofInputs = inputs.map(input =>
      type === 'pasture'
        ? herdRow(input, activity, hectares, registers)
        : onField(fertilizerRow(input, hectares, registers.fertilizer(input.input_id ?? '')), row, hectares),
    )
    return counted({ ...row, ...more, inputs: ofInputs }, work.land)
  }
  const fertilised = works
    .filter(({ activity }) => isFertilising(activity))
    .map(work => {
      const { activity_type, straw_decomposition, activity_data } = work.activity
      const tillingFromDate = activity_data?.tilling_from_date ?? undefined
      const tillingToDate = activity_data?.tilling_to_date ?? undefined
      return rowOf(work, 'fertilizer', { tillingFromDate, tillingToDate, activity_type, straw_decomposition })
    })
  const grazed = works
    .filter(({ activity }) => isGrazing(activity))
    .map(work => rowOf(work, 'pasture', { pasture: true }))

  const shownIds = new Set(works.filter(work => shown(work.activity)).map(work => work.activity._id))
  const isNamed = ({ activity }: ActivityShare) =>
    uncounted.has(activity._id) && !shownIds.has(activity._id) && named(activity)
  const unlisted = works.filter(isNamed).map(({ activity }) => activity.from_date)
  return {
    ...cropRow(field, crop),
    nutrients: sums(nutrient => NumberHelpers.weightedSum(values[nutrient], shares[nutrient])),
    nutrientsValues: values,
    nutrientsCoveredAreaRates: shares,
    limitN: towardsLimit,
    averageN,
    ...(partSown < 1 && { partSown }),
    catchCrop,
    ...(uncounted.size && { isIncomplete: true as const }),
    ...(unlisted.length && { uncounted: unlisted }),
    activities: [...fertilised, ...grazed].filter(row => shownIds.has(row.activity_id)),
    ...limitOf(place, towardsLimit, registers),
  }
}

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

const sums = (give: (nutrient: Nutrient) => number) => amountsOf(give) as Record<Nutrient, number>
const emptyLists = () =>
  Object.fromEntries(NUTRIENTS.map(nutrient => [nutrient, [] as number[]])) as Record<Nutrient, number[]>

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
 * What holds whatever nobody knows: of land without a yield level, too much is what is over the limit at each level. A sum
 * of doses has traces of its fractions, such as 170.00000000000003, which are over no limit.
 */
export function isOverLimit(row: Judged): boolean {
  const limit = row.nitrogenInputLimit ?? row.nitrogenInputLimits?.[1]
  return !!limit && round(countedNitrogen(row), 3) > limit
}

/** In order is what keeps to the limit at each level, and leaves out nothing that was spread. */
export function isInLimit(row: Judged): boolean {
  const limit = row.nitrogenInputLimit ?? row.nitrogenInputLimits?.[0]
  return !!limit && !row.isIncomplete && round(countedNitrogen(row), 3) <= limit
}
