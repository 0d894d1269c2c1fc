import { nameOfField } from '../../activities/data/fieldName.ts'
import { formatDatesFromToShort } from '../../core/data/formatting.ts'
import { Failure, owned, t } from '../../platform/data.ts'
import type { FieldCrop } from './cropRecords.ts'
import { Fields, withoutOutline } from './fieldRecords.ts'
import { FieldsGroups, withoutOutlines } from './groupRecords.ts'

/** Why a crop can't be entered: another one is there, which may be on record on what the field was before, or is since. */
export function takenBy({ crop_name: crop, valid_from, valid_to, ...on }: FieldCrop): Failure {
  const field = Fields.findOne(owned(on.land_area_id ?? []), withoutOutline)
  const group = field ? undefined : FieldsGroups.findOne(owned(on.land_areas_group_id ?? []), withoutOutlines)
  const place = field ? nameOfField(field) : group?.name
  return new Failure(409, t('fields.crop.taken', { place, crop, days: formatDatesFromToShort(valid_from, valid_to) }))
}
