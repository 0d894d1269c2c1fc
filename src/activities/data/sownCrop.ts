// What becomes of the crops that are recorded on a field once something is sown there, and for which days the sown one is to be
// recorded. What stands there may be:
//
//   the sown crop itself      wheat, and wheat is sown on the rest             nothing is recorded anew
//   what the year is kept for "Obilní směska" from 1 January, and oats         the same
//   due later                 rape from August, and barley is sown in spring   the sown one ends before it
//   planned before it is ripe barley from March, and mustard was sown before   nothing is recorded
//   harvested                 wheat in July, and mustard is sown in August     the sown one begins at once
//   about to be harvested     maize until October, and wheat is sown           the sown one begins behind it
//   replaced                  barley that was only planned, and maize is sown  it makes way
//   not known to be gone      rape without a harvest, and wheat is sown        the sown one begins behind it
//
// Crops on a part of the field stand beside each other, and clover that was sown under another one is recorded behind that.

import { instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, dayOf, daysBetween, endOfDay, localInstant, startOfDay } from '../../core/data/dates.ts'
import { isAnnual, isReapedInAutumn, isReapedInSummer, ripeIn } from '../../crops/data/annualCrops.ts'
import { endBefore, mayEndBefore } from '../../crops/data/clashes.ts'
import {
  areBeside,
  fitBeside,
  haveLandOf,
  isNamedBy,
  lastDayOf,
  nextAfter,
  ofHectares,
  type Reaping,
  restOf,
  ripeFrom,
  sumOfShares,
  TRACE,
} from '../../crops/data/cropEnds.ts'
import { isCloverOrGrass, staysForYears } from '../../crops/data/enteredCrops.ts'
import { ALWAYS, yearIn } from '../../crops/data/harvests.ts'
import { autumnBefore, isBeforeSummer, isWinterCrop, standsOverWinter, usualEnd } from '../../crops/data/season.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { EndedPart } from '../../fields/data/endedParts.ts'
import { isSameKind } from '../../reports/data/sowings.ts'
import { entered } from './harvestedCrop.ts'

type Recorded = Pick<FieldCrop, 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to' | 'land_areas_group_id'> & {
  /** When its land became this field, if it was sown before that. */
  since?: Date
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
interface Sowing {
  day: Date
  crop_id: string
  crop_name?: string | undefined
  /** What else was sown with it in one mixture. */
  crops?: readonly { crop_id?: unknown }[] | undefined
  /** How much of its field it is on, where that is known. */
  share?: number | undefined
}
interface Days {
  valid_from: Date
  /** None for what grows on until somebody ploughs it. */
  valid_to: Date | undefined
  /** It has a part of the field, and what was there before goes on beside it. */
  isBeside?: boolean
  /** How much of the field it has left, where others were sown later on the rest. */
  left?: number
  /** How much of the field it had until each of those was sown. */
  ended?: { valid_to: Date; share: number }[]
}

/** When the crop that is sown on a day would usually leave the field; clover has its first year behind it. */
export const leavesField = (day: Date, cropName?: string): Date => endOfDay(usualEnd(day, cropName))

/** Until when what else is recorded on its field matters to a sowing: clover makes way for it at any time. */
export const mattersUntil = ({ day, crop_id, crop_name }: Sowing): Date =>
  staysForYears(crop_id) ? localInstant(ALWAYS.to) : leavesField(day, crop_name)

/** Whether it is sown after a harvest and gone by winter: then it has none of its own, as mustard and phacelia. */
export const isIntercrop = ({ day, crop_id, crop_name }: Sowing): boolean =>
  !isBeforeSummer(day) && isReapedInSummer({ cropId: crop_id }) && yearOf(leavesField(day, crop_name)) === yearOf(day)

const isLater = ({ valid_from }: Recorded, { day }: Sowing): boolean => valid_from > endOfDay(day)

