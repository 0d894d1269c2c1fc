import type { Polygon } from 'geojson'
import * as fc from 'fast-check'
import type { Life, LifeOfArea } from '../../platform/testing.ts'
import { step } from '../../platform/testing.ts'
import { cropQuestions, FieldCrops, FieldCropsApi } from '../data/fieldCrops.ts'
import { type Field, Fields, FieldsApi } from '../data/fields.ts'
import { FieldsGroups, FieldsGroupsApi } from '../data/fieldsGroups.ts'

const NORTH = 49.003
/** Between two meridians, so that a cut is a third one. */
const strip = (west: number, east: number): Polygon => ({
  type: 'Polygon',
  coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? NORTH : 49])],
})
const sides = ({ polygon }: Field): [west: number, east: number] => {
  const meridians = (polygon as Polygon).coordinates.flat().map(([longitude = 0]) => longitude)
  return [Math.min(...meridians), Math.max(...meridians)]
}

/** As they lie beside one another, oldest first. */
export const fieldsOf = (): Field[] =>
  Fields.find({ archived: null, valid_to: null }, { sort: { created: 1, name: 1, _id: 1 } }).fetch()
const groups = () => FieldsGroups.find({ archived: null }).fetch()
/** Wheat, barley and rape. */
const WINTER_CROPS = ['105', '96', '260']
const CROPS = [...WINTER_CROPS, '97', '433']

const chosen = fc.nat(50)
const share = fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10)

function divide(life: Life, field: Field, part: number) {
  const [west, east] = sides(field)
  const cut = west + (east - west) * part
  return life.call(FieldsApi.createNewFieldsFromPolygons, field._id, [strip(west, cut), strip(cut, east)])
}
/** As the page of the field asks for it: what has its land now goes first. */
async function takeBack(life: Life, field: Field, parts: readonly Field[]) {
  for (const { _id } of parts) await life.call(FieldsApi.archiveField, { _id })
  await life.call(FieldsApi.updateFieldValidity, { _id: field._id, valid_from: field.valid_from })
}

/** Winter crops go into the ground in the autumn before. */
function sow(
  life: Life,
  land: { land_area_id: string } | { land_areas_group_id: string },
  crop_id: string,
  year: number,
) {
  const valid_from = WINTER_CROPS.includes(crop_id) ? new Date(year - 1, 8, 20) : new Date(year, 2, 15)
  const crop = { ...land, crop_id, valid_from, valid_to: new Date(year, 7, 10, 23, 59, 59), alone: true }
  return life.call(FieldCropsApi.createOrUpdateFieldsCrop, crop)
}

