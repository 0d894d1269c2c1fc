// What a field's crops need once a sowing is written down, put right or taken back.

import { instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, dayOf, daysBetween } from '../../core/data/dates.ts'
import { isAnnual, isReapedInSummer } from '../../crops/data/annualCrops.ts'
import { areBeside, haveLandOf } from '../../crops/data/sharedField.ts'
import type { Reaping } from '../../crops/data/whoseHarvest.ts'
import { staysForYears } from '../../crops/data/enteredCrops.ts'
import { autumnBefore, isBeforeSummer, isWinterCrop } from '../../crops/data/season.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { EndedPart } from '../../fields/data/endedParts.ts'
import { type DaysWithClover, daysWithClover, daysWithout, type MovedClover } from './cloverUnder.ts'
import {
  type Days,
  daysBehind,
  daysOfSown,
  haveRoom,
  heldDuring,
  isOfDays,
  lastDayBefore,
  lastDayBeside,
  lastDayOfSown,
} from './daysOfSown.ts'
import {
  areOnWhole,
  begunOn,
  goesOn,
  isForHarvestOf,
  isForYear,
  isLater,
  isReplaced,
  leavesField,
  mayBeInto,
  type Recorded,
  SOWN_TOGETHER,
  type Sowing,
} from './fateOfCrop.ts'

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
  /** Clover and grass that stand under it, and are recorded behind it, or from their own sowing on without it. */
  under?: MovedClover<C>[]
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

/** Whether it is sown after a harvest and gone by winter: then it has none of its own, as mustard and phacelia. */
export const isIntercrop = ({ day, crop_id, crop_name }: Sowing): boolean =>
  !isBeforeSummer(day) && isReapedInSummer({ cropId: crop_id }) && yearOf(leavesField(day, crop_name)) === yearOf(day)

/** The crop that was recorded with a sowing: it begins on the same day, or lasts just as it would have been recorded. */
function foundedBy<C extends Recorded>(sowing: Sowing, recorded: readonly C[]): C | undefined {
  return recorded.find(crop => {
    if (crop.crop_id !== sowing.crop_id) return false
    if (dayOf(crop.begun ?? crop.valid_from) === dayOf(sowing.day)) return true
    const others = recorded.filter(other => other !== crop)
    const usual = [daysOfSown(sowing, others), daysBehind(sowing, heldDuring(sowing, others), others)]
    return usual.some(days => !!days && isOfDays(crop, days))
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
  return sowing.share
    ? there.find(crop => crop.crop_id === sowing.crop_id && isForHarvestOf(crop, sowing) && isOnLess(crop))
    : undefined
}

/** A crop as it was before it ended, unripe, for one that was sown in its place. */
function withoutNext<C extends Recorded>(crop: C, next: Recorded, others: readonly Recorded[]): C {
  const isEndedForIt = dayOf(crop.valid_to) === dayOf(addDays(next.valid_from, -1))
  if (!isEndedForIt) return crop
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

const earlierOf = (one: Date, other: Date): Date => (one < other ? one : other)

/** The days of a sown crop, up to the end that somebody has put right since `sowing` had founded it. */
function withEndPutRight(days: Days, { valid_to }: Recorded, { day, crop_name }: Sowing): Days {
  const isUsual = !valid_to || dayOf(valid_to) === dayOf(leavesField(day, crop_name))
  return isUsual || valid_to <= days.valid_from ? days : { ...days, valid_to }
}

/** The crop that is recorded for a sowing which is put right or taken back. */
function cropOf<C extends Recorded>(before: Sowing, after: Sowing | undefined, recorded: readonly C[]): C | undefined {
  const isGone = before.crop_id !== after?.crop_id
  return foundedBy(before, recorded) ?? (isGone ? foundedEarlier(before, recorded) : undefined)
}

/**
 * What came with a field that was joined is recorded since then, though it was sown before, and though others make way on that day.
 * So is a crop of which more is sown by now.
 */
const sinceRecorded = (days: Days, { valid_from }: Recorded): Days =>
  days.valid_from <= addDays(valid_from, 1) ? { ...days, valid_from } : days

/**
 * What a field's crops need once a sowing is put right: days for a crop that is still to be recorded, other days for the
 * one that the sowing had founded, or none for one that was never sown there. The sowing is judged anew, on the field as it would
 * be without its crop.
 */
export function correctedCrop<C extends Recorded>(
  before: Sowing | undefined,
  after: Sowing | undefined,
  recorded: readonly C[],
  harvests: readonly Reaping[] = [],
): CropChange<C> | undefined {
  // the crop was recorded on a part of the field, and more of that is sown by now
  const enlarged = !before && after ? recordedOnLess(after, recorded) : undefined
  const crop = before ? cropOf(before, after, recorded) : enlarged
  const others = recorded.filter(other => other !== crop)
  const withoutCrop = crop ? others.map(other => withoutNext(other, crop, others)) : others

  const sowing = enlarged && after ? { ...after, day: earlierOf(enlarged.valid_from, after.day) } : after
  const judged: DaysWithClover<C> = sowing ? daysWithClover(sowing, withoutCrop, harvests) : { under: [] }
  const keepsBegin = !!enlarged || !!crop?.begun
  const days = judged.days && crop && keepsBegin ? sinceRecorded(judged.days, crop) : judged.days
  if (after ? !days : !crop) return undefined

  const clover = crop && !after ? daysWithout(crop, withoutCrop, harvests) : judged.under
  const movedClover = clover.filter(each => dayOf(each.crop.valid_from) !== dayOf(each.days?.valid_from))
  const lasting = crop && days && after ? withEndPutRight(days, crop, before ?? after) : days
  function endOf(other: C): Date | undefined {
    // clover and grass under the crop have days of their own
    if (judged.under.some(each => each.crop === other)) return other.valid_to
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
    ...(movedClover.length && { under: movedClover }),
  }
}
