/*
 * Runs fields through division, joining, reshaping and reopening by the server's own calls, and
 * checks that land and what hangs on it are counted once. Crops, groups, strips and planned works
 * have to follow the land, while what is over stays with the field that had it. Another set of
 * tests checks refusals: land that is taken, outlines that do not add up, and amounts that would
 * keep the server busy. The tests share one server and its collections, so they sign in as
 * different people and look up records by field, user or name. Records with no need of a call are
 * inserted directly, inside asUser.
 */
import type { MultiPolygon, Polygon, Position } from 'geojson'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import { asUser, transact } from '../../platform/server.ts'
import { addDays } from '../../core/data/dates.ts'
import { Activities } from '../../activities/data/activities.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { FieldBuffers } from '../data/buffers.ts'
import { type CropsCoverages, FieldCrops } from '../data/fieldCrops.ts'
import { type FieldsGroup, FieldsGroups, groupOn } from '../data/fieldsGroups.ts'
import { type Field, Fields } from '../data/fields.ts'
import { fieldResized } from '../data/hangsOnField.ts'
import { knowCrops } from './testing.ts'
import '../../activities/server/index.ts'
import './index.ts'
import '../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  server = await testServer()
  // Lists the crop ids that the tests send through Orvana_FieldCrops_SubmitFieldsCrop. Ids that
  // are inserted straight into FieldCrops, such as wheat further down, are not in it.
  knowCrops('done', 'grows', 'planned', 'grass', '105', '96')
})
afterAll(() => server.close())

/**
 * Takes degrees. The ring starts in the southwest, runs counterclockwise and ends with its first
 * corner again, as GeoJSON wants a ring to be closed.
 */
function rectangle(west: number, south: number, east: number, north: number): Polygon {
  const corners: Position[] = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
  ]
  return { type: 'Polygon', coordinates: [[...corners, corners[0]!]] }
}
/**
 * Keeps the parts as separate polygons of one outline. They are not merged, so parts may lie
 * apart, as a field on both sides of a road does.
 */
const outline = (...parts: Polygon[]): MultiPolygon => ({
  type: 'MultiPolygon',
  coordinates: parts.map(part => part.coordinates),
})
/**
 * Has to lie before the earliest season that a test asks for, which is year - 2.
 */
const valid_from = new Date(2020, 0, 1)

/**
 * Seasons are counted from today, because a division by outlines takes effect at the moment of the
 * call. With fixed years the crop that grows now would one day be a harvested one.
 */
const year = new Date().getFullYear()
/**
 * Cuts the rectangle from 15 to 15.02, which most tests use for a field, into two equal parts that
 * share the border at 15.01.
 */
const halves = () => [rectangle(15, 49, 15.01, 49.01), rectangle(15.01, 49, 15.02, 49.01)]
interface Crop {
  crop_id: string
  valid_from: Date
  valid_to?: Date
}
/**
 * Oldest first and without archived records, so that a test can compare the whole list.
 * toMatchObject also checks the length of an array, so a crop too many fails as well.
 */
const cropsOn = (id: string) =>
  FieldCrops.find({ land_area_id: id, archived: null }, { sort: { valid_from: 1 } }).fetch() as unknown as Crop[]

test('what is harvested stays with the field, what grows or is planned passes to its parts, and all counts once', async () => {
  const jana = await server.person('osev@farma.cz')
  const polygon = rectangle(15, 49, 15.02, 49.01)
  const id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  // The field has about 163 ha, of which 100 belong to the group. The remaining 63 are what the
  // field's own crops can count for.
  const members = [{ land_area_id: id, covered_area: 100 }]
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas: members })
  await jana.follow('Orvana_FieldsGroups_All')
  const group = () => jana.all('Orvana.FieldsGroups')[0] as unknown as FieldsGroup
  const grow = (crop_id: string, from: Date, to?: Date, place: object = { land_area_id: id }) =>
    jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...place, crop_id, valid_from: from, valid_to: to })
  const [first, last] = [new Date(year, 0, 1), new Date(year, 11, 31, 23, 59)]
  await grow('done', new Date(year - 1, 0, 1), new Date(year - 1, 11, 31))
  await grow('grows', first, last)
  await grow('planned', new Date(year + 1, 0, 1), new Date(year + 1, 11, 31))
  await grow('grass', valid_from, undefined, { land_areas_group_id: group()._id })
  // Lies in the western quarter of the field and so within the first half alone. After the
  // division one part has a strip and the other none.
  const strip = { name: 'Předěl', width: 5, field_id: id, type: 'shape', polygon: rectangle(15, 49, 15.005, 49.01) }
  await jana.call('Orvana_Fields_SubmitBuffer', strip)

  const parts = await jana.call<Field[]>('Orvana_Fields_CreateNewFieldsFromPolygons', id, halves())
  // The start of the first part is the moment of the division. The crops below are compared with
  // it, to see that they change hands without a gap.
  const at = parts[0]!.valid_from
  // work of the day before is entered by the group as it was
  expect(groupOn(group(), new Date(at.getTime() - 86_400_000)).land_areas).toEqual(members)
  expect(groupOn(group(), new Date()).land_areas.map(member => member.land_area_id)).toEqual(
    parts.map(({ _id }) => _id),
  )
  // Two crops and no third: what was harvested last year does not come along. The growing crop
  // starts anew at the division, and the planned one keeps its own start.
  for (const part of parts)
    expect(cropsOn(part._id)).toMatchObject([
      { crop_id: 'grows', valid_from: at, valid_to: last },
      { crop_id: 'planned', valid_from: new Date(year + 1, 0, 1) },
    ])
  // The planned crop has left the whole. The grass of the group is now also on record for the
  // field itself, with its 100 ha and an end, so that earlier seasons still find it.
  expect(cropsOn(id)).toMatchObject([
    { crop_id: 'grass', valid_from, valid_to: at, covered_area: 100 },
    { crop_id: 'done', valid_to: new Date(year - 1, 11, 31) },
    { crop_id: 'grows', valid_from: first, valid_to: at },
  ])
  // The subscription delivers the change some time after the call has returned, so the group must
  // be awaited before its members are read.
  await jana.until(() => group().land_areas.length === 2)
  expect(group().land_areas.map(member => member.land_area_id)).toEqual(parts.map(part => part._id))
  expect(group().covered_area).toBeCloseTo(100, 2)
  expect(FieldBuffers.find({ field_id: { $in: parts.map(part => part._id) } }).count()).toBe(1)

  // Gives hectares by crop and their sum, rounded to whole hectares, as the sizes come from
  // outlines in degrees.
  const season = async (asked: number) => {
    const found = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: asked })
    const crops = found.crops.map(({ crop_id, land_area_ha }) => [crop_id, Math.round(land_area_ha)] as const)
    return { crops: Object.fromEntries(crops), all: Math.round(found.land_area_ha_sum) }
  }
  // Grass takes the 100 ha of the group and the field's own crop the other 63. If whole and parts
  // both counted in the year of the division, its sum would exceed 163.
  expect(await season(year - 1)).toEqual({ crops: { done: 63, grass: 100 }, all: 163 })
  expect(await season(year)).toEqual({ crops: { grows: 63, grass: 100 }, all: 163 })
  expect(await season(year + 1)).toEqual({ crops: { planned: 63, grass: 100 }, all: 163 })

  // a second time its land would double
  await expect(jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', id, halves())).rejects.toMatchObject({
    reason: 'fields.ended',
  })
})

