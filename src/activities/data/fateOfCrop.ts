// What becomes of a crop that is recorded on a field once something else is sown there. What stands there may be:
//
//   the sown crop itself      wheat, and wheat is sown on the rest             nothing is recorded anew
//   what the year is kept for "Obilní směska" from 1 January, and oats         the same
//   due later                 rape from August, and barley is sown in spring   the sown one ends before it
//   planned before it is ripe barley from March, and mustard was sown before   nothing is recorded
//   harvested                 wheat in July, and mustard is sown in August     the sown one begins at once
//   about to be harvested     maize until October, and wheat is sown           the sown one begins behind it
//   replaced                  barley that was only planned, and maize is sown  it makes way
//   not known to be gone      rape without a harvest, and wheat is sown        the sown one begins behind it

import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf, daysBetween, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { isAnnual, isReapedInAutumn, ripeIn } from '../../crops/data/annualCrops.ts'
import { mayEndBefore } from '../../crops/data/clashes.ts'
import { areBeside, haveLandOf } from '../../crops/data/sharedField.ts'
import { entered, isNamedBy, nextAfter, type Reaping, ripeFrom } from '../../crops/data/whoseHarvest.ts'
import { isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { isBeforeSummer, isWinterCrop, standsOverWinter, usualEnd } from '../../crops/data/season.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { isSameKind } from '../../reports/data/sowings.ts'

export type Recorded = Pick<FieldCrop, 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to'> & {
  /** When somebody has entered it. */
  created?: Date | undefined
  /** When its land became this field, if it was sown before that. */
  since?: Date | undefined
  /** When it was recorded from on one of the fields that were joined, if it has its own days only since then. */
  begun?: Date | undefined
  /** How much of its field it was recorded for, if that is not all. */
  share?: number | undefined
  /** The day of its sowing, where somebody has written that down. */
  sown?: Date | undefined
  /** How much of its field it was sown on, though it may be recorded for all of that. */
  sownShare?: number | undefined
  /** What else the mixture is of that it stands for. */
  crops?: readonly { crop_id?: unknown }[] | undefined
}

export interface Sowing {
  day: Date
  crop_id: string
  crop_name?: string | undefined
  /** What else was sown with it in one mixture. */
  crops?: readonly { crop_id?: unknown }[] | undefined
  /** How much of its field it is on, where that is known. */
  share?: number | undefined
}

/** When the crop that is sown on a day would usually leave the field; clover has its first year behind it. */
export const leavesField = (day: Date, cropName?: string): Date => endOfDay(usualEnd(day, cropName))

/** From when on a crop was there, though it may be recorded behind the one that it was sown under. */
export const begunOn = ({ sown, valid_from }: Recorded): Date => (sown && sown < valid_from ? sown : valid_from)
export const isLater = (crop: Recorded, { day }: Sowing): boolean => begunOn(crop) > endOfDay(day)

/** Days after a sowing in which what is sown there too grows beside it; later that has not come up. */
export const SOWN_TOGETHER = 7

/** Whether a later crop was sown while that of the sowing still grew, and both fit on the field: each has its own part. */
const wasSownBeside = ({ valid_from, sownShare: share }: Recorded, sowing: Sowing): boolean =>
  valid_from < instantAt(yearOf(leavesField(sowing.day, sowing.crop_name)), 7) && areBeside({ share }, sowing)

/** Whether it is the sown crop, maybe by another name. Durum on one half and winter wheat on the other are two crops. */
function isOfKind(crop: Recorded, sowing: Sowing): boolean {
  const hasOwnPart = !!crop.sown && areBeside({ share: crop.sownShare }, sowing)
  return (
    [crop, ...(crop.crops ?? [])].some(part => part.crop_id === sowing.crop_id) ||
    (!hasOwnPart && isSameKind(sowing.crop_name, crop.crop_name))
  )
}

/**
 * Whether a later sowing may have been on land of a crop: two winter crops that fit on the field have a part each, and what is sown
 * in spring stands where a winter crop was.
 */
export const mayBeInto = (later: Date, share: number | undefined, sown: Date, ofCrop: number | undefined): boolean =>
  isBeforeSummer(later) !== isBeforeSummer(sown) || !areBeside({ share }, { share: ofCrop })

