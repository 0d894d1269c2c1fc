import { yearOf } from '../../core/data/clock.ts'
import type { FieldCrop } from './cropRecords.ts'
import { overlaps } from './cropOverlaps.ts'
import { type Division, ownPart, type Plot } from './hangsOnField.ts'
import { mayBeOtherLand } from './sizeChange.ts'

// Crops side by side on a field that is divided, and on its parts.

type Beside = Pick<FieldCrop, '_id' | 'valid_from' | 'valid_to' | 'covered_area'>

/** Whether two crops are on a field at once. Barley is on record until December, also where rape was sown after it. */
function areTogether(one: Beside, other: Beside): boolean {
  const isNext = !!one.valid_to && !!other.valid_to && yearOf(one.valid_to) !== yearOf(other.valid_to)
  return one !== other && !isNext && overlaps(one, other)
}

/**
 * The parts that crops have for themselves, by the ids of the crops. One that finds none would be left without land beside the
 * others, so then there are none at all.
 */
export function partsOfCrops(crops: readonly Beside[], division: Division): ReadonlyMap<string, Plot> {
  const { size = 0 } = division.field
  const beside = crops.filter(({ covered_area }) => covered_area && mayBeOtherLand(covered_area, size))
  const found = beside.flatMap(crop => {
    const part = ownPart(crop.covered_area, division)
    return part ? [{ crop, part }] : []
  })
  const isShared = found.some(one => found.some(other => other.part === one.part && areTogether(one.crop, other.crop)))
  return new Map(found.length < beside.length || isShared ? [] : found.map(({ crop, part }) => [crop._id, part]))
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