test('fields that become one again take their crops along', async () => {
  const jana = await server.person('scelit@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  const land_area = { IDDPB: '77', ZKOD: '77', CTVEREC: '660-1120' }
  const polygon = rectangle(15, 49, 15.02, 49.01)
  asUser(jana.userId, () => EagriLandAreas.insert({ company_id: companyId, land_area, polygon, size: 163 }))
  const add = (size: number) =>
    jana.call<string>('Orvana_Fields_CreateField', { name: 'Díl', size, land_area, valid_from })
  const fields = [await add(60), await add(100)]
  for (const land_area_id of fields)
    await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: 'grows', valid_from })

  // The list names neither of the two fields by _id, so both make way for the new one.
  const list = { code: '77', square: '660-1120', fields: [{ name: 'Celé', size: 163 }] }
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', list)
  const { fields: now } = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
  expect(now).toMatchObject([{ name: 'Celé' }])
  // The joined field has 163 ha, but the crop only the 60 + 100 that were sown. The 3 ha that no
  // field had before must not count as grown.
  expect(cropsOn(now[0]!._id)).toMatchObject([{ crop_id: 'grows', covered_area: 160 }])
  // No valid_to means that the field would go on without end, on land that the joined field now
  // has.
  const open = jana.call('Orvana_Fields_UpdateFieldValidity', { _id: fields[0], valid_from })
  await expect(open).rejects.toMatchObject({ reason: 'fields.landIsTaken' })
})

test.each<[string, string, (field: string) => void]>([
  [
    'more crops than anybody sows',
    'plodin@farma.cz',
    land_area_id => {
      const crop = { land_area_id, crop_id: 'grows', parent_id: null, valid_from, covered_area: 1 }
      // Runs to 300 inclusive, which makes 301 crops on one field.
      for (let i = 0; i <= 300; i++) FieldCrops.direct.insert(crop)
    },
  ],
  [
    'been divided more often than any land',
    'delen@farma.cz',
    land_area_id => {
      const next = Array.from({ length: 60 }, () =>
        Fields.direct.insert({ name: 'Díl', valid_from, archived: valid_from }),
      )
      // Chains 61 fields by previous_field_id: the field points to next[0], next[0] to next[1],
      // and so on. The last one gets undefined and ends the chain, so there are 60 steps to walk
      // back.
      for (const [i, _id] of [land_area_id, ...next].entries())
        Fields.direct.update(_id, { $set: { previous_field_id: next[i] } })
    },
  ],
])('a field that has %s is not divided, as everybody would wait', async (_, name, make) => {
  const jana = await server.person(name)
  const polygon = rectangle(15, 49, 15.02, 49.01)
  const _id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  asUser(jana.userId, () => transact(() => make(_id)))
  const divided = jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', _id, halves())
  await expect(divided).rejects.toMatchObject({ reason: 'fields.tooManyRecords' })
  // A refused division must leave the field open. If it had ended without parts, its land would be
  // gone.
  expect(Fields.findOne(_id)!.valid_to).toBeFalsy()
})

test('fields with thousands of works become one, but not with as many plans, which would all have to be changed', async () => {
  const jana = await server.person('tisice@farma.cz')
  const [code, square] = ['78', '660-1120']
  const land_area = { IDDPB: '78', ZKOD: code, CTVEREC: square }
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area, polygon: rectangle(15, 49, 15.02, 49.01), size: 160 }))
  const add = () => jana.call<string>('Orvana_Fields_CreateField', { name: 'Díl', size: 80, land_area, valid_from })
  // Both fields have 80 ha and fill the block of 160, but the works hang on the first alone.
  const [field] = [await add(), await add()]
  const work = { planned: true, done: false, land_areas: [{ land_area_id: field, covered_area: 80 }] }
  const join = () =>
    jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields: [{ name: 'Celé', size: 160 }] })
  // One work more than 5000, written in one transaction. They are plans that are not done yet,
  // which is the kind that joining would have to move to the new field.
  asUser(jana.userId, () => transact(() => Array.from({ length: 5001 }, () => Activities.direct.insert(work))))
  await expect(join()).rejects.toMatchObject({ reason: 'activities.tooManyPlans' })
  // The number of works stays the same and just done changes. That the join now passes shows that
  // the refusal was about open plans and not about works as such.
  asUser(jana.userId, () =>
    Activities.direct.update({ user_id: jana.userId }, { $set: { done: true } }, { multi: true }),
  )
  await join()
  expect(Fields.findOne(field)!.joined_into).toBeDefined()
})

