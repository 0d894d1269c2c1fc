/*
 * Turns a user's crop records into sorted options, gathering the fields of each name in the same
 * pass.
 */
import { sortedInCzech } from '../../core/data/czech.ts'
import { FieldCrops } from '../data/cropRecords.ts'
import type { CropOption } from '../data/fieldCrops.ts'

export const FieldCropsService = {
  /** Every crop that the user's fields have ever had, by name, with the fields that had it. */
  getFieldCropOptions(userId: string | undefined): CropOption[] {
    if (!userId) return []
    const fields = { crop_id: 1, crop_name: 1, land_area_id: 1 } as const
    const crops = FieldCrops.findByFields(null, null, null, { fields }, userId).frozen()
    const grownOn = new Map<string, Set<string>>()
    const options = new Map<string, CropOption>()
    for (const { crop_id, crop_name: name, land_area_id: field } of crops) {
      // A record without a name or a field of its own adds nothing.
      if (!field || !name) continue
      // Keyed by name, while options are keyed by id: two ids sharing a name list the same fields.
      // The set keeps a field once.
      grownOn.set(name, (grownOn.get(name) ?? new Set()).add(field))
      if (!options.has(crop_id)) options.set(crop_id, { label: name, value: name, crop_id, land_areas_id: [] })
    }
    return sortedInCzech([...options.values()], option => option.label).map(option => ({
      ...option,
      land_areas_id: [...grownOn.get(option.value)!],
    }))
  },
}