/**
 * Whether it is clover that was sown under another crop and recorded behind that: it is there already. What is sown in spring
 * is that other crop.
 */
const isUnderOthers = ({ crop_id, sown }: Recorded, { day }: Sowing): boolean =>
  isCloverOrGrass(crop_id) && !!sown && dayOf(sown) < dayOf(day) && !isBeforeSummer(day)

/** From when on a crop was there, though it may be recorded behind the one that it was sown under. */
const begunOn = ({ sown, valid_from }: Recorded): Date => (sown && sown < valid_from ? sown : valid_from)

/** Days after a sowing in which what is sown there too grows beside it; later that has not come up. */
const SOWN_TOGETHER = 7

/**
 * Whether it is clover or grass that came under a sown crop in spring, and has the field once that is harvested. Nobody sows
 * wheat or barley to plough it unripe for clover.
 */
function growsUnder(crop: Recorded, sowing: Sowing): boolean {
  const { day, crop_id, crop_name } = sowing
  const begun = begunOn(crop)
  const isOfHarvest = isBeforeSummer(begun) && yearOf(begun) === yearOf(leavesField(day, crop_name))
  const isCover = isAnnual({ cropId: crop_id }) && (isBeforeSummer(day) || standsOverWinter(day, crop_name))
  const isThere = begun >= startOfDay(addDays(day, -SOWN_TOGETHER))
  const isBelow = haveLandOf(crop, [sowing]) && !areBeside(crop, sowing)
  return isCover && isOfHarvest && isThere && isBelow && staysForYears(crop.crop_id) && !isOfGroup(crop)
}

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
const mayBeInto = (later: Date, share: number | undefined, sown: Date, ofCrop: number | undefined): boolean =>
  isBeforeSummer(later) !== isBeforeSummer(sown) || !areBeside({ share }, { share: ofCrop })

/**
 * Whether a later crop was sown on a part of the land that a sown one had until then, and that goes on beside it: peas on 5 ha of
 * 10 ha of wheat.
 */
const tookPart = (crop: Recorded, sowing: Sowing): boolean =>
  isLater(crop, sowing) &&
  !!crop.sown &&
  !isOfKind(crop, sowing) &&
  !isCloverOrGrass(crop.crop_id) &&
  crop.valid_from < instantAt(yearOf(leavesField(sowing.day, sowing.crop_name)), 7) &&
  !areOnWhole([{ share: crop.sownShare }]) &&
  mayBeInto(crop.sown, crop.sownShare, sowing.day, sowing.share)

/** Whether a crop begins later, on the same land, and not only in a plan for the time of the sown one. */
const isAfter = (crop: Recorded, sowing: Sowing): boolean =>
  isLater(crop, sowing) &&
  !isUnderOthers(crop, sowing) &&
  !areBeside(crop, sowing) &&
  !wasSownBeside(crop, sowing) &&
  !isForYear(crop, sowing)

/** Its last day there: it makes way for what begins later. Clover and grass stand until then. */
function lastDayOfSown(sowing: Sowing, recorded: readonly Recorded[]): Date | undefined {
  const next = recorded.filter(crop => isAfter(crop, sowing))
  const ends = next.map(({ valid_from }) => +endOfDay(addDays(valid_from, -1)))
  if (!staysForYears(sowing.crop_id)) ends.push(+leavesField(sowing.day, sowing.crop_name))
  return ends.length ? new Date(Math.min(...ends)) : undefined
}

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
 * Whether it was only planned or declared for the year for which something was sown in spring, or a winter crop in the autumn
 * before: nobody has told of its own sowing. A plan for the spring after a winter crop may begin on any day of that.
 */