test('gardens that share many groups are all put right at once, but not all made others, as everybody would wait', async () => {
  const jana = await server.person('zahrady@farma.cz')
  const [code, square] = ['80', '660-1120']
  const land_area = { IDDPB: code, ZKOD: code, CTVEREC: square }
  const gardens = asUser(jana.userId, () =>
    transact(() => {
      // 31 gardens of 2 ha make the 62 ha of a group, and the 20 groups all have the same members.
      // One change of the list therefore touches 620 memberships.
      const ids = Array.from({ length: 31 }, () => Fields.insert({ name: 'Záhon', size: 2, valid_from, land_area }))
      const land_areas = ids.map(land_area_id => ({ land_area_id, covered_area: 2 }))
      for (let i = 0; i < 20; i++) FieldsGroups.insert({ name: 'Zahrady', land_areas, covered_area: 62 })
      return ids
    }),
  )
  // The entries carry the _id of their gardens, so these are resized and not replaced. With
  // resizedSince the old size stays valid up to that day.
  const save = (size: number, resizedSince?: Date) => {
    const fields = gardens.map(_id => ({ _id, name: 'Záhon', size }))
    return jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields, resizedSince })
  }
  // The spy lets the calls through and counts them.
  const update = vi.spyOn(FieldsGroups, 'update')
  await save(1)
  // One write for each group. A write for each garden in each group would be 620.
  expect(update).toHaveBeenCalledTimes(20)
  update.mockRestore()
  const groups = FieldsGroups.find({ name: 'Zahrady' }).map(group => group.covered_area)
  // 31 gardens of 1 ha each.
  expect(groups).toEqual(Array<number>(20).fill(31))
  // The same gardens, but with a day from which the new size counts. This is the costlier way and
  // is refused for so many records.
  await expect(save(1.5, new Date(year - 1, 9, 1))).rejects.toMatchObject({ reason: 'fields.tooManyRecords' })
})

test('the list of a block that is saved twice leaves its new fields their crops', async () => {
  const jana = await server.person('dvakrat@farma.cz')
  const [code, square] = ['79', '660-1120']
  const land_area = { IDDPB: '79', ZKOD: code, CTVEREC: square }
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area, polygon: rectangle(15, 49, 15.02, 49.01), size: 160 }))
  const list = async (...fields: object[]) => {
    await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields })
    return (await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})).fields
  }
  const [whole] = await list({ name: 'Celé', size: 160, valid_from })
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id: whole!._id, crop_id: 'grows', valid_from })
  const halves = ['Horní', 'Dolní'].map(name => ({ name, size: 80 }))
  const first = await list(...halves)
  // The entries have no _id, so the second save has to recognise the fields by other means. Equal
  // lists, including ids, mean that no field was replaced by a copy.
  expect(await list(...halves)).toEqual(first)
  expect(first).toHaveLength(2)
  // Exactly one crop on each: the second save has neither taken it away nor added it again.
  for (const { _id } of first) expect(cropsOn(_id)).toMatchObject([{ crop_id: 'grows' }])
})

/**
 * Lies in the past, within last season, so the division falls between seasons that are already in
 * the books. The three cases say the same thing in three ways: the whole is left out, is listed
 * with a smaller size, or is listed with an end one millisecond before its successors start.
 */
const october = new Date(year - 1, 9, 1)
test.each([
  ['two new ones', () => [{ name: 'Horní', size: 100, valid_from: october }]],
  ['a rest that keeps its name, and a new one', (whole: Field) => [{ ...whole, size: 100 }]],
  [
    'two new ones, which it makes way for',
    (whole: Field) => [
      { ...whole, valid_to: new Date(october.getTime() - 1) },
      { name: 'Horní', size: 100, valid_from: october },
    ],
  ],
])(
  'a field that the list of its block divides into %s keeps its seasons, and so do its parts when joined',
  async (parts, first) => {
    // The length of the case's description makes the name of the user, so the descriptions must
    // differ in length.
    const jana = await server.person(`seznam${parts.length}@farma.cz`)
    const [code, square] = ['78', '660-1120']
    const block = { land_area: { IDDPB: '78', ZKOD: code, CTVEREC: square }, polygon: rectangle(15, 49, 15.02, 49.01) }
    asUser(jana.userId, () => EagriLandAreas.insert({ ...block, size: 160 }))
    const list = async (fields: object[]) => {
      await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields })
      const { fields: now } = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
      // Largest first, so that the field of 100 ha comes before the one of 60 whatever order the
      // server returns.
      return now.sort((one, other) => other.size! - one.size!)
    }
    const seasons = async () => {
      const asked = [year - 2, year - 1, year].map(season =>
        jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season }),
      )
      // Each season becomes a row of texts like "grows 160", followed by the sum. A crop that was
      // counted for both the whole and a part would show in the row and in the sum.
      return (await Promise.all(asked)).map(({ crops, land_area_ha_sum }) => [
        ...crops.map(({ crop_id, land_area_ha }) => `${crop_id} ${land_area_ha}`),
        land_area_ha_sum,
      ])
    }
    const [whole] = await list([{ name: 'Celé', size: 160, valid_from }])
    const grow = (crop_id: string, from: Date, to?: Date) =>
      jana.call('Orvana_FieldCrops_SubmitFieldsCrop', {
        land_area_id: whole!._id,
        crop_id,
        valid_from: from,
        valid_to: to,
      })
    await grow('done', new Date(year - 2, 0, 1), new Date(year - 2, 11, 31))
    // Has no end, so it counts last year and this year and is still growing when the field is
    // divided.
    await grow('grows', new Date(year - 1, 0, 1))
    const before = [
      ['done 160', 160],
      ['grows 160', 160],
      ['grows 160', 160],
    ]
    expect(await seasons()).toEqual(before)

    // Together with these 60 ha the case's field of 100 ha fills the 160 of the whole.
    const divided = await list([...first(whole!), { name: 'Dolní', size: 60, valid_from: october }])
    expect(divided).toMatchObject([{ size: 100 }, { name: 'Dolní', size: 60 }])
    // One crop, which starts in October, also on the rest that kept its name. The crop of year - 2
    // is not there, so the seasons before stay with the old record.
    for (const { _id } of divided) expect(cropsOn(_id)).toMatchObject([{ crop_id: 'grows', valid_from: october }])
    expect(await seasons()).toEqual(before)

    // One of the two with the size of both: the other is missing from the list and is joined to
    // it. The seasons must still add up over two changes of the land.
    expect(await list([{ ...divided[0], size: 160 }])).toHaveLength(1)
    expect(await seasons()).toEqual(before)
  },
)

