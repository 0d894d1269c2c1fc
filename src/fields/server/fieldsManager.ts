import { Fields } from '../data/fields.ts'
import { storedHectares } from '../data/outlineCheck.ts'
import { fieldLists } from './fieldLists.ts'
import { createFieldsFromPolygons, generateFieldNames } from './splitting.ts'

/** What other parts of the server do with a farm's fields. */
export const FieldsManager = {
  ...fieldLists,
  createFieldsFromPolygons,
  generateFieldNames,
  removeByFilters: (...args: Parameters<typeof Fields.removeByFilters>) => Fields.removeByFilters(...args),

  /** Measures the fields of a user anew where their size did not come from the registry. */
  fixOrvanaFieldsSizes(userId: string | undefined): void {
    if (!userId) return
    const own = { user_id: userId, archived: null, parcel: null, can_update: { $ne: true } }
    for (const { _id, name, polygon, land_area } of Fields.find(own).fetch()) {
      if (!polygon) continue
      const size = storedHectares(polygon)
      if (land_area?.VYMERA === size) continue
      Fields.update(_id, { $set: { size } })
      console.log('Field measured anew:', size, name, land_area?.ZKOD, land_area?.CTVEREC, land_area?.district?.KUNAZEV)
    }
  },
}
