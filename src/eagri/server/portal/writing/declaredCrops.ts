import { onField } from '../../../../fields/data/cropRecords.ts'
import { FieldCrops } from '../../../../fields/data/fieldCrops.ts'
import type { Field } from '../../../../fields/data/fields.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { matcher, ownedWhere, same, t } from '../../../../platform/data.ts'
import { EagriCrops } from '../../../data/codeLists/index.ts'
import type { DeclaredCrop } from '../portal.ts'

/**
 * A declared crop is remembered as it came, so that what the farmer has changed since is only overwritten when the
 * declaration itself has changed. Where he has entered a crop of his own, his holds.
 */
export function writeCrops(field: Field, declared: readonly DeclaredCrop[]): string {
  let written = 0
  // parts that were made since, and fields that were joined, have the earlier crops with the land that they were
  const ofItsTime = declared.filter(({ to }) => !to || to >= field.valid_from)
  const grown = ofItsTime.length ? FieldCrops.find(ownedWhere(onField(field._id, undefined))).fetch() : []
  for (const crop of ofItsTime) {
    const isInTheWay = matcher({ ...alive, parent_id: null, ...overlapping(crop.from, crop.to) })
    const values = {
      crop_id: crop.crop,
      crop_name: EagriCrops.findOne(crop.crop)?.['lpi:NAZEV'] ?? '...',
      valid_from: crop.from,
      valid_to: crop.to ?? null,
      eagri_crop_record: { ...crop },
    }
    const before = grown.find(({ eagri_crop_record }) => eagri_crop_record?.id === crop.id)
    if (before && same(before.eagri_crop_record, values.eagri_crop_record)) continue
    if (before) FieldCrops.update(before._id, { $set: values })
    else {
      if (grown.some(isInTheWay)) continue
      const id = FieldCrops.insert({ ...values, land_area_id: field._id })
      grown.push(FieldCrops.findOne(id)!)
    }
    written++
  }
  return written ? t('eagri.update.log.crops', { count: written }) : ''
}