export const life: LifeOfArea = {
  async begin(life) {
    const fields = { Lán: [15, 15.01], Klínek: [15.02, 15.024], Luh: [15.03, 15.036] } as const
    for (const [name, [west, east]] of Object.entries(fields))
      await life.call(FieldsApi.createDrawnField, {
        name,
        polygon: strip(west, east),
        valid_from: new Date(2024, 0, 1),
      })
    const [lan, klinek, luh] = ['Lán', 'Klínek', 'Luh'].map(name => Fields.findOne({ name })!)
    const land_areas = [
      { land_area_id: luh!._id, covered_area: luh!.size! },
      { land_area_id: klinek!._id, covered_area: klinek!.size! / 2 },
    ]
    await life.call(FieldsGroupsApi.createOrUpdateFieldsGroup, { name: 'Hon', land_areas })
    await sow(life, { land_area_id: lan!._id }, '105', 2026)
    await sow(life, { land_areas_group_id: groups()[0]!._id }, '260', 2026)
  },

  steps: {
    divide: step({
      given: fc.record({ chosen, share }),
      async take(life, { chosen, share }) {
        const field = life.pick(fieldsOf(), chosen)
        if (!field || field.size! < 2) return undefined
        await divide(life, field, share)
        return `${field.name} at ${share}`
      },
    }),
    'divide and take back': step({
      given: fc.record({ chosen, share, part: fc.option(chosen) }),
      keeps: 'everything',
      async take(life, { chosen, share, part }) {
        const field = life.pick(fieldsOf(), chosen)
        if (!field || field.size! < 2) return undefined
        const parts = await divide(life, field, share)
        const again = part === null ? undefined : life.pick(parts, part)
        if (again) await takeBack(life, again, await divide(life, again, share))
        await takeBack(life, field, parts)
        return `${field.name} at ${share}${again ? `, and ${again.name} in between` : ''}`
      },
    }),
    'less land from today': step({
      given: fc.record({ chosen, share }),
      keeps: 'past',
      async take(life, { chosen, share }) {
        const field = life.pick(fieldsOf(), chosen)
        if (!field || field.size! < 2) return undefined
        const [west, east] = sides(field)
        const polygon = strip(west, west + (east - west) * share)
        await life.call(FieldsApi.reshapeField, { _id: field._id, polygon, since: life.day(0) })
        return `${field.name} times ${share}`
      },
    }),
    'save the name that it has': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const field = life.pick(fieldsOf(), chosen)
        if (!field) return undefined
        await life.call(FieldsApi.updateFieldName, { _id: field._id, name: field.name! })
        return field.name
      },
    }),
    group: step({
      given: fc.record({ chosen, share: fc.constantFrom(1, 1, 0.5) }),
      async take(life, { chosen, share }) {
        const [one, other] = [0, 1].map(next => life.pick(fieldsOf(), chosen + next))
        if (!one || !other || one === other) return undefined
        const land_areas = [
          { land_area_id: one._id, covered_area: one.size! },
          { land_area_id: other._id, covered_area: other.size! * share },
        ]
        await life.call(FieldsGroupsApi.createOrUpdateFieldsGroup, { name: 'Hon', land_areas })
        return `${one.name} with ${share} of ${other.name}`
      },
    }),
    'save the group as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const group = life.pick(groups(), chosen)
        if (!group) return undefined
        const { _id, name, land_areas } = group
        await life.call(FieldsGroupsApi.createOrUpdateFieldsGroup, { _id, name, land_areas })
        return name
      },
    }),
    sow: step({
      given: fc.record({ chosen, crop: chosen, year: fc.constantFrom(2025, 2026, 2027), inGroup: fc.boolean() }),
      weight: 3,
      async take(life, { chosen, crop, year, inGroup }) {
        const group = inGroup ? life.pick(groups(), chosen) : undefined
        const field = group ? undefined : life.pick(fieldsOf(), chosen)
        const crop_id = life.pick(CROPS, crop)!
        await sow(life, group ? { land_areas_group_id: group._id } : { land_area_id: field!._id }, crop_id, year)
        return `${crop_id} on ${(group ?? field)!.name} for ${year}`
      },
    }),
    'save a crop as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const crop = life.pick(
          FieldCrops.find({ archived: null, parent_id: null }, { sort: { _id: 1 } }).fetch(),
          chosen,
        )
        if (!crop) return undefined
        const { _id, land_area_id, land_areas_group_id, crop_id, valid_from, valid_to, covered_area } = crop
        await life.call(FieldCropsApi.createOrUpdateFieldsCrop, {
          _id,
          ...(land_area_id ? { land_area_id } : { land_areas_group_id }),
          crop_id,
          valid_from,
          valid_to,
          ...(covered_area && { covered_area }),
        })
        return crop.crop_name
      },
    }),
  },

  figures: {
    async 'hectares of crops'(life, { from, to }) {
      const seasons: Record<number, unknown> = {}
      for (let season = from.getFullYear(); new Date(season, 11, 31) <= to && season < 2028; season++) {
        const { crops } = await life.call(cropQuestions.coverages, { season })
        seasons[season] = crops.map(crop => `${crop.crop_name} ${crop.land_area_ha!.toFixed(2)}`).sort()
      }
      return seasons
    },
  },

  laws: {
    async 'the farm has as much land as its fields'(life) {
      const fields = await life.call(FieldsApi.getFieldsFiltered, { validIn: new Date() })
      const hectares = fields.reduce((sum, { size = 0 }) => sum + size, 0)
      const own = fieldsOf().reduce((sum, { size = 0 }) => sum + size, 0)
      if (Math.abs(hectares - own) > 0.01) throw new Error(`${hectares} ha in the list, ${own} ha on the farm`)
    },
  },
}