test('a field made in the list of its block has the outline of that, and divides only its own hectares', async () => {
  const jana = await server.person('dilek@farma.cz')
  const [code, square] = ['81', '660-1120']
  const land_area = { IDDPB: '81', ZKOD: code, CTVEREC: square }
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area, polygon: rectangle(15, 49, 15.02, 49.01), size: 160 }))
  const list = (...fields: object[]) => jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields })
  // Sizes are sorted as numbers, smallest first. Both lists are rounded, since divided hectares
  // are worked out from outlines.
  const hectares = async () => {
    const { fields } = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
    const { crops } = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: year })
    const sizes = fields.map(({ size }) => Math.round(size!)).sort((one, other) => one - other)
    return { sizes, grown: crops.map(crop => Math.round(crop.land_area_ha)) }
  }
  // Neither field is drawn, so both have the outline of the block. The outline alone would give
  // this field of 60 ha about 163.
  await list({ name: 'Dílek', size: 60, valid_from }, { name: 'U Křížku', size: 100, valid_from })
  const { _id } = Fields.findOne({ name: 'Dílek', user_id: jana.userId })!
  const crop = { land_area_id: _id, crop_id: 'grows', valid_from: new Date(year, 0, 1) }
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', crop)
  const before = { sizes: [60, 100], grown: [60] }
  expect(await hectares()).toEqual(before)

  const divide = (id: string, parts: Polygon[]) =>
    jana.call<Field[]>('Orvana_Fields_CreateNewFieldsFromPolygons', id, parts)
  // The parts have to be archived first, because the whole cannot be opened while a part has its
  // land. Sending no valid_to opens it again.
  const takeBack = async (whole: Pick<Field, '_id' | 'valid_from'>, parts: Field[]) => {
    for (const part of parts) await jana.call('Orvana_Fields_ArchiveField', { _id: part._id })
    await jana.call('Orvana_Fields_UpdateFieldValidity', { _id: whole._id, valid_from: whole.valid_from })
  }
  const parts = await divide(_id, halves())
  // The halves of the outline share the 60 ha and become 30 and 30, not 81 and 81. The crop still
  // counts for 60.
  const divided = { sizes: [30, 30, 100], grown: [60] }
  expect(await hectares()).toEqual(divided)
  const quarters = [rectangle(15, 49, 15.005, 49.01), rectangle(15.005, 49, 15.01, 49.01)]
  const again = await divide(parts[0]!._id, quarters)
  // A part of 30 ha divided in two gives 15 and 15. Its crop is handed on a second time and the
  // sum stays at 60.
  expect(await hectares()).toEqual({ sizes: [15, 15, 30, 100], grown: [60] })
  // Undone from the inside out: first the part becomes whole again, then the field.
  await takeBack(parts[0]!, again)
  expect(await hectares()).toEqual(divided)
  await takeBack({ _id, valid_from }, parts)
  expect(await hectares()).toEqual(before)
})

test.each([
  ['a cut of 20 cm through 1.1 km', 0.2, true],
  ['two metres beside it that would vanish', 2, false],
])('%s', async (_, metres, divides) => {
  const jana = await server.person(`pruh${metres}@farma.cz`)
  const polygon = rectangle(15, 49, 15.02, 49.01)
  const id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  // The gap is taken from the second part in degrees of longitude: 0.2 m are about 0.0000027
  // degrees. Over the height of 1112 m it loses 0.02 ha, against 0.22 ha with two metres, of a
  // field of about 163 ha.
  const width = metres / 73_160 // a degree at 49°
  const parts = [rectangle(15, 49, 15.01, 49.01), rectangle(15.01 + width, 49, 15.02, 49.01)]
  const divided = jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', id, parts)
  if (divides) expect(await divided).toHaveLength(2)
  else await expect(divided).rejects.toMatchObject({ reason: 'fields.split.doesNotAddUp' })
})

