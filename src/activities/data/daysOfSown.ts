// For which days a sown crop is to be recorded on its field. Crops on a part of it stand beside each other.

import { yearOf } from '../../core/data/clock.ts'
import { addDays, dayOf, daysBetween, endOfDay, localInstant, startOfDay } from '../../core/data/dates.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import { endBefore } from '../../crops/data/clashes.ts'
import { lastDayOf } from '../../crops/data/cropEnds.ts'
import { fitBeside, restOf, sumOfShares } from '../../crops/data/sharedField.ts'
import { entered, type Reaping } from '../../crops/data/whoseHarvest.ts'
import { isCloverOrGrass, staysForYears } from '../../crops/data/enteredCrops.ts'
import { ALWAYS } from '../../crops/data/harvests.ts'
import { isBeforeSummer } from '../../crops/data/season.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import {
  areOnWhole,
  type Fate,
  fateOf,
  goesOn,
  isAfter,
  isForYear,
  leavesField,
  type Recorded,
  SOWN_TOGETHER,
  type Sowing,
  tookPart,
} from './fateOfCrop.ts'

export interface Days {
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

/** Until when what else is recorded on its field matters to a sowing: clover makes way for it at any time. */
export const mattersUntil = ({ day, crop_id, crop_name }: Sowing): Date =>
  staysForYears(crop_id) ? localInstant(ALWAYS.to) : leavesField(day, crop_name)

type Span = Pick<Recorded, 'valid_from' | 'valid_to'>
export const isOfDays = (crop: Span, days: Span): boolean =>
  dayOf(crop.valid_from) === dayOf(days.valid_from) && dayOf(crop.valid_to) === dayOf(days.valid_to)

/** What is recorded on a field from the day of a sowing until its crop leaves. */
export const heldDuring = <C extends Recorded>({ day, crop_name }: Sowing, recorded: readonly C[]): C[] =>
  recorded.filter(crop => overlaps(crop, { valid_from: startOfDay(day), valid_to: leavesField(day, crop_name) }))

/** The last day of a sown crop: it makes way for what begins later. Clover and grass stand until then. */
export function lastDayOfSown(sowing: Sowing, recorded: readonly Recorded[]): Date | undefined {
  const next = recorded.filter(crop => isAfter(crop, sowing))
  const ends = next.map(({ valid_from }) => +endOfDay(addDays(valid_from, -1)))
  if (!staysForYears(sowing.crop_id)) ends.push(+leavesField(sowing.day, sowing.crop_name))
  return ends.length ? new Date(Math.min(...ends)) : undefined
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

/** From when on a crop has left the field to what was sown there; clover has grown under it, and follows the harvest. */
function freeAfter(crop: Recorded, sowing: Sowing): number {
  const isFollowed = isCloverOrGrass(sowing.crop_id) && !goesOn(crop, sowing)
  const last = isFollowed ? lastDayOf(entered(crop), [], []) : dayOf(crop.valid_to)
  return last ? +startOfDay(addDays(localInstant(last), 1)) : Infinity
}

/** The days of a sown crop that is recorded behind those `inTheWay`, if they leave it any. */
export function daysBehind(
  sowing: Sowing,
  inTheWay: readonly Recorded[],
  recorded: readonly Recorded[],
): Days | undefined {
  const valid_to = lastDayOfSown(sowing, recorded)
  const begins = Math.max(+startOfDay(sowing.day), ...inTheWay.map(crop => freeAfter(crop, sowing)))
  if (begins === Infinity) return undefined
  const valid_from = new Date(begins)
  const isLong = !valid_to || daysBetween(valid_from, valid_to) >= SOWN_TOGETHER
  const isGone = !!valid_to && isPloughedIn({ ...sowing, sown: sowing.day, valid_from }, valid_to)
  return isLong && !isGone ? { valid_from, valid_to } : undefined
}

/** Whether crops that were sown on parts of a field fit there beside one on so much of it. */
export const haveRoom = (share: number | undefined, others: readonly Recorded[]): boolean =>
  !others.length || fitBeside(others.reduce((sum, { sownShare = 1 }) => sum + sownShare, share ?? 1))

/**
 * The days of a crop that was sown on a `share` of the field, with what `later` ones have left of it; where that is nothing it ends
 * before them.
 */
function daysWithLater(days: Days, share: number, later: readonly Recorded[]): Days | undefined {
  const parts = later.map(({ valid_from, sownShare = 1 }): [Date, number] => [
    endOfDay(addDays(valid_from, -1)),
    sownShare,
  ])
  const left = restOf(parts)
  const valid_to = new Date(Math.min(...parts.map(([day]) => +day)))
  if (!left) return valid_to > days.valid_from ? { ...days, valid_to } : undefined
  // the later ones may have been sown beside it too, and have only so much of each hectare from it
  const fromIt = Math.max(0, share - left) / sumOfShares(parts)
  return { ...days, left, ended: parts.map(([valid_to, part]) => ({ valid_to, share: part * fromIt })) }
}

/**
 * How long a sown crop is to be recorded on its field, by the fate of what is recorded there:
 *
 *   is that, holds the field   nothing is recorded
 *   comes next                 the sown crop ends before it
 *   is gone, makes way         the sown crop begins on its day, and the other one ends
 *   leaves by winter           it may still be harvested: it goes on as it is recorded, and the sown crop begins behind it
 *   may be there               the same, also for what would make way: a crop that is in no book at all would be worse. What is sown on
 *                              a part of the field grows beside it
 */
export function daysOfSown(
  sowing: Sowing,
  recorded: readonly Recorded[],
  harvests: readonly Reaping[] = [],
): Days | undefined {
  const laterOnParts = recorded.filter(crop => tookPart(crop, sowing))
  if (!haveRoom(sowing.share, laterOnParts)) {
    const others = recorded.filter(crop => !laterOnParts.includes(crop))
    const days = daysOfSown(sowing, others, harvests)
    return days && daysWithLater(days, sowing.share ?? 1, laterOnParts)
  }
  const held = heldDuring(sowing, recorded).map(crop => ({ crop, fate: fateOf(crop, sowing, harvests) }))
  const those = (...fates: Fate[]) => held.flatMap(({ crop, fate }) => (fates.includes(fate) ? crop : []))
  if (those('is that', 'holds the field').length) return undefined
  const mayBeThere = those('may be there').length > 0
  const isBeside = mayBeThere && !areOnWhole([sowing]) && !isCloverOrGrass(sowing.crop_id)
  const inTheWay = mayBeThere ? those('may be there', 'leaves by winter', 'makes way') : those('leaves by winter')
  const days = isBeside
    ? { valid_from: startOfDay(sowing.day), valid_to: lastDayOfSown(sowing, recorded), isBeside }
    : daysBehind(sowing, inTheWay, recorded)
  const former = held.flatMap(({ crop, fate }) => (fate === 'comes next' ? [] : crop))
  return days && sinceLandIsOwn(days, sowing, former)
}

/**
 * Rape has frozen on a part of a field, barley is sown there, and only then that part becomes a field of its own, with the rape, as
 * nobody has written down the barley yet. The rape stays on record there for that day, and the barley follows it.
 */
function sinceLandIsOwn(days: Days, sowing: Sowing, former: readonly Recorded[]): Days {
  const begins = former.flatMap(crop => {
    const { since } = crop
    if (!since || goesOn(crop, sowing)) return []
    const last = lastDayBefore(days.valid_from, crop)
    return +startOfDay(last < since ? since : addDays(last, 1))
  })
  return { ...days, valid_from: new Date(Math.max(+days.valid_from, ...begins)) }
}

/** Days after the first one of a planned crop in which something else may be sown in place of that. */
const PLAN_DAYS = 30

/** Whether a crop was entered before its first day, and then something else was sown: nobody has told of its own sowing. */
const wasOnlyPlanned = ({ sown, created, valid_from }: Recorded, begins: Date): boolean =>
  !sown && !!created && created < valid_from && daysBetween(valid_from, begins) < PLAN_DAYS

/** The last day of a crop that ends for another one, on what its land is by now. */
export function lastDayBefore(begins: Date, crop: Recorded): Date {
  if (crop.valid_from >= begins) return endOfDay(addDays(begins, -1))
  // what was sown in place of a plan leaves no crop behind that never grew
  const isPlan = isForYear(crop, { day: begins }) || wasOnlyPlanned(crop, begins)
  const wasPlan = isAnnual({ cropId: crop.crop_id }) && isPlan
  if (wasPlan || isPloughedIn(crop, begins)) return endOfDay(addDays(crop.valid_from, -1))
  const end = endBefore(crop, begins)
  return endOfDay(crop.since && crop.since > end ? crop.since : end)
}

/** The last day of a crop once another one has these days. Last year's rape ends for the next one, also where that is sown beside it. */
export function lastDayBeside(crop: Recorded, sowing: Sowing | undefined, days: Days | undefined): Date | undefined {
  if (!sowing || !days || !overlaps(crop, days) || tookPart(crop, sowing)) return crop.valid_to
  return days.isBeside && crop.crop_id !== sowing.crop_id ? crop.valid_to : lastDayBefore(days.valid_from, crop)
}

/** What a field has once a sown crop is recorded for these days. */
export const withSown = <C extends Recorded>(recorded: readonly C[], sowing: Sowing, days: Days) => [
  ...recorded.map(crop => ({ ...crop, valid_to: lastDayBeside(crop, sowing, days) })),
  { ...sowing, ...days, sown: sowing.day },
]