function isForYear(crop: Recorded, { day, crop_name: sownName }: Pick<Sowing, 'day' | 'crop_name'>): boolean {
  const { crop_id, crop_name, valid_from, sown } = crop
  const year = yearOf(leavesField(day, sownName))
  // rye and triticale are mown green for the maize that is sown after them
  const isMownFirst = /žito|tritikale/i.test(sownName ?? '') && isReapedInAutumn({ cropId: crop_id })
  const isOfYear = isBeforeSummer(day)
    ? dayOf(valid_from) === `${year}-01-01`
    : standsOverWinter(day, sownName) && !isMownFirst && yearOf(valid_from) === year && isBeforeSummer(valid_from)
  return isOfYear && !sown && !isWinterCrop(crop_name)
}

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
function isReplaced(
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
  if (isLater(crop, sowing)) return isUnderOthers(crop, sowing) || isForYear(crop, sowing)
  return daysBetween(begunOn(crop), day) > SOWN_TOGETHER && mayEndBefore(crop, startOfDay(day))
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
  return haveLandOf(sown, [next]) && !!nextAfter(sown, [next])
}

/** A group's crop doesn't end for one of its fields. */
const isOfGroup = (crop: Recorded): boolean => !!crop.land_areas_group_id
/** Nor does any crop for what was sown before the land was divided or joined: it has gone on there since. */
const goesOn = (crop: Recorded, { day }: Sowing): boolean =>
  isOfGroup(crop) || (!!crop.since && crop.since > endOfDay(day))

const overlaps = ({ valid_from, valid_to }: Pick<Recorded, 'valid_from' | 'valid_to'>, days: Days) =>
  (!days.valid_to || valid_from <= days.valid_to) && (!valid_to || valid_to >= days.valid_from)

/** What is recorded on a field from the day of a sowing until its crop leaves. */
const heldDuring = <C extends Recorded>({ day, crop_name }: Sowing, recorded: readonly C[]): C[] =>
  recorded.filter(crop => overlaps(crop, { valid_from: startOfDay(day), valid_to: leavesField(day, crop_name) }))

/** From when on a crop has left the field to what was sown there; clover has grown under it, and follows the harvest. */
function freeAfter(crop: Recorded, sowing: Sowing): number {
  const isFollowed = isCloverOrGrass(sowing.crop_id) && !goesOn(crop, sowing)
  const last = isFollowed ? lastDayOf(entered(crop), [], []) : dayOf(crop.valid_to)
  return last ? +startOfDay(addDays(localInstant(last), 1)) : Infinity
}

/**
 * Whether it is clover that was sown under another crop, and is ploughed in the autumn after that was harvested: it has fed
 * the land, and had no year of its own.
 */
const isPloughedIn = ({ crop_id, sown, valid_from }: Pick<Recorded, 'crop_id' | 'sown' | 'valid_from'>, on: Date) =>
  isCloverOrGrass(crop_id) &&
  !!sown &&
  dayOf(sown) < dayOf(valid_from) &&
  !isBeforeSummer(valid_from) &&
  yearOf(on) === yearOf(valid_from)

/** The days of a sown crop once these have ended, if they leave it any. */
function daysBehind(sowing: Sowing, there: readonly Recorded[], recorded: readonly Recorded[]): Days | undefined {
  const valid_to = lastDayOfSown(sowing, recorded)
  const begins = Math.max(+startOfDay(sowing.day), ...there.map(crop => freeAfter(crop, sowing)))
  if (begins === Infinity) return undefined
  const valid_from = new Date(begins)
  const isLong = !valid_to || daysBetween(valid_from, valid_to) >= SOWN_TOGETHER
  const isGone = !!valid_to && isPloughedIn({ ...sowing, sown: sowing.day, valid_from }, valid_to)
  return isLong && !isGone ? { valid_from, valid_to } : undefined
}

/** What becomes of a crop where something else is sown. */
type Fate = 'is that' | 'holds the field' | 'comes next' | 'is gone' | 'leaves by winter' | 'makes way' | 'may be there'