test('the parts of a field take its place with all its land, or nothing changes', async () => {
  const jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  // Belongs to the same company but may just view fields. He also serves as the onlooker who has
  // to be told of the change by his subscription.
  const petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['fields.view'] } })
  const karel = await server.person('karel@statek.cz')
  await petr.follow('Orvana_Fields_AllListPolygon')
  const mirrored = () => petr.all('Orvana.Fields') as unknown as Field[]

  // Two pieces with a gap between 15.02 and 15.03, so the second part below is a MultiPolygon of
  // its own.
  const whole = outline(rectangle(15, 49, 15.02, 49.01), rectangle(15.03, 49, 15.04, 49.01))
  const land_area = { ZKOD: '4602', CTVEREC: '650-1130' }
  const id = await jana.call<string>('Orvana_Fields_CreateField', {
    name: 'Lán',
    polygon: whole,
    land_area,
    valid_from,
  })
  const split = (who: typeof jana, parts: unknown, field: string | undefined = id) =>
    who.call<Field[]>('Orvana_Fields_CreateNewFieldsFromPolygons', field, parts)

  const west = rectangle(15, 49, 15.01, 49.01)
  const rest = outline(rectangle(15.01, 49, 15.02, 49.01), rectangle(15.03, 49, 15.04, 49.01))
  // Two corners and the first again: the ring is closed, but encloses no land.
  const line = { type: 'Polygon', coordinates: [[...west.coordinates[0]!.slice(0, 2), west.coordinates[0]![0]]] }
  for (const [parts, error] of [
    [[], 'fields.split.noParts'],
    [[west, line], 'common.outline.tooFewPoints'],
    [[west], 'fields.split.doesNotAddUp'], // land would vanish
    [[west, whole], 'fields.split.doesNotAddUp'], // land would count twice
  ] as const)
    await expect(split(jana, parts)).rejects.toMatchObject({ reason: error })
  // Someone of another company learns only that there is no such field. Petr, who can see it, gets
  // the error for a missing right.
  await expect(split(karel, [west, rest])).rejects.toMatchObject({ error: 'Parcela nebyla nenalezena' })
  await expect(split(petr, [west, rest])).rejects.toMatchObject({ error: 601 })
  // None of the six refused attempts has left a trace in what others see.
  expect(mirrored()).toMatchObject([{ _id: id, polygon: whole }])
  expect(mirrored()[0]!.valid_to).toBeUndefined()

  const parts = await split(jana, [west, rest])
  // The new fields and the end of the old one may arrive one by one, so both are awaited.
  await petr.until(() => mirrored().length === 3 && !!mirrored().find(field => field._id === id)?.valid_to)
  // Taken from the old field and compared with the start of the parts: they have to be the same
  // instant, or the land would be there twice or not at all in between.
  const end = mirrored().find(field => field._id === id)!.valid_to!
  expect(parts).toMatchObject([
    { name: 'Lán - nová parcela (1)', land_area, previous_field_id: id, can_update: false, valid_from: end },
    { name: 'Lán - nová parcela (2)', polygon: { type: 'MultiPolygon' }, valid_from: end },
  ])
  // at 49° a hundredth of a degree is 731.6 m to the east and 1112.1 m to the north
  expect(parts[0]!.size).toBeCloseTo((731.6 * 1112.1) / 10_000, 1)
  // The first part is one hundredth of a degree wide and the second has two such pieces, so
  // together they are three times the first.
  expect(parts[0]!.size! + parts[1]!.size!).toBeCloseTo(3 * parts[0]!.size!, 3)
})

test('an edited outline keeps its parts, and one that is no land is refused in plain words', async () => {
  const jana = await server.person('eva@farma.cz')
  const polygon = outline(rectangle(15, 49, 15.01, 49.01), rectangle(15.03, 49, 15.04, 49.01))
  const _id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  // The first piece becomes twice as high and the second stays. In units of 81.36 ha that is 2 +
  // 1, hence the 244.1 below.
  const moved = outline(rectangle(15, 49, 15.01, 49.02), rectangle(15.03, 49, 15.04, 49.01))
  await jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id, polygon: moved, size: 244.1 })

  // The ring goes along both diagonals, which cross in the middle. It is closed and has enough
  // corners, so just the crossing can be the reason for the refusal.
  const crossing = {
    type: 'Polygon',
    coordinates: [
      [
        [15, 49],
        [15.01, 49.01],
        [15.01, 49],
        [15, 49.01],
        [15, 49],
      ],
    ],
  }
  await expect(
    jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id, polygon: crossing, size: 1 }),
  ).rejects.toMatchObject({ reason: 'common.outline.crossing' })
  // on a map that was zoomed in too far a field of 244 ha becomes one of a few square metres
  const speck = { _id, polygon: rectangle(15, 49, 15.00005, 49.00005) }
  for (const [name, asked] of [
    ['UpdateFieldGeometryPath', speck],
    ['ReshapeField', { ...speck, since: new Date() }],
  ] as const)
    await expect(jana.call(`Orvana_Fields_${name}`, asked)).rejects.toMatchObject({
      reason: 'fields.list.sizeTooSmall',
    })
  const [corner] = [{ lat: 49, lng: 15.03 }]
  // Besides the polygon, the field is returned with geometry in lat and lng. It has one entry for
  // each piece, each with closed rings, so the second starts and ends in the corner given here.
  expect(await jana.call('Orvana_Fields_GetById', _id)).toMatchObject({
    polygon: moved,
    geometry: [expect.anything(), [[corner, expect.anything(), expect.anything(), expect.anything(), corner]]],
    size: 244.1,
    can_update: false,
  })
})

