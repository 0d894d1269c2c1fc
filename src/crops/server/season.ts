import { dayOf } from '../../core/data/dates.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { cropsOnFields } from '../../fields/data/grownCrops.ts'
import { lineageOf, type PassedLand } from '../../fields/data/lineage.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { addUnder, matcher, owned, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CropPlanApi } from '../data/cropPlan.ts'
import type { OtherField, OtherLand, PlannedLand } from '../data/landOverTime.ts'
import { grownOnLand } from '../data/seasonCrops.ts'
import { seasonPeriod } from '../data/season.ts'

const PLANNED = { name: 1, size: 1, valid_from: 1, 'land_area.ZKOD': 1, 'land_area.CTVEREC': 1 } as const
const READ = { ...PLANNED, created: 1, valid_to: 1, 'land_area.KULTURA': 1 } as const

const idsOf = (fields: readonly PlannedLand[]) => fields.map(({ _id }) => _id)

type Shares = Map<string, number>

/** How much of a field's land others had before, or have since, by their ids: `next` gives those that it was made of, or became. */
function sharesOver(next: (id: string) => readonly (readonly [id: string, share: number])[]) {
  // land that was divided and joined again and again comes to each field on many ways
  const known = new Map<string, Shares>()
  return function sharesOf(id: string): Shares {
    const found = known.get(id)
    if (found) return found
    const shares: Shares = new Map()
    known.set(id, shares)
    const add = (other: string, share: number) => shares.set(other, (shares.get(other) ?? 0) + share)
    for (const [near, share] of next(id)) {
      add(near, share)
      for (const [far, part] of sharesOf(near)) add(far, share * part)
    }
    return shares
  }
}

function divisionOf([first, ...others]: readonly PassedLand[]): OtherField['divided'] {
  if (!first || !others.length) return undefined
  const { _id, size = 0 } = first.from
  const parts = [first, ...others].map(({ to, given }) => ({ _id: to._id, size: size * given }))
  return { field: { _id, size }, parts, at: first.to.valid_from }
}

function otherLandOf(fieldIds: readonly string[]): OtherLand[] {
  const lineage = lineageOf(Fields.find(owned(fieldIds), { fields: { polygon: 0 } }).frozen())
  const formerOf = sharesOver(id => lineage.madeOf(id).map(({ from, taken }) => [from._id, taken]))
  const laterOf = sharesOver(id => lineage.became(id).map(({ to, given }) => [to._id, given]))
  const found = fieldIds.map(fieldId => ({ fieldId, former: formerOf(fieldId), later: laterOf(fieldId) }))
  const ids = new Set(found.flatMap(({ former, later }) => [...former.keys(), ...later.keys()]))
  const land = Fields.find(owned([...ids]), { fields: PLANNED }).fetch()
  const byId = new Map(land.map(field => [field._id, { ...field, divided: divisionOf(lineage.became(field._id)) }]))
  const fieldsOf = (shares: Shares) =>
    [...shares].flatMap(([id, share]): OtherField[] => {
      const field = byId.get(id)
      return field ? [{ ...field, share }] : []
    })
  return found.flatMap(({ fieldId, former, later }) =>
    former.size || later.size ? [{ fieldId, former: fieldsOf(former), later: fieldsOf(later) }] : [],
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
    const land = others.get(fieldId) ?? { fieldId, former: [], later: [] }
    const places = [...land.former, ...land.later]
    const grown = [fieldId, ...idsOf(places)].flatMap(id => onFields.get(id) ?? [])
    return grownOnLand(grown, land, year)
      .filter(isOfSeason)
      .map(({ _id, land_area_id }) => ({
        fieldId,
        fieldCrop: crops.get(_id)!,
        place: places.find(field => field._id === land_area_id),
      }))
  })
})
