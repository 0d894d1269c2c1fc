import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { isAnnual, ripeIn } from '../../crops/data/annualCrops.ts'
import type { FieldCrop } from './cropRecords.ts'
import { overlaps } from './cropOverlaps.ts'
import { type Division, type Plot } from './hangsOnField.ts'
import { ownPart, partsSown } from './ownPart.ts'
import { mayBeOtherLand } from './sizeChange.ts'

// Crops side by side on a field that is divided, and on its parts.

type Beside = Pick<FieldCrop, '_id' | 'valid_from' | 'valid_to' | 'covered_area'> & { crop_id?: string | undefined }

/**
 * Whether two crops are on a field at once. Barley is on record until December, also where mustard or rape was sown after it: what
 * begins once another one is ripe comes next.
 */
export function areTogether(one: Beside, other: Beside): boolean {
  function isAfter(next: Beside, { valid_to, crop_id }: Beside): boolean {
    const year = valid_to && yearOf(valid_to)
    if (!year) return false
    const isNextYears = next.valid_from >= instantAt(year, 7) && !(next.valid_to && yearOf(next.valid_to) === year)
    const crop = { cropId: crop_id ?? '' }
    return isNextYears || (isAnnual(crop) && dayOf(next.valid_from) >= ripeIn(year, crop))
  }
  return one !== other && !isAfter(one, other) && !isAfter(other, one) && overlaps(one, other)
}

/**
 * The parts that crops have for themselves, by the ids of the crops. One that finds none would be left without land beside the
 * others, so then those have none either. What was entered for all of the field `had` some of it.
 */
export function partsOfCrops(
  crops: readonly Beside[],
  division: Division,
  had: (crop: Beside) => number | undefined = crop => crop.covered_area,
): ReadonlyMap<string, readonly Plot[]> {
  const { size = 0 } = division.field
  const beside = crops.filter(crop => mayBeOtherLand(had(crop) || size, size))
  const own = new Map(
    beside.map(crop => {
      const parts = crop.covered_area ? [ownPart(had(crop), division) ?? []].flat() : partsSown(had(crop), division)
      return [crop, parts]
    }),
  )
  const isShared = (crop: Beside) =>
    beside.some(other => areTogether(crop, other) && own.get(crop)!.some(part => own.get(other)!.includes(part)))
  for (let without = beside.filter(crop => !own.get(crop)!.length || isShared(crop)); without.length;) {
    for (const crop of without) own.delete(crop)
    without = [...own.keys()].filter(crop => without.some(other => areTogether(crop, other)))
  }
  return new Map([...own].map(([{ _id }, parts]) => [_id, parts]))
}

const hectaresOf = (crops: readonly Beside[]) => crops.reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)

/** How many hectares these crops have at an instant. Of a field's many crops each asks for the same ones. */
export function hectaresAt(crops: readonly Beside[]): (instant: Date) => number {
  const known = new Map<number, number>()
  return instant => {
    const time = Number(instant)
    const there = () => crops.filter(crop => overlaps(crop, { valid_from: instant, valid_to: instant }))
    if (!known.has(time)) known.set(time, hectaresOf(there()))
    return known.get(time)!
  }
}

/** The most hectares that these crops have at one time while another grows: when one of them begins, or that does. */
function mostDuring(
  { valid_from, valid_to }: Beside,
  crops: readonly Beside[],
  hectaresThen = hectaresAt(crops),
): number {
  const there = crops.filter(crop => overlaps(crop, { valid_from, valid_to }))
  const begun = there.map(crop => (crop.valid_from > valid_from ? crop.valid_from : valid_from))
  return Math.max(0, ...begun.map(hectaresThen))
}

/** The hectares of a field that others leave to a crop while it grows. */
export const roomBeside = (crop: Beside, others: readonly Beside[], size: number): number =>
  Math.max(0, size - mostDuring(crop, others))

/** Whether a crop and those beside it have all of a field of so many hectares. */
export const haveAll = (
  crop: Beside,
  crops: readonly Beside[],
  size: number,
  hectaresThen?: (instant: Date) => number,
): boolean => !mayBeOtherLand(size, mostDuring(crop, crops, hectaresThen))

/**
 * What the others of a field have, by their ids, once one of them was deleted: its land too, each in proportion, as far as
 * there is room beside what comes later.
 */
export function withLandOf(gone: Beside, others: readonly Beside[], size: number): ReadonlyMap<string, number> {
  const left = mostDuring(gone, others)
  const growth = (left + hectaresOf([gone])) / left
  return new Map(
    others
      .filter(crop => overlaps(crop, gone))
      .map(crop => [crop._id, hectaresOf([crop]) * Math.min(growth, size / mostDuring(crop, others))]),
  )
}