// Widths are in thousandths of a degree, of which the block has 20. Listed are the typed sizes,
// cut is where the line runs, and sides tells for each field whether it lies west (0) or east (1).
// With 12 and 8 and a cut at 8 the larger field goes east, as the hectares fit there exactly.
test.each<[what: string, listed: number[], cut: number, sides: (0 | 1)[]]>([
  ['two fields', [12, 8], 8, [1, 0]],
  ['two fields, a little beside their hectares', [12, 8], 11, [0, 1]],
  ['two fields, one of which is nearly as large as typed', [15, 5], 14.3, [0, 1]],
  ['one field and two others', [9, 6, 5], 9, [0, 1, 1]],
  ['two fields and a third one', [9, 6, 5], 15, [0, 0, 1]],
  ['two fields and a third one, a little beside their hectares', [10, 6, 4], 15.3, [0, 0, 1]],
])(
  'a line across a block whose fields were made in its list is the border between %s',
  async (what, listed, cut, sides) => {
    const jana = await server.person(`${what.replace(/\W/g, '')}@farma.cz`)
    // Full height of the block, so hectares depend on the width alone.
    const slice = (from: number, to: number) => rectangle(15 + from / 1000, 49, 15 + to / 1000, 49.01)
    const parts = [slice(0, cut), slice(cut, 20)]
    // of a thousandth of a degree
    const hectares = 8.136
    const block = { polygon: slice(0, 20), land_area: { ZKOD: '9', CTVEREC: '660-1120' }, valid_from }
    const ids = asUser(jana.userId, () =>
      listed.map((part, i) => {
        const size = part * hectares
        // Every field gets the outline of the entire block, as nobody has drawn it yet, with just
        // the typed size to tell them apart.
        const land_area_id = Fields.insert({ ...block, name: `Díl ${i}`, size })
        const harvested = { valid_from: new Date(year - 2, 8, 20), valid_to: new Date(year - 1, 6, 20) }
        FieldCrops.insert({ ...harvested, land_area_id, crop_id: `${i}`, crop_name: `${i}`, covered_area: size })
        const sown = { valid_from: new Date(year, 0, 1), land_area_id }
        // Two crops stand side by side and fill the field, 2/3 and 1/3, so their sum has to follow
        // its new size.
        for (const [crop_id, share] of Object.entries({ wheat: 2 / 3, barley: 1 / 3 }))
          FieldCrops.insert({ ...sown, crop_id, crop_name: crop_id, covered_area: size * share })
        const plan = (covered_area: number, done = false) =>
          Activities.insert({ planned: true, done, land_areas: [{ land_area_id, covered_area, full_area: size }] })
        // Three plans show what may change: one on all of the field, one on half of it, and one on
        // all of it that is already done.
        plan(size)
        plan(size / 2)
        plan(size, true)
        return land_area_id
      }),
    )
    const worked = (id: string, done: boolean) =>
      Activities.find({ 'land_areas.land_area_id': id, done }).map(work => work.land_areas![0]!.covered_area)
    const lastSeason = () => jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: year - 1 })
    const grown = await lastSeason()
    await jana.call('Orvana_Fields_DrawBorder', ids[0], parts)
    // Last season's hectares stay as they were harvested, although the fields now have other
    // sizes.
    expect(await lastSeason()).toMatchObject({ crops: grown.crops.map(({ land_area_ha }) => ({ land_area_ha })) })
    const fields = Fields.find({ user_id: jana.userId }).fetch()
    // Drawing a border corrects the fields where they are. They keep their ids and do not end,
    // unlike in a division.
    expect(fields.map(({ _id, valid_to }) => [_id, valid_to])).toEqual(ids.map(id => [id, undefined]))
    for (const [i, side] of sides.entries()) {
      const onSide = listed.filter((_, other) => sides[other] === side).reduce((sum, part) => sum + part, 0)
      // Fields on one side share its width by their typed sizes. With 10, 6 and 4 and a cut at
      // 15.3 the first gets 10 × 15.3 / 16 = 9.56 and the third all of the remaining 4.7.
      const size = ((listed[i]! * [cut, 20 - cut][side]!) / onSide) * hectares
      expect(fields[i]).toMatchObject({ polygon: parts[side], size: expect.closeTo(size, 1) as number })
      const standing = FieldCrops.find({ land_area_id: ids[i], valid_to: null }).map(crop => crop.covered_area!)
      expect(standing[0]! + standing[1]!).toBeCloseTo(fields[i]!.size!, 2)
      // what is still to be done on all of the field goes with it
      const had = listed[i]! * hectares
      // The plan on half of the field keeps its hectares, since it never meant the whole. Sets are
      // compared because the order of the works does not matter.
      expect(new Set(worked(ids[i]!, false))).toEqual(new Set([fields[i]!.size, had / 2]))
      // Work that is done keeps the hectares it was done on.
      expect(worked(ids[i]!, true)).toEqual([had])
    }
  },
)

test('clover and lucerne that stand on have no more land than their field, once its border is drawn', async () => {
  const jana = await server.person('jetel@farma.cz')
  const crops = asUser(jana.userId, () => {
    const field = Fields.findOne(Fields.insert({ name: 'Lán', size: 6, valid_from }))!
    const sown = { land_area_id: field._id, valid_from: new Date(year - 1, 2, 1) }
    const ids = [4, 2].map(covered_area => FieldCrops.insert({ ...sown, crop_id: `${covered_area}`, covered_area }))
    // From 6 to 4.5 ha is a factor of 0.75, so 4 and 2 ha become 3 and 1.5. Read by the ids from
    // before, so the same records must carry the new hectares.
    fieldResized({ field, size: 4.5, since: new Date(year, 3, 20) })
    return ids
  })
  expect(crops.map(crop => FieldCrops.findOne(crop)!.covered_area)).toEqual([3, 1.5])
})

// The first division gives (1) and (2). Dividing (2) continues with (3) and (4), and does not
// append a second suffix to the name of the part. A field without a name has parts without a
// leading dash.
test.each([
  ['Lán', ['Lán - nová parcela (1)', 'Lán - nová parcela (3)', 'Lán - nová parcela (4)']],
  [undefined, ['nová parcela (1)', 'nová parcela (3)', 'nová parcela (4)']],
])('parts of a part are called after the whole, each by a name of its own: %s', async (name, expected) => {
  const jana = await server.person(`jmena${expected[0]!.length}@farma.cz`)
  const divide = (_id: string, parts: Polygon[]) =>
    jana.call<Field[]>('Orvana_Fields_CreateNewFieldsFromPolygons', _id, parts)
  const field = { polygon: rectangle(15, 49, 15.02, 49.01), valid_from, ...(name && { name }) }
  const [, second] = await divide(
    asUser(jana.userId, () => Fields.insert(field)),
    halves(),
  )
  await divide(second!._id, [rectangle(15.01, 49, 15.015, 49.01), rectangle(15.015, 49, 15.02, 49.01)])
  // In a query null also matches a missing valid_to, so this finds the fields that have not ended.
  // The whole and its part (2) drop out.
  const now = { user_id: jana.userId, valid_to: null }
  expect(Fields.find(now).map(part => part.name).sort()).toEqual(expected) // prettier-ignore
})

