import { dayOf } from '../../core/data/dates.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { cropsOnFields } from '../../fields/data/grownCrops.ts'
import { formerOf, lineageOf } from '../../fields/data/lineage.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { addUnder, matcher, owned, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CropPlanApi, type FormerLand } from '../data/cropPlan.ts'
import { grownBySeason } from '../data/seasonCrops.ts'
import { seasonPeriod } from '../data/season.ts'

const PLANNED = { name: 1, size: 1, 'land_area.ZKOD': 1, 'land_area.CTVEREC': 1 } as const
const READ = { ...PLANNED, created: 1, valid_from: 1, valid_to: 1, 'land_area.KULTURA': 1 } as const

function formerLandOf(fieldIds: readonly string[]): FormerLand[] {
  const lineage = lineageOf(Fields.find(owned(fieldIds), { fields: { polygon: 0 } }).frozen())
  const found = fieldIds.map(fieldId => ({ fieldId, ids: [...formerOf([fieldId], lineage)] }))
  const land = Fields.find(owned(found.flatMap(({ ids }) => ids)), { fields: PLANNED }).fetch()
  const byId = new Map(land.map(field => [field._id, field]))
  return found.flatMap(({ fieldId, ids }) => {
    const former = ids.flatMap(id => byId.get(id) ?? [])
    return former.length ? [{ fieldId, former }] : []
  })
}
answer(CropPlanApi.getFormerLand, formerLandOf)

answer(CropPlanApi.ofSeason, (fieldIds, year) => {
  const before = new Map(formerLandOf(fieldIds).map(({ fieldId, former }) => [fieldId, former]))
  const land = [...fieldIds, ...[...before.values()].flat().map(({ _id }) => _id)]
  const fields = new Map(
    Fields.find(owned(land), { fields: READ })
      .frozen()
      .map(field => [field._id, field]),
  )
  const { from, to } = seasonPeriod(year)
  const entered = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...overlapping(from) })).fetch()
  const crops = new Map(entered.map(crop => [crop._id, crop]))
  const isOfSeason = matcher(overlapping(from, to))
  const onFields = new Map<string, FieldCrop[]>()
  for (const crop of cropsOnFields(entered, fields, dayOf(to))) addUnder(onFields, crop.land_area_id, crop)
  return fieldIds.flatMap(fieldId => {
    const former = before.get(fieldId) ?? []
    const ids = former.map(({ _id }) => _id)
    const grown = [fieldId, ...ids].flatMap(id => onFields.get(id) ?? [])
    return (former.length ? grownBySeason(grown, ids, year) : grown)
      .filter(isOfSeason)
      .map(({ _id, land_area_id }) => ({
        fieldId,
        fieldCrop: crops.get(_id)!,
        former: former.find(field => field._id === land_area_id),
      }))
  })
})
