// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { securityQueryWrapper } from '../../platform/data.ts'
import type { UserFilters } from '../data/fieldFilters.ts'
import { Fields } from '../data/fields.ts'
import { storedHectares } from '../data/outlineCheck.ts'
import { fieldLists, inDistrict } from './fieldLists.ts'
import { createFieldsFromPolygons, generateFieldNames } from './splitting.ts'

/** What other parts of the server do with a farm's fields. */
export const FieldsManager = {
  ...fieldLists,
  async getFieldsByArea(filters: UserFilters, userId: string | undefined) {
    const districts = await fieldLists.getDistricts(filters, userId)
    const fields = districts.map(name => {
      const own = securityQueryWrapper(inDistrict(name), userId)
      return Fields.find(own, { limit: Math.max(0, filters.limit ?? 0) }).fetch()
    })
    return { districts, fields }
  },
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