test('land that was divided or joined is there once, whatever is opened again', async () => {
  const jana = await server.person('vrat@farma.cz')
  const call = (name: string, ...args: unknown[]) => jana.call(`Orvana_Fields_${name}`, ...args)
  const _id = (await call('CreateField', {
    name: 'Lán',
    polygon: rectangle(15, 49, 15.02, 49.01),
    valid_from,
  })) as string
  const parts = (await call('CreateNewFieldsFromPolygons', _id, halves())) as Field[]
  const taken = { reason: 'fields.landIsTaken' }
  // Asks for the whole without an end, which is refused or granted depending on who has the land
  // at that moment.
  const open = () => call('UpdateFieldValidity', { _id, valid_from })
  await expect(open()).rejects.toMatchObject(taken)
  // Five days beyond the start of the parts, so whole and parts would overlap for that time. This
  // has a reason of its own, as an end is given.
  const longer = call('UpdateFieldValidity', { _id, valid_from, valid_to: addDays(parts[0]!.valid_from, 5) })
  await expect(longer).rejects.toMatchObject({ reason: 'fields.landIsLaters' })
  expect(await call('GetLandBelow', { _id, valid_from }), 'nobody is asked what is refused in any case').toEqual([])
  // the form names the day alone, and may still say since when a field is there
  const day = new Date(parts[0]!.valid_from)
  day.setHours(0, 0, 0, 0)
  // Midnight lies before the moment of the division. Taken literally it would leave hours in which
  // nobody has the land, so the stored end has to remain the instant at which the parts begin.
  await call('UpdateFieldValidity', { _id, valid_from: new Date(2019, 0, 1), valid_to: day })
  await call('UpdateFieldValidity', { _id: parts[0]!._id, valid_from: day })
  expect(Fields.findOne(_id)!.valid_to).toEqual(parts[0]!.valid_from)

  await call('ArchiveField', { _id: parts[0]!._id })
  // One part is archived, but the other still has half of the land. The whole can come back once
  // both are gone.
  await expect(open()).rejects.toMatchObject(taken)
  await call('ArchiveField', { _id: parts[1]!._id })
  await open()
  // The same rule the other way round: a part cannot return while the whole is open, but can after
  // the whole has been archived.
  await expect(call('UnArchiveField', { _id: parts[1]!._id })).rejects.toMatchObject(taken)
  await call('ArchiveField', { _id })
  await call('UnArchiveField', { _id: parts[1]!._id })
})

test('land that another field has is told before a field comes back, or gets more years', async () => {
  const jana = await server.person('znovu@farma.cz')
  const call = <T = unknown>(name: string, ...args: unknown[]) => jana.call<T>(`Orvana_Fields_${name}`, ...args)
  const [began, later] = [new Date(year - 6, 0, 1), new Date(year, 0, 1)]
  const field = { polygon: rectangle(15, 49, 15.01, 49.01) }
  const first = await call<string>('CreateField', { name: 'Starý', ...field, valid_from: began })
  // Returns the names of other fields on the same land in the asked time. Without times it asks
  // about the field as it is stored.
  const below = async (_id: string, times = {}) =>
    (await call<{ name: string }[]>('GetLandBelow', { _id, ...times })).map(({ name }) => name)

  await call('ArchiveField', { _id: first })
  const second = await call<string>('CreateField', { name: 'Nový', ...field, valid_from: later })
  // The archived field had no end, so it would overlap with the newer one from this January on.
  // This is a notice and no refusal: the call that brings it back succeeds.
  expect(await below(first)).toEqual(['Nový'])
  await call('UnArchiveField', { _id: first })
  // One millisecond before the newer field starts, so the two touch without overlapping.
  const last = new Date(later.getTime() - 1)
  await call('UpdateFieldValidity', { _id: first, valid_from: began, valid_to: last })

  expect(await below(second, { valid_from: later })).toEqual([])
  // Starting a year earlier reaches into the time of the old field. An earlier start of the old
  // one meets nobody, but leaving out its end does.
  expect(await below(second, { valid_from: new Date(year - 1, 0, 1) })).toEqual(['Starý'])
  expect(await below(first, { valid_from: new Date(year - 8, 0, 1), valid_to: last })).toEqual([])
  expect(await below(first, { valid_from: began })).toEqual(['Nový'])
})

test('a field that has ended stays as it was', async () => {
  const jana = await server.person('skoncilo@farma.cz')
  const polygon = rectangle(15, 49, 15.01, 49.01)
  const _id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  const strip = { name: 'Souvrať', width: 6, field_id: _id, polygon }
  const buffer = await jana.call<string>('Orvana_Fields_SubmitBuffer', strip)
  // The end lies in the past. The field keeps its record and strip, but the five changes below are
  // refused for the same reason.
  await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from, valid_to: new Date(year - 1, 0, 1) })
  for (const [name, change] of [
    ['UpdateFieldName', { _id, name: 'Jiný' }],
    ['UpdateFieldGeometryPath', { _id, polygon: rectangle(15, 49, 15.02, 49.01), size: 1 }],
    ['SubmitBuffer', strip],
    ['SetBufferActive', { _id: buffer, active: true }],
    ['RemoveBuffer', { _id: buffer }],
  ] as const)
    await expect(jana.call(`Orvana_Fields_${name}`, change)).rejects.toMatchObject({ reason: 'fields.ended' })
  // nothing has taken its place, so it may go on
  await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  // The name that was refused above is accepted now, so the refusal depended on the end alone.
  await jana.call('Orvana_Fields_UpdateFieldName', { _id, name: 'Jiný' })
})

