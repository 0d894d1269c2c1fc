// A crop is entered for all of a field also where the rest stays bare. Its sowings tell how much of that it stands on.
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, endOfDay } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import type { Activity } from '../../activities/data/activities.ts'
import { ALL_OVER, workedInGoes } from '../../activities/data/goes.ts'
import { isSownAnew } from '../../crops/data/annualCrops.ts'
import { fitBeside, TRACE } from '../../crops/data/sharedField.ts'
import { isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { MEASURED } from '../../fields/data/sizeChange.ts'
import { type AreasOnDay, type FieldInBook, getCoveredArea } from './areas.ts'
import { activityRow, type ActivityShare, type CropActivityRow, type FieldAndCrop } from './commonRows.ts'
import { ENTERED_WITHIN, isSownWith, seedsOf } from './sowings.ts'

const [MARCH, JUNE, AUGUST, DECEMBER] = [3, 6, 8, 12]
/** Days after the beginning of a crop's entry in which it is sown. */
const SOWN_WITHIN = 30
/**
 * Until when a sowing founds the crop: a later one mends what stands there. Many crops are entered from the beginning of a season,
 * and sown in its midst.
 */
function sownUntil({ valid_from }: Readonly<FieldCrop>): Date {
  const year = yearOf(valid_from)
  const season =
    valid_from < instantAt(year, MARCH) ? JUNE : valid_from >= instantAt(year, AUGUST) ? DECEMBER : undefined
  const end = addDays(valid_from, SOWN_WITHIN)
  return season && instantAt(year, season) > end ? instantAt(year, season) : end
}

/**
 * Tells of works whether they have sown this crop, and not into it. Clover and what else stands for years has no such sowing: it counts
 * on all the hectares of its entry.
 */
function founding(crop: Readonly<FieldCrop>): (work: Activity) => boolean {
  const { crop_id: cropId } = crop
  if (!isSownAnew({ cropId, isMown: isCloverOrGrass(cropId) })) return () => false
  const until = sownUntil(crop)
  return work => work.from_date < until && seedsOf(work).some(seed => isSownWith(crop, seed))
}

export const isFoundedBy = (crop: Readonly<FieldCrop>, work: Activity): boolean => founding(crop)(work)

/** Whether a crop that was sown on so much of its land is on all of it: headlands that were left out count as sown. */
export const isSownOnAll = (share: number): boolean => fitBeside(1 / share)

/**
 * How much of its field a crop was sown on, if that is only a part and nobody has entered any hectares. Of a field that takes
 * several days each sowing counts, whoever has written it down.
 */
export function partOfSowings(
  crop: Readonly<FieldCrop>,
  field: FieldInBook,
  sowings: readonly Activity[],
): number | undefined {
  if (crop.covered_area || !sowings.length) return undefined
  const [first, isFounding] = [addDays(crop.valid_from, -ENTERED_WITHIN), founding(crop)]
  const share = sowings
    .filter(sowing => sowing.from_date >= first && isFounding(sowing))
    .reduce((sum, sowing) => sum + getCoveredArea(sowing, field._id) / (hectaresOn(field, sowing.from_date) || NaN), 0)
  return share && !isSownOnAll(share) ? share : undefined
}

/** How much of the land that a crop was entered for it stands on. */
export interface SownPart {
  /** 1 is all of it. */
  share: number
  /** The hectares on which a work on some land counts for the crop. */
  hectaresFor(work: CropActivityRow, land: FieldInBook): number
}

export function sownPart(
  { field, crop, isSowing }: FieldAndCrop,
  works: readonly ActivityShare[],
  areas: AreasOnDay,
): SownPart {
  const { covered_area: ownHa } = crop ?? {}
  // a crop on a part of its field has no more than its own hectares, though the field may have got more land since the sowing
  const lastWork = Math.max(...works.map(({ activity }) => Number(activity.from_date)))
  const wholeHa = works.length ? hectaresOn(field, new Date(lastWork)) : field.size
  const mostHa = ownHa && wholeHa && ownHa < MEASURED * wholeHa ? ownHa : Infinity
  const enteredHa = ({ fieldAreaHa, landAreaHa }: CropActivityRow) => Math.min(fieldAreaHa || landAreaHa || 0, mostHa)
  const onAll: SownPart = { share: 1, hectaresFor: enteredHa }

  const sowings = works.filter(({ activity }) => activity.activity_type === ActivityType.PLANTING)
  const isFounding = crop && !isSowing && sowings.length ? founding(crop) : () => false
  const first = sowings.filter(({ activity }) => isFounding(activity))
  if (!first.length) return onAll
  const day = new Date(Math.min(...first.map(({ activity }) => activity.from_date.getTime())))
  const sown = shareSown(field, day, sowings, areas)
  if (!sown || isSownOnAll(sown)) return onAll

  const shareOn = (land: FieldInBook) => (mayBeAllSown(land, sowings) ? 1 : sown)
  const inGoes = hectaresInGoes(works, endOfDay(day), work => enteredHa(activityRow(field, work, areas)))
  return {
    share: shareOn(field),
    // what was spread on more than the crop has was spread beside it too
    hectaresFor(row, land) {
      const entered = enteredHa(row)
      return Math.min(entered, Math.max(entered * shareOn(land), inGoes.get(row.activity_id) ?? row.coveredAreaHa))
    },
  }
}

/**
 * How much of the field was sown around that day or later. What else was sown there counts too, as nobody knows which of them was
 * fertilised.
 */
function shareSown(field: FieldInBook, day: Date, sowings: readonly ActivityShare[], areas: AreasOnDay): number {
  // mustard of the autumn before has made way
  const since = addDays(day, -SOWN_WITHIN)
  return sowings.reduce((sum, work) => {
    if (work.activity.from_date < since) return sum
    const { coveredAreaHa, fieldAreaHa } = activityRow(field, work, areas)
    return sum + (fieldAreaHa ? coveredAreaHa / fieldAreaHa : 1)
  }, 0)
}

/**
 * Whether the crop may be on all of some land, though it was sown on a part: the field was divided since, most likely where the
 * crop ends.
 */
function mayBeAllSown({ _id, size = 0 }: FieldInBook, sowings: readonly ActivityShare[]): boolean {
  const hectares = sowings.reduce((sum, { activity, land }) => sum + getCoveredArea(activity, land._id), 0)
  return sowings.every(({ land }) => land._id !== _id) && hectares >= MEASURED * size
}

/**
 * Hectares that were worked in all the goes of each work, by the ids of these. On the bare field people work all of it in several
 * goes, the last one right before the drill. Later on they come back to what they have sown, unless they go on until they have
 * worked all that the crop was entered for.
 */
function hectaresInGoes(
  works: readonly ActivityShare[],
  bareUntil: Date,
  enteredHa: (work: ActivityShare) => number,
): ReadonlyMap<string, number> {
  const hectares = new Map<Activity, { worked: number; entered: number }>()
  for (const work of works) {
    const { activity, land, part } = work
    const { worked, entered } = hectares.get(activity) ?? { worked: 0, entered: 0 }
    hectares.set(activity, {
      worked: worked + getCoveredArea(activity, land._id) * part,
      entered: entered + enteredHa(work),
    })
  }
  const isOnAll = (work: Activity, worked: number) => Math.abs(worked / hectares.get(work)!.entered - 1) < TRACE
  return workedInGoes(
    [...hectares.keys()],
    work => hectares.get(work)!.worked,
    (work, worked) => (work.from_date <= bareUntil ? 'before' : isOnAll(work, worked) && ALL_OVER),
  )
}