function fateOf(crop: Recorded, sowing: Sowing, harvests: readonly Reaping[]): Fate {
  const { day, crop_name } = sowing
  const { valid_from, valid_to: last } = crop
  const harvestYear = yearOf(leavesField(day, crop_name))
  // the same crop may have been there before: what is sown now is harvested in another year
  if ((isOfKind(crop, sowing) && (!last || yearOf(last) >= harvestYear)) || isPlanOf(crop, sowing)) return 'is that'
  if (isAfter(crop, sowing)) return isNext(crop, sowing) ? 'comes next' : 'holds the field'
  if (!goesOn(crop, sowing) && wasHarvested(crop, sowing, harvests)) return 'is gone'
  // what was sown since the summer has no harvest
  const isDue = isOfGroup(crop) || valid_from < instantAt(yearOf(day), 7)
  if (last && last < instantAt(harvestYear, 1) && isDue) return 'leaves by winter'
  return !goesOn(crop, sowing) && isReplaced(crop, sowing, harvests) ? 'makes way' : 'may be there'
}

/** Whether crops that were sown on parts of a field fit there beside one on so much of it. */
const haveRoom = (share: number | undefined, others: readonly Recorded[]): boolean =>
  !others.length || fitBeside(others.reduce((sum, { sownShare = 1 }) => sum + sownShare, share ?? 1))

/** The days of a crop that has what later ones have left of it; where that is nothing it ends before them. */
function daysAround(later: readonly Recorded[], days: Days | undefined, share = 1): Days | undefined {
  if (!days) return undefined
  const sown = later.map(({ valid_from, sownShare = 1 }): [Date, number] => [
    endOfDay(addDays(valid_from, -1)),
    sownShare,
  ])
  const left = restOf(sown)
  if (!left) return { ...days, valid_to: new Date(Math.min(...sown.map(([day]) => +day))) }
  // the others may have been sown beside it too
  const taken = Math.max(0, share - left) / sumOfShares(sown)
  return { ...days, left, ended: sown.map(([valid_to, part]) => ({ valid_to, share: part * taken })) }
}

/**
 * How long a sown crop is to be recorded on its field: from the day of sowing, as what was there before ends for it. What may
 * still be harvested that autumn goes on as it is recorded, and a crop of the next year begins behind it. So does any crop
 * where nobody knows whether the others are gone: one that is in no book at all would be worse. What is sown on a part of the
 * field grows beside them. A crop that was recorded for later is its end.
 * Nothing when it is recorded already, or when others hold the field.
 */
export function daysOfSown(
  sowing: Sowing,
  recorded: readonly Recorded[],
  harvests: readonly Reaping[] = [],
): Days | undefined {
  const onParts = recorded.filter(crop => tookPart(crop, sowing))
  if (!haveRoom(sowing.share, onParts)) {
    const others = recorded.filter(crop => !onParts.includes(crop))
    return daysAround(onParts, daysOfSown(sowing, others, harvests), sowing.share)
  }
  const held = heldDuring(sowing, recorded).map(crop => ({ crop, fate: fateOf(crop, sowing, harvests) }))
  const those = (...fates: Fate[]) => held.flatMap(({ crop, fate }) => (fates.includes(fate) ? crop : []))
  if (those('is that', 'holds the field').length) return undefined
  if (!those('may be there').length) return daysBehind(sowing, those('leaves by winter'), recorded)
  if (!areOnWhole([sowing]) && !isCloverOrGrass(sowing.crop_id))
    return { valid_from: startOfDay(sowing.day), valid_to: lastDayOfSown(sowing, recorded), isBeside: true }
  return daysBehind(sowing, those('may be there', 'leaves by winter', 'makes way'), recorded)
}

type Span = Pick<Recorded, 'valid_from' | 'valid_to'>
export const isOfDays = (crop: Span, days: Span): boolean =>
  dayOf(crop.valid_from) === dayOf(days.valid_from) && dayOf(crop.valid_to) === dayOf(days.valid_to)

