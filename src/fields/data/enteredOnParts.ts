import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { owned } from '../../platform/data.ts'
import type { FieldCrop } from './cropRecords.ts'
import { Fields, withoutOutline } from './fieldRecords.ts'
import { landBefore, lineageOf } from './lineage.ts'
import { mayBeOtherLand } from './sizeChange.ts'

/**
 * The fields on which a crop stood that was over before its own began, with its hectares there: somebody enters the mustard of last
 * autumn on a part of what was one field then. Nothing where it stood on its own field, or nobody knows what that was before.
 */
export function placesThen({
  land_area_id = '',
  covered_area,
  valid_to,
}: Pick<FieldCrop, 'land_area_id' | 'covered_area' | 'valid_to'>): Pick<FieldCrop, 'land_area_id' | 'covered_area'>[] {
  const field = Fields.findOne(owned(land_area_id), withoutOutline)
  if (!field || !valid_to || valid_to >= field.valid_from) return []
  const share = covered_area && field.size ? Math.min(1, covered_area / field.size) : 1
  return landBefore(land_area_id, dayOf(valid_to), lineageOf([field])).map(({ from, given }) => {
    const { _id, size = 0 } = from
    const hectares = round(size * given * share, 2)
    return { land_area_id: _id, covered_area: mayBeOtherLand(size, hectares) ? hectares : undefined }
  })
}
