import type { FieldCrop } from './cropRecords.ts'

type Grown = Pick<FieldCrop, 'crop_id' | 'valid_from' | 'valid_to' | 'passed_on'>

const goesOnAs = (crop: Grown, next: Grown) =>
  !!crop.passed_on && next.crop_id === crop.crop_id && Number(next.valid_from) === Number(crop.valid_to)

/** Each crop once: one that grew on through a division has a record on the former field and one on the part. */
export const eachOnce = <C extends Grown>(crops: readonly C[]): C[] =>
  crops.filter(crop => !crops.some(next => goesOnAs(crop, next)))

/** When a crop began, be it on the former field. */
export function begunOn(crop: Grown, crops: readonly Grown[]): Date {
  const before = crops.find(one => one.valid_from < crop.valid_from && goesOnAs(one, crop))
  return before ? begunOn(before, crops) : crop.valid_from
}