/** The crop that was recorded with a sowing: it begins on the same day, or lasts just as it would have been recorded. */
function foundedBy<C extends Recorded>(sowing: Sowing, recorded: readonly C[]): C | undefined {
  return recorded.find(crop => {
    if (crop.crop_id !== sowing.crop_id) return false
    const others = recorded.filter(other => other !== crop)
    const usual = [daysOfSown(sowing, others), daysBehind(sowing, heldDuring(sowing, others), others)]
    return (
      dayOf(crop.begun ?? crop.valid_from) === dayOf(sowing.day) || usual.some(days => !!days && isOfDays(crop, days))
    )
  })
}

/** The crop of what took several days to sow, of which `sowing` was the last one that is left: it lasts as from the first. */
const foundedEarlier = <C extends Recorded>(sowing: Sowing, recorded: readonly C[]): C | undefined =>
  recorded.find(crop => {
    const { crop_id, valid_from: day } = crop
    if (crop_id !== sowing.crop_id || day > sowing.day || daysBetween(day, sowing.day) > SOWN_TOGETHER) return false
    const others = recorded.filter(other => other !== crop)
    const days = daysOfSown({ ...sowing, day }, others)
    return !!days && isOfDays(crop, days)
  })

/**
 * The same crop as it was recorded for a part of the field, or for what another one leaves of it, once more of that has been
 * sown.
 */
function recordedOnLess<C extends Recorded>(sowing: Sowing, recorded: readonly C[]): C | undefined {
  const there = heldDuring(sowing, recorded)
  const isInTheWay = (crop: C) => (other: C) =>
    !!other.share && !!other.sown && other.sown < begunOn(crop) && !isLater(other, sowing) && !areBeside(other, sowing)
  const isOnLess = (crop: C) =>
    crop.share ? !haveLandOf(sowing, [crop]) : areOnWhole([sowing]) && there.some(isInTheWay(crop))
  return sowing.share ? there.find(crop => crop.crop_id === sowing.crop_id && isOnLess(crop)) : undefined
}

/** A crop as it was before it ended, unripe, for one that was sown in its place. */
function withoutNext<C extends Recorded>(crop: C, next: Recorded, others: readonly Recorded[]): C {
  const isEndedForIt = dayOf(crop.valid_to) === dayOf(addDays(next.valid_from, -1))
  if (isOfGroup(crop) || !isEndedForIt) return crop
  const { valid_from: begins, crop_name } = crop
  // what stands behind a crop that was entered for its year was sown in autumn
  const day = isWinterCrop(crop_name) && isBeforeSummer(begins) ? autumnBefore(yearOf(begins)) : begins
  const usual = leavesField(day, crop_name)
  if (!staysForYears(crop.crop_id) && dayOf(crop.valid_to) >= `${yearOf(usual)}-07-01`) return crop
  // where it had ended once, it makes way for whatever is recorded next, be that only planned
  const later = others
    .filter(other => other.valid_from > next.valid_from && haveLandOf(crop, [other]))
    .map(other => ({ ...other, sown: other.sown ?? other.valid_from }))
  return { ...crop, valid_to: lastDayOfSown({ ...crop, day }, later) }
}

/** The last day of a crop that ends for another one, on what its land is by now. */
function lastDayBefore(begins: Date, crop: Recorded): Date {
  if (crop.valid_from >= begins) return endOfDay(addDays(begins, -1))
  // what was sown in place of a plan leaves no crop behind that never grew
  const wasPlan = isAnnual({ cropId: crop.crop_id }) && isForYear(crop, { day: begins })
  if (wasPlan || isPloughedIn(crop, begins)) return endOfDay(addDays(crop.valid_from, -1))
  const end = endBefore(crop, begins)
  return endOfDay(crop.since && crop.since > end ? crop.since : end)
}

