// Which crops are gone with a year's harvest, and what their entries tell of it.
import { yearOf } from '../../core/data/clock.ts'
import { type Day, dayOf, endOfDay } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { countsFrom } from '../../fields/data/cropReports.ts'
import { yearIn } from './harvests.ts'
import { usualEnd } from './season.ts'

interface Kind {
  cropId: string
}

/**
 * Cereals, peas, rape, poppy, mustard, flax and green manures: what is sown by spring has left the land by autumn. Not so
 * maize, beet, potatoes, sunflowers, soya or vegetables. What is in neither list stays for years.
 */
const reapedInSummer = new Set(
  (
    '69 70 71 96 97 98 100 101 104 105 106 107 108 109 110 111 112 113 114 250 252 253 254 255 256 257 259 260 261 366 ' +
    '367 417 423 449'
  ).split(' '),
)
const reapedInAutumn = new Set(
  (
    '1 2 3 4 5 10 18 50 68 99 102 103 147 154 167 192 204 249 251 258 262 263 264 352 353 354 355 356 357 358 359 363 ' +
    '364 369 370 371 375 376 377 380 381 382 383 384 385 386 388 389 390 391 392 393 394 395 397 402 411 412 413 414 ' +
    '416 419 420 421 430 432 433 434 444 445 465 472'
  ).split(' '),
)
export const isAnnual = ({ cropId }: Kind): boolean => reapedInSummer.has(cropId) || reapedInAutumn.has(cropId)

/** The end of an entry. An annual crop that was given none is gone with its harvest, and what stays for years has none. */
export const endOfEntry = ({
  crop_id,
  crop_name,
  valid_from,
  valid_to,
}: Pick<FieldCrop, 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to'>): Date | undefined =>
  valid_to ?? (isAnnual({ cropId: crop_id }) ? endOfDay(usualEnd(valid_from, crop_name)) : undefined)

/** Some clover is annual too, and is mown again and again. */
export const isSownAnew = (crop: Kind & { isMown?: boolean }): boolean => isAnnual(crop) && !crop.isMown

export const isReapedInSummer = ({ cropId }: Kind): boolean => reapedInSummer.has(cropId)
/** Whether it is still in the ground when winter crops are entered for the next year. */
export const isReapedInAutumn = ({ cropId }: Kind): boolean => reapedInAutumn.has(cropId)

/** When it is nearly ripe in the year of its harvest. */
export const ripeIn = (year: number, crop: Kind): Day => `${year}-${isReapedInSummer(crop) ? '07-01' : '09-01'}`

/** By when it has left the land in the year of its harvest, where nobody has written that down. */
export const leavesBy = (year: number, crop: Kind): Day => `${year}-${isReapedInSummer(crop) ? '08-31' : '12-31'}`

/** Nothing is ripe before this day of a year: what is harvested then has waited for frost. */
const FIRST_RIPE = '04-01'
/** The year whose harvest was brought in on that day. */
export const yearReaped = (day: Day): number => yearIn(day) - (day.slice(5) < FIRST_RIPE ? 1 : 0)

/**
 * The year of the last harvest that a crop was there for, by the end of its entry. Much wheat is entered until the next crop is
 * sown in spring: that was harvested in the summer before.
 */
export const lastHarvestBy = (end: Day): number => yearIn(end) - (end.slice(5) < '07-01' ? 1 : 0)

/** Whether an annual crop that was entered until a day, or is to end on it, was harvested in an earlier year than this one. */
export const wasHarvestedBefore = (
  year: number,
  crop: Pick<FieldCrop, 'crop_id'> & Parameters<typeof countsFrom>[0],
  end = crop.valid_to,
): boolean =>
  isAnnual({ cropId: crop.crop_id }) && yearOf(countsFrom(crop)) < year && !!end && lastHarvestBy(dayOf(end)) < year