/**
 * Whether a later crop was sown on a part of the land that a sown one had until then, and that goes on beside it: peas on 5 ha of
 * 10 ha of wheat.
 */
export const tookPart = (crop: Recorded, sowing: Sowing): boolean =>
  isLater(crop, sowing) &&
  !!crop.sown &&
  !isOfKind(crop, sowing) &&
  !isCloverOrGrass(crop.crop_id) &&
  crop.valid_from < instantAt(yearOf(leavesField(sowing.day, sowing.crop_name)), 7) &&
  !areOnWhole([{ share: crop.sownShare }]) &&
  mayBeInto(crop.sown, crop.sownShare, sowing.day, sowing.share)

/** Whether a crop begins later, on the same land, and not only in a plan for the time of the sown one. */
export const isAfter = (crop: Recorded, sowing: Sowing): boolean =>
  isLater(crop, sowing) && !areBeside(crop, sowing) && !wasSownBeside(crop, sowing) && !isForYear(crop, sowing)

/** Whether these works were on all of a field, and left nothing there on which another crop may go on. */
export const areOnWhole = (works: readonly Pick<Sowing, 'share'>[]): boolean => haveLandOf({}, works)

/** Whether a crop had been harvested by the day of a sowing. Clover is cut, and grows on. */
function wasHarvested(crop: Recorded, sowing: Sowing, harvests: readonly Reaping[]): boolean {
  const own = harvests.filter(harvest => {
    const reaped = dayOf(harvest.to_date)
    const isOwn = isNamedBy(harvest, entered(crop)) || (!harvest.cropId && !harvest.product)
    return isOwn && reaped <= dayOf(sowing.day) && reaped >= ripeFrom(entered(crop))
  })
  return isAnnual({ cropId: crop.crop_id }) && own.length > 0 && (areOnWhole([sowing]) || areOnWhole(own))
}

/**
 * Whether it is on record for the year for which something was sown in spring, or a winter crop in the autumn before. A plan for the
 * spring after a winter crop may begin on any day of that, and a winter crop that is on record in spring was sown in autumn itself.
 */
function isOfYear({ crop_id, crop_name, valid_from }: Recorded, { day, crop_name: sownName }: SownOn): boolean {
  const year = yearOf(leavesField(day, sownName))
  if (isBeforeSummer(day)) return dayOf(valid_from) === `${year}-01-01` && !isWinterCrop(crop_name)
  // rye and triticale are mown green for the maize that is sown after them
  const isMownFirst = /žito|tritikale/i.test(sownName ?? '') && isReapedInAutumn({ cropId: crop_id })
  return standsOverWinter(day, sownName) && !isMownFirst && yearOf(valid_from) === year && isBeforeSummer(valid_from)
}
type SownOn = Pick<Sowing, 'day' | 'crop_name'>

/** Whether it is a winter crop that was to be sown later in the autumn in which another one was, and was entered before that. */
const isOfSameAutumn = ({ crop_name, valid_from, created }: Recorded, { day, crop_name: sownName }: SownOn): boolean =>
  standsOverWinter(day, sownName) &&
  standsOverWinter(valid_from, crop_name) &&
  valid_from > endOfDay(day) &&
  valid_from < instantAt(yearOf(leavesField(day, sownName)), 1) &&
  !!created &&
  created < valid_from

/** Whether it was only planned or declared for the year for which something was sown: nobody has told of its own sowing. */
export const isForYear = (crop: Recorded, sowing: SownOn): boolean =>
  !crop.sown && (isOfYear(crop, sowing) || isOfSameAutumn(crop, sowing))

/**
 * Whether such a plan may be just what was sown: a part of the mixture, or a name that leaves open which crop it is, as "Obilní
 * směska" and "Luskoviny ostatní". Barley may also have been sown over the clover that the year is to be known for.
 */
function isPlanOf(crop: Recorded, sowing: Sowing): boolean {
  const { crop_id, crops = [], share } = sowing
  const isOpen = /směs|ostatní/i.test(crop.crop_name ?? '') || crops.some(part => part.crop_id === crop.crop_id)
  const isOnWhole = isAnnual({ cropId: crop_id }) && areOnWhole([{ share }])
  return isForYear(crop, sowing) && isOnWhole && (isOpen || !isAnnual({ cropId: crop.crop_id }))
}