export interface CropEnd<C> {
  crop: C
  valid_to: Date | undefined
  /** What it has from now on, where some of its hectares make way for the sown crop, or have done so for another one. */
  parts?: { covered_area: number | null; ended: EndedPart[]; ended_before: EndedPart[] } | undefined
}

export interface CropChange<C> {
  crop?: C | undefined
  days?: Days | undefined
  /**
   * Other crops of the field, with the end that each is to have: none for what grows on, and one before its first day for what
   * never stands there by itself.
   */
  ends: CropEnd<C>[]
  /**
   * Clover and grass that stand under it, with the days that each is to have behind it, or without it; none for what is
   * ploughed by then.
   */
  under?: { crop: C; days: Days | undefined }[]
}

/**
 * The change that ends a crop, with the end that somebody saw when he was asked about it. Of a crop that has gone on with its land
 * he saw the end that it has there. Its own record says another, so the two aren't compared.
 */
export const endedCrop = ({ crop, valid_to, parts }: CropEnd<FieldCrop>) => ({
  _id: crop._id,
  valid_to: valid_to ?? null,
  ...parts,
  ...(!crop.passed_on && { before: { valid_to: crop.valid_to } }),
})

/** The last day of a crop once another one has these days. */
const lastDayBeside = (crop: Recorded, sowing: Sowing | undefined, days: Days | undefined): Date | undefined =>
  sowing && days && !days.isBeside && !tookPart(crop, sowing) && overlaps(crop, days)
    ? lastDayBefore(days.valid_from, crop)
    : crop.valid_to

/** Whether a crop is ripe by a day: what is sown there then follows its harvest. */
const isRipe = (crop: Recorded, day: Date): boolean =>
  isAnnual({ cropId: crop.crop_id }) && dayOf(day) >= ripeIn(yearIn(ripeFrom(entered(crop))), { cropId: crop.crop_id })

/**
 * The crop that ends where something was sown on a part of the field, as it would on all of that, with the share that it has until
 * then: rape that has frozen there, or clover that was ploughed. None where the land had been left bare, or nobody knows which of
 * several crops it was.
 */
export function cropMakingWay<C extends Recorded & { goneSince?: number }>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): [crop: C, share: number] | undefined {
  const { day, share = 1 } = sowing
  // of rape that was harvested on the rest in summer, or clover that was cut there, nobody says that it had stayed here
  function before(crop: C) {
    const later = harvests.filter(harvest => harvest.to_date > day && isNamedBy(harvest, entered(crop)))
    const shares = later.map(({ share: part = 1 }) => part)
    const reaped = isAnnual({ cropId: crop.crop_id })
      ? shares.reduce((sum, part) => sum + part, 0)
      : Math.max(0, ...shares)
    return fitBeside(reaped + share) ? harvests.filter(harvest => !later.includes(harvest)) : harvests
  }
  const there = recorded.flatMap(crop => {
    if (!overlaps(crop, { valid_from: startOfDay(day), valid_to: day }) || isRipe(crop, day)) return []
    const fate = fateOf(crop, { ...sowing, share: undefined }, before(crop))
    return fate === 'makes way' || fate === 'may be there' ? { crop, fate } : []
  })
  const onParts = there.reduce((sum, { crop }) => sum + (crop.share ?? 0), 0)
  const landOf = (crop: C) => crop.share ?? Math.max(0, 1 - onParts)
  const sown = there.reduce(
    (sum, { crop }) => sum + Math.min(landOf(crop) + (crop.goneSince ?? 0), crop.sownShare ?? 1),
    0,
  )
  if (1 - sown > share / 2) return undefined
  const making = there.flatMap(({ crop, fate }): [C, number][] => (fate === 'makes way' ? [[crop, landOf(crop)]] : []))
  // who sows peas beside the barley of this spring has them where more of the rape has frozen
  const season = instantAt(yearOf(day), isBeforeSummer(day) ? 1 : 7)
  const older = making.filter(([crop]) => begunOn(crop) <= season)
  const former = older.length ? older : making
  // of clover and a little wheat only the clover had as much, though tracks that overlap tell somewhat more hectares
  const large = former.filter(([, land]) => land > share - 2 * TRACE)
  const [[found] = [], ...others] = large.length === 1 ? large : ofHectares(former, share)
  return found && !others.length ? [found, landOf(found)] : undefined
}

