import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { FieldsGroups } from '../../../fields/data/fieldsGroups.ts'
import { alive, overlapping } from '../../../fields/data/validity.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { EconomicsApi } from '../../data/economics/economicsApi.ts'

answer(EconomicsApi.getGrownCrops, ({ dateFrom, dateTo }) => {
  // what was archived since still bore its crop then
  const kept = { $or: [alive, { archived: { $gte: dateFrom } }] }
  const members = new Map(
    FieldsGroups.find(ownedWhere(kept))
      .frozen()
      .map(group => [group._id, group.land_areas.map(member => member.land_area_id)]),
  )
  const gone = { $or: [{ archived: { $lt: dateFrom } }, { valid_to: { $lt: dateFrom } }] }
  const lost = Fields.find(ownedWhere(gone), { fields: { _id: 1 } }).frozen()
  const land_area_id = { $nin: lost.map(field => field._id) }
  const grown = { ...alive, parent_id: null, land_area_id, $and: [overlapping(dateFrom, dateTo)] }
  // of two on one field the one that began last is the field's crop
  const crops = FieldCrops.find(ownedWhere(grown), { sort: { valid_from: -1, _id: -1 } }).frozen()
  const ofFields = crops.filter(crop => crop.land_area_id)
  const ofGroups = crops.filter(crop => !crop.land_area_id)
  return [
    ...ofFields.map(crop => [crop, crop.land_area_id] as const),
    ...ofGroups.flatMap(crop => (members.get(crop.land_areas_group_id ?? '') ?? []).map(id => [crop, id] as const)),
  ].map(([{ _id, crop_id, crop_name, valid_from, valid_to }, land_area_id]) => {
    return { _id, crop_id, crop_name, valid_from, valid_to, land_area_id }
  })
})
