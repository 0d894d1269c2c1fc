import { addUnder } from '../../platform/data.ts'
import type { FieldCrop } from './cropRecords.ts'

type Grown = Pick<FieldCrop, 'crop_id' | 'valid_from' | 'valid_to' | 'passed_on'> &
  Partial<Pick<FieldCrop, 'land_area_id' | 'land_areas_group_id' | 'kept_of'>>

const goesOnAs = (crop: Grown, next: Grown) =>
  !!crop.passed_on && next.crop_id === crop.crop_id && Number(next.valid_from) === Number(crop.valid_to)

export const isOfGroup = (crop: Grown, ofGroup: Grown) =>
  !!ofGroup.land_areas_group_id &&
  ofGroup.crop_id === crop.crop_id &&
  ofGroup.valid_from <= crop.valid_from &&
  (!ofGroup.valid_to || (!!crop.valid_to && crop.valid_to <= ofGroup.valid_to))

/**
 * Each crop once: one that grew on through a division has a record on the former field and one on the part, and the former
 * field has kept what it grew by a group too. What went on from there to other parts alone has not grown here.
 */
export const eachOnce = <C extends Grown>(crops: readonly C[], former: readonly string[] = []): C[] =>
  crops.filter(crop => {
    const isFormer = !!crop.land_area_id && former.includes(crop.land_area_id)
    if (isFormer && crop.passed_on && !crop.kept_of) return false
    return !crops.some(other => goesOnAs(crop, other) || (isFormer && isOfGroup(crop, other)))
  })

/** The record of a crop's beginning, be it on the former field. */
export function beginningOf<C extends Grown>(crop: C, crops: readonly C[]): C {
  const before = crops.find(one => one.valid_from < crop.valid_from && goesOnAs(one, crop))
  return before ? beginningOf(before, crops) : crop
}

export const begunOn = (crop: Grown, crops: readonly Grown[]): Date => beginningOf(crop, crops).valid_from

/** Each crop as it was sown, until it leaves what its field has become since: on hundreds of parts that is as many records. */
export function eachWhole<C extends Grown>(crops: readonly C[]): C[] {
  const keyOf = ({ crop_id }: Grown, at: Date | undefined) => `${crop_id} ${Number(at)}`
  const passedOn = new Map<string, C[]>()
  for (const crop of crops) if (crop.passed_on) addUnder(passedOn, keyOf(crop, crop.valid_to), crop)
  const whole = new Map<C, C[]>()
  for (const crop of crops) {
    let begun = crop
    const before = () => passedOn.get(keyOf(begun, begun.valid_from))?.find(one => one.valid_from < begun.valid_from)
    for (let former = before(); former; former = before()) begun = former
    addUnder(whole, begun, crop)
  }
  return crops.flatMap(crop => {
    const records = whole.get(crop)
    if (!records) return []
    const ends = records.flatMap(each => (each === crop ? [] : [each.valid_to]))
    if (!ends.length) return [crop]
    const last = ends.reduce((latest, end) => Math.max(latest, end ? Number(end) : Infinity), 0)
    return [{ ...crop, valid_to: last === Infinity ? undefined : new Date(last) }]
  })
}