test('parts with more corners than land has are refused before they are worked out', async () => {
  const jana = await server.person('hreben@farma.cz')
  const polygon = rectangle(15, 49, 15.02, 49.01)
  const id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from })
  // Zigzags between the west and east edge, two corners on each side in turn, while it climbs by
  // 1e-7 degrees a corner. Valid as a ring, with 9002 positions.
  const comb = (south: number) => {
    const corners = Array.from({ length: 9000 }, (_, i) => [15 + (i % 4 < 2 ? 0 : 0.02), south + i * 1e-7])
    return { type: 'Polygon', coordinates: [[...corners, [15, south + 0.001], corners[0]]] }
  }
  // Six combs, one above the other at a distance of 0.001 degrees, with about 54,000 positions in
  // all.
  const parts = Array.from({ length: 6 }, (_, i) => comb(49 + i / 1000))
  const divided = jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', id, parts)
  await expect(divided).rejects.toMatchObject({ reason: 'fields.split.tooDetailed' })

  // the strips are cut with every part
  const brook = Array.from({ length: 9000 }, (_, i) => [15.02 - i / 450_000, 49.001 + (i % 2) / 1e6])
  const strip = { type: 'Polygon', coordinates: [[[15, 49], [15.02, 49], ...brook, [15, 49]]] } // prettier-ignore
  const along = { field_id: id, name: 'Potok', width: 100, type: 'line', active: true, polygon: strip }
  await jana.call('Orvana_Fields_SubmitBuffer', along)
  const into = (count: number) => {
    const east = (i: number) => 15 + (0.02 * i) / count
    const parts = Array.from({ length: count }, (_, i) => rectangle(east(i), 49, east(i + 1), 49.01))
    return jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', id, parts)
  }
  // A strip of 9000 corners cut with 100 parts is ten times the work of cutting it with 10. The
  // parts have four corners each, so the strip is what is too detailed.
  await expect(into(100)).rejects.toMatchObject({ reason: 'fields.buffers.tooDetailed' })
  // Works on the same field, which the refusal before left undivided.
  expect(await into(10)).toHaveLength(10)
})

test('a field has only as many strips as can be cut at once when its land changes', async () => {
  const jana = await server.person('pasy@farma.cz')
  const square = rectangle(15, 49, 15.02, 49.01)
  const [[start, ...corners] = []] = square.coordinates
  // Replaces the straight southern edge by 9000 points. The first equals the corner where the
  // square starts, and is skipped when the ring is put together.
  const brook = Array.from({ length: 9000 }, (_, i) => [15 + i / 450_000, 49 - (i % 2) / 1e6])
  const winding = { ...square, coordinates: [[start!, ...brook.slice(1), ...corners]] }
  const land_area = { IDDPB: '80', ZKOD: '80', CTVEREC: '660-1120' }
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area, polygon: winding, size: 160 }))
  const besideIt = rectangle(15, 49.001, 15.001, 49.002)
  // Each strip is a call of its own, so the refusal may come from any of them. By default the
  // strip is a small rectangle, so the corners are those of the field.
  const fieldWith = async (polygon: object, strips: number, drawn = besideIt) => {
    const field = { name: 'Lán', polygon, land_area, valid_from }
    const _id = await jana.call<string>('Orvana_Fields_CreateField', field)
    const strip = { field_id: _id, name: 'Mez', width: 6, type: 'line', polygon: drawn }
    for (let i = 0; i < strips; i++) await jana.call('Orvana_Fields_SubmitBuffer', strip)
    return _id
  }
  const refused = { reason: 'fields.buffers.tooDetailed' }
  await expect(fieldWith(winding, 15)).rejects.toMatchObject(refused)
  // few corners, but each strip would fall into hundreds of pieces
  const teeth = Array.from({ length: 120 }, (_, i) => [1 - i / 120, i % 4 < 2 ? 1 : 0.01])
  const comb = [[0, 0], [1, 0], ...teeth, [0, 0]] // prettier-ignore
  const drawn = (corners: number[][]): Polygon => ({
    type: 'Polygon',
    coordinates: [corners.map(([x = 0, y = 0]) => [15 + x / 50, 49 + y / 100])],
  })
  // Swapping x and y lays the teeth crosswise to those of the field. 30 by 30 teeth meet in about
  // 900 places, though either outline has little more than 120 corners.
  const turned = drawn(comb.map(([x = 0, y = 0]) => [y, x]))
  await expect(fieldWith(drawn(comb), 25, turned)).rejects.toMatchObject(refused)
  // The strips are made while the outline is still a plain square. The winding one comes in with
  // the new shape, when the strips are cut to it.
  const reshape = async (strips: number) =>
    jana.call('Orvana_Fields_ReshapeField', {
      _id: await fieldWith(square, strips),
      polygon: winding,
      since: new Date(),
    })
  await reshape(3)
  await expect(reshape(15)).rejects.toMatchObject(refused)
  // by now these fields have more strips together than one may have
  const joined = { code: '80', square: '660-1120', fields: [{ name: 'Celé', size: 160 }] }
  await expect(jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', joined)).rejects.toMatchObject(refused)
})

// Both cases have the same dates, and the crop alone decides. Wheat is harvested in the summer
// before, so it does not count beside the barley even though its record runs on until March.
// Clover stands until it is ploughed, and counts in this season too.
test.each([
  ['wheat that was harvested last summer', '105', ['96']],
  ['clover that was ploughed for it', 'grows', ['96', 'grows']],
])('beside the barley of spring counts %s: %s', async (name, crop_id, grown) => {
  const jana = await server.person(`${name.replaceAll(' ', '')}@farma.cz`)
  const land_area_id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Cíp', size: 10, valid_from })
  const submit = (crop: object) => jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, ...crop })
  // Ends the day before the barley starts, so the two never overlap, but its last months fall into
  // the season that is asked for.
  await submit({ crop_id, valid_from: new Date(year - 2, 9, 1), valid_to: new Date(year, 2, 14) })
  await submit({ crop_id: '96', valid_from: new Date(year, 2, 15) })
  const { crops } = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: year })
  expect(crops.map(crop => crop.crop_id).sort()).toEqual(grown)
})