/** Whether others have been sown by now where a crop was, or was only planned, each on a part, until nothing was left for it. */
function hasNoLandLeft(
  crop: Recorded,
  sowing: Sowing,
  recorded: readonly Recorded[],
  harvests: readonly Reaping[],
): boolean {
  const sown = recorded.flatMap(other => {
    const share = other.share ?? other.sownShare
    return other.sown && share ? [{ ...other, day: other.sown, share }] : []
  })
  const begun = begunOn(crop)
  const summer = instantAt(yearOf(leavesField(begun, crop.crop_name)), 7)
  // what was sown after its harvest has its land too, but has taken none of it
  const tookLand = ({ day, share, ...other }: Sowing) =>
    isForYear(crop, { day, ...other }) ||
    (day < summer && daysBetween(begun, day) > SOWN_TOGETHER && mayBeInto(day, share, begun, crop.sownShare))
  const beside = sown.filter(tookLand)
  const hasRoom = haveRoom(crop.sownShare, [...beside, { ...crop, sownShare: sowing.share }])
  const hasGone = !hasRoom && tookLand(sowing) && isAnnual({ cropId: crop.crop_id }) && !goesOn(crop, sowing)
  return hasGone && isReplaced(crop, sowing, harvests, beside)
}

/** What a field has once a sown crop is recorded for these days. */
export const withSown = <C extends Recorded>(recorded: readonly C[], sowing: Sowing, days: Days) => [
  ...recorded.map(crop => ({ ...crop, valid_to: lastDayBeside(crop, sowing, days) })),
  { ...sowing, ...days, sown: sowing.day },
]

/**
 * Clover and grass are recorded behind the crop that they stand under, whichever was written down first: as if they were sown
 * into that now. Nothing where none stands there, or nobody knows what became of it.
 */
function daysAboveClover<C extends Recorded>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): Required<Pick<CropChange<C>, 'days' | 'under'>> | undefined {
  const clover = recorded.filter(crop => growsUnder(crop, sowing))
  const others = recorded.filter(crop => !clover.includes(crop))
  const days = clover.length ? daysOfSown(sowing, others, harvests) : undefined
  if (!days) return undefined
  const there = withSown(others, sowing, days)
  const under = clover.flatMap(crop => {
    const { valid_to } = crop
    const day = new Date(Math.max(+begunOn(crop), +sowing.day))
    const { valid_from } = daysOfSown({ ...crop, day }, there, harvests) ?? {}
    if (valid_from) return !valid_to || valid_to > valid_from ? { crop, days: { valid_from, valid_to } } : []
    return valid_to && yearOf(valid_to) === yearOf(day) ? { crop, days: undefined } : []
  })
  if (under.length < clover.length) return undefined
  const begins = Math.min(...under.map(each => +(each.days?.valid_from ?? Infinity)))
  const valid_to = begins < Infinity ? lastDayBefore(new Date(begins), { ...sowing, ...days }) : days.valid_to
  return { days: { ...days, valid_to }, under }
}

/** Clover and grass that were recorded behind a crop have their days from the sowing on where that crop never stood. */
function daysWithout<C extends Recorded>(
  cover: Recorded,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): Required<CropChange<C>>['under'] {
  return recorded.flatMap(crop => {
    const { crop_id, sown, valid_to } = crop
    const isUnder = !!sown && overlaps(cover, { valid_from: sown, valid_to: addDays(sown, SOWN_TOGETHER) })
    if (!isUnder || !isCloverOrGrass(crop_id) || isOfGroup(crop)) return []
    const others = recorded.filter(other => other !== crop)
    const { valid_from = crop.valid_from } = daysOfSown({ ...crop, day: sown }, others, harvests) ?? {}
    return valid_from < crop.valid_from ? { crop, days: { valid_from, valid_to } } : []
  })
}

