import type { FieldCrop } from './cropRecords.ts'

type Grown = Pick<FieldCrop, 'crop_id' | 'valid_from' | 'valid_to' | 'passed_on'>

const goesOnAs = (crop: Grown, next: Grown) =>
  !!crop.passed_on && next.crop_id === crop.crop_id && Number(next.valid_from) === Number(crop.valid_to)

/** Each crop once: one that grew on through a division has a record on the former field and one on the part. */
export const eachOnce = <C extends Grown>(crops: readonly C[]): C[] =>
  crops.filter(crop => !crops.some(next => goesOnAs(crop, next)))

/** The record of a crop's beginning, be it on the former field. */
export function beginningOf<C extends Grown>(crop: C, crops: readonly C[]): C {
  const before = crops.find(one => one.valid_from < crop.valid_from && goesOnAs(one, crop))
  return before ? beginningOf(before, crops) : crop
}

export const begunOn = (crop: Grown, crops: readonly Grown[]): Date => beginningOf(crop, crops).valid_from
