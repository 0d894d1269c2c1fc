// Clover and grass that are sown under another crop are recorded behind that.

import { yearOf } from '../../core/data/clock.ts'
import { addDays, startOfDay } from '../../core/data/dates.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import { areBeside, haveLandOf } from '../../crops/data/sharedField.ts'
import type { Reaping } from '../../crops/data/whoseHarvest.ts'
import { isCloverOrGrass, staysForYears } from '../../crops/data/enteredCrops.ts'
import { isBeforeSummer, standsOverWinter } from '../../crops/data/season.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import { type Days, daysOfSown, lastDayBefore, withSown } from './daysOfSown.ts'
import { begunOn, leavesField, type Recorded, SOWN_TOGETHER, type Sowing } from './fateOfCrop.ts'

/** Clover or grass that was recorded, with the days that it is to have from now on; none for what is ploughed by then. */
export interface MovedClover<C> {
  crop: C
  days: Days | undefined
}
export interface DaysWithClover<C> {
  days?: Days | undefined
  under: MovedClover<C>[]
}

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
  return isCover && isOfHarvest && isThere && isBelow && staysForYears(crop.crop_id)
}

/**
 * Clover and grass are recorded behind the crop that they stand under, whichever was written down first: as if they were sown
 * into that now. Nothing where none stands there, or nobody knows what became of it.
 */
function daysAboveClover<C extends Recorded>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): DaysWithClover<C> | undefined {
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
export function daysWithout<C extends Recorded>(
  cover: Recorded,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): MovedClover<C>[] {
  return recorded.flatMap(crop => {
    const { crop_id, sown, valid_to } = crop
    const isUnder = !!sown && overlaps(cover, { valid_from: sown, valid_to: addDays(sown, SOWN_TOGETHER) })
    if (!isUnder || !isCloverOrGrass(crop_id)) return []
    const others = recorded.filter(other => other !== crop)
    const { valid_from = crop.valid_from } = daysOfSown({ ...crop, day: sown }, others, harvests) ?? {}
    return valid_from < crop.valid_from ? { crop, days: { valid_from, valid_to } } : []
  })
}

/** The days of a sown crop, and those of the clover and grass that stand under it, if any do. */
export const daysWithClover = <C extends Recorded>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): DaysWithClover<C> =>
  daysAboveClover(sowing, recorded, harvests) ?? { days: daysOfSown(sowing, recorded, harvests), under: [] }
