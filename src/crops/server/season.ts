import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CropPlanApi } from '../data/cropPlan.ts'
import { seasonPeriod } from '../data/season.ts'

answer(CropPlanApi.ofSeason, (fieldIds, year) => {
  const asked = new Set(fieldIds)
  const members = new Map(
    FieldsGroups.find(ownedWhere(alive))
      .frozen()
      .map(group => [group._id, group.land_areas.map(member => member.land_area_id)]),
  )
  const { from, to } = seasonPeriod(year)
  return FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...overlapping(from, to) }))
    .fetch()
    .flatMap(fieldCrop => {
      const { land_area_id, land_areas_group_id } = fieldCrop
      const places = land_area_id ? [land_area_id] : (members.get(land_areas_group_id ?? '') ?? [])
      return places.filter(id => asked.has(id)).map(fieldId => ({ fieldId, fieldCrop }))
    })
})