const earlierOf = (one: Date, other: Date): Date => (one < other ? one : other)

/**
 * What a field's crops need once a sowing is put right: days for a crop that is still to be recorded, other days for the
 * one that the sowing had founded, or none for one that was never sown there.
 */
export function correctedCrop<C extends Recorded>(
  before: Sowing | undefined,
  after: Sowing | undefined,
  recorded: readonly C[],
  harvests: readonly Reaping[] = [],
): CropChange<C> | undefined {
  // the crop was recorded on a part of the field, and more of that is sown by now
  const enlarged = !before && after ? recordedOnLess(after, recorded) : undefined
  const isGone = !!before && before.crop_id !== after?.crop_id
  const founded = before && (foundedBy(before, recorded) ?? (isGone ? foundedEarlier(before, recorded) : undefined))
  const crop = enlarged ?? founded
  const others = recorded.filter(other => other !== crop)
  // the sowing is judged anew, on the field as it would be without its crop
  const withoutCrop = crop ? others.map(other => withoutNext(other, crop, others)) : others
  const sowing = enlarged && after ? { ...after, day: earlierOf(enlarged.valid_from, after.day) } : after
  const { days: own, under }: DaysWithClover<C> = sowing ? daysWithClover(sowing, withoutCrop, harvests) : { under: [] }
  // what came with a field that was joined is recorded since then, though it was sown before
  const since = (enlarged ?? (crop?.begun && crop))?.valid_from
  const days = own && since && own.valid_from < since ? { ...own, valid_from: since } : own
  if (after ? !days : !crop) return undefined

  const clover = crop && !after ? daysWithout(crop, withoutCrop, harvests) : under
  const moved = clover.filter(each => dayOf(each.crop.valid_from) !== dayOf(each.days?.valid_from))
  const lasting = crop && days && after ? withEndPutRight(days, crop, before ?? after) : days
  function endOf(other: C): Date | undefined {
    // clover and grass under the crop have days of their own
    if (under.some(each => each.crop === other)) return other.valid_to
    // where somebody has ended the crop early, what he recorded behind it is no plan that was given up for it
    if (lasting && !overlaps(other, lasting)) return other.valid_to
    const isGone = !!days?.isBeside && !!sowing && hasNoLandLeft(other, sowing, withoutCrop, harvests)
    return isGone ? lastDayBefore(days.valid_from, other) : lastDayBeside(other, sowing, days)
  }
  return {
    crop,
    days: lasting,
    ends: others.flatMap((other, i) => {
      const valid_to = endOf(withoutCrop[i]!)
      return dayOf(valid_to) === dayOf(other.valid_to) ? [] : { crop: other, valid_to }
    }),
    ...(moved.length && { under: moved }),
  }
}

interface DaysWithClover<C> {
  days?: Days | undefined
  under: NonNullable<CropChange<C>['under']>
}

/** The days of a sown crop, and those of the clover and grass that stand under it, if any do. */
const daysWithClover = <C extends Recorded>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): DaysWithClover<C> =>
  daysAboveClover(sowing, recorded, harvests) ?? { days: daysOfSown(sowing, recorded, harvests), under: [] }

/** The days of a sown crop, up to the end that somebody has put right since `sowing` had founded it. */
function withEndPutRight(days: Days, { valid_to }: Recorded, { day, crop_name }: Sowing): Days {
  const isUsual = !valid_to || dayOf(valid_to) === dayOf(leavesField(day, crop_name))
  return isUsual || valid_to <= days.valid_from ? days : { ...days, valid_to }
}
