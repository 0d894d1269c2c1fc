import { dayOf } from '../../core/data/dates.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { cropsOnFields } from '../../fields/data/grownCrops.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { matcher, owned, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CropPlanApi } from '../data/cropPlan.ts'
import { seasonPeriod } from '../data/season.ts'

const READ = { created: 1, valid_from: 1, valid_to: 1, 'land_area.KULTURA': 1 } as const

answer(CropPlanApi.ofSeason, (fieldIds, year) => {
  const fields = new Map(
    Fields.find(owned(fieldIds), { fields: READ })
      .frozen()
      .map(field => [field._id, field]),
  )
  const { from, to } = seasonPeriod(year)
  const during = overlapping(from, to)
  const entered = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...during })).fetch()
  const crops = new Map(entered.map(crop => [crop._id, crop]))
  const isOfSeason = matcher(during)
  return cropsOnFields(entered, fields, dayOf(to))
    .filter(crop => fields.has(crop.land_area_id) && isOfSeason(crop))
    .map(({ _id, land_area_id }) => ({ fieldId: land_area_id, fieldCrop: crops.get(_id)! }))
})