/**
 * Whether a crop of which no harvest is known is gone where something else is sown, and not grown through or added to;
 * `beside` is what was sown on the rest of the field.
 */
export function isReplaced(
  crop: Recorded,
  sowing: Sowing,
  harvests: readonly Reaping[],
  beside: readonly Sowing[] = [],
): boolean {
  const { day, crop_id } = sowing
  const isForYears = !isAnnual({ cropId: crop.crop_id })
  const isSownUnder = !isAnnual({ cropId: crop_id }) && (isForYears || isBeforeSummer(day))
  const isReapedLater = harvests.some(harvest => harvest.to_date > day && isNamedBy(harvest, entered(crop)))
  // clover is ploughed for other crops, and not so vines and currants, which mustard is sown between
  const stays = isForYears && !isCloverOrGrass(crop.crop_id)
  if (!areOnWhole([sowing, ...beside]) || isSownUnder || isReapedLater || stays) return false
  if (isLater(crop, sowing)) return isForYear(crop, sowing)
  const begun = begunOn(crop)
  return daysBetween(begun, day) > SOWN_TOGETHER && mayEndBefore({ ...crop, valid_from: begun }, startOfDay(day))
}

/**
 * Whether a crop that begins later takes the place of a sown one, and doesn't grow under it. Nobody sows wheat to plough it
 * unripe: what was not sown itself is then a plan, or the same crop by another name.
 */
function isNext(crop: Recorded, sowing: Sowing): boolean {
  const { day, crop_name, share = 1 } = sowing
  const usual = leavesField(day, crop_name)
  if (!crop.sown && crop.valid_from < instantAt(yearOf(usual), 7)) return false
  const sown = { ...entered({ ...sowing, valid_from: day, valid_to: usual }), share }
  const next = { ...entered(crop), share: crop.share ?? 1, isMown: isCloverOrGrass(crop.crop_id) }
  // whatever is sown after a harvest, be it on a part of the field, comes next to all of it
  const isReaped = isAnnual(sown) && dayOf(crop.valid_from) >= ripeIn(yearOf(usual), sown)
  return (isReaped || haveLandOf(sown, [next])) && !!nextAfter(sown, [next])
}

/** No crop ends for what was harvested before the land was divided or joined: it has gone on there since. */
export function goesOn({ since }: Recorded, { day, crop_id: cropId, crop_name }: Sowing): boolean {
  const harvest = ripeIn(yearOf(leavesField(day, crop_name)), { cropId })
  return !!since && isAnnual({ cropId }) && dayOf(day) < harvest && harvest <= dayOf(since)
}

/** Whether a crop stands when that of a sowing is harvested. Rape of last year, or of the next one, is not the one that is sown now. */
export function isForHarvestOf(
  { crop_id: cropId, valid_from, valid_to }: Recorded,
  { day, crop_name }: Sowing,
): boolean {
  const year = yearOf(leavesField(day, crop_name))
  const isOfNextYear = isAnnual({ cropId }) && year > yearOf(day) && valid_from >= instantAt(year, 7)
  return !isOfNextYear && (!valid_to || yearOf(valid_to) >= year)
}

/** What becomes of a crop where something else is sown. */
export type Fate =
  'is that' | 'holds the field' | 'comes next' | 'is gone' | 'leaves by winter' | 'makes way' | 'may be there'

export function fateOf(crop: Recorded, sowing: Sowing, harvests: readonly Reaping[]): Fate {
  const { day, crop_name } = sowing
  const { valid_from, valid_to: last } = crop
  const harvestYear = yearOf(leavesField(day, crop_name))
  if ((isOfKind(crop, sowing) && isForHarvestOf(crop, sowing)) || isPlanOf(crop, sowing)) return 'is that'
  if (isAfter(crop, sowing)) return isNext(crop, sowing) ? 'comes next' : 'holds the field'
  if (!goesOn(crop, sowing) && wasHarvested(crop, sowing, harvests)) return 'is gone'
  // what was sown since the summer has no harvest
  const isDue = valid_from < instantAt(yearOf(day), 7)
  if (last && last < instantAt(harvestYear, 1) && isDue) return 'leaves by winter'
  return !goesOn(crop, sowing) && isReplaced(crop, sowing, harvests) ? 'makes way' : 'may be there'
}
