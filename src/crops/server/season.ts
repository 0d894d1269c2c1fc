import { dayOf } from '../../core/data/dates.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { cropsOnFields } from '../../fields/data/grownCrops.ts'
import { formerOf, laterOf, lineageOf } from '../../fields/data/lineage.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { addUnder, matcher, owned, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CropPlanApi, type OtherLand, type PlannedLand } from '../data/cropPlan.ts'
import { grownOnLand } from '../data/seasonCrops.ts'
import { seasonPeriod } from '../data/season.ts'

const PLANNED = { name: 1, size: 1, 'land_area.ZKOD': 1, 'land_area.CTVEREC': 1 } as const
const READ = { ...PLANNED, created: 1, valid_from: 1, valid_to: 1, 'land_area.KULTURA': 1 } as const

const idsOf = (fields: readonly PlannedLand[]) => fields.map(({ _id }) => _id)

function otherLandOf(fieldIds: readonly string[]): OtherLand[] {
  const lineage = lineageOf(Fields.find(owned(fieldIds), { fields: { polygon: 0 } }).frozen())
  const found = fieldIds.map(fieldId => ({
    fieldId,
    former: [...formerOf([fieldId], lineage)],
    later: [...laterOf([fieldId], lineage)],
  }))
  const ids = new Set(found.flatMap(({ former, later }) => [...former, ...later]))
  const land = Fields.find(owned([...ids]), { fields: PLANNED }).fetch()
  const byId = new Map(land.map(field => [field._id, field]))
  const fieldsOf = (ids: readonly string[]) => ids.flatMap(id => byId.get(id) ?? [])
  return found.flatMap(({ fieldId, former, later }) =>
    former.length || later.length ? [{ fieldId, former: fieldsOf(former), later: fieldsOf(later) }] : [],
  )
}
answer(CropPlanApi.getFormerLand, otherLandOf)

answer(CropPlanApi.ofSeason, (fieldIds, year) => {
  const others = new Map(otherLandOf(fieldIds).map(other => [other.fieldId, other]))
  const otherFields = [...others.values()].flatMap(({ former, later }) => [...former, ...later])
  const land = [...new Set([...fieldIds, ...idsOf(otherFields)])]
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
    const { former = [], later = [] } = others.get(fieldId) ?? {}
    const places = [...former, ...later]
    const grown = [fieldId, ...idsOf(places)].flatMap(id => onFields.get(id) ?? [])
    return grownOnLand(grown, { former: idsOf(former), later: idsOf(later) }, year)
      .filter(isOfSeason)
      .map(({ _id, land_area_id }) => ({
        fieldId,
        fieldCrop: crops.get(_id)!,
        place: places.find(field => field._id === land_area_id),
      }))
  })
})
