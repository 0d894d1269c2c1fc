/*
 * Edits the list of fields on a land block and checks what is then stored: sizes, outlines, crops,
 * land use, beginnings, and whether a field follows its block. The tests share one server and one
 * client, so they keep apart by block code. Most of them read the rows with onBlock, change some,
 * and pass the rows as read to save as the state before the edit, from which a change made in
 * between is recognized. Table cases count land in units of one slice, so that expected shares are
 * small round numbers.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { Activities } from '../../../activities/data/activities.ts'
import '../../../activities/server/index.ts'
import { cutByLine } from '../../../core/data/geometry/index.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { storedHectares } from '../../../fields/data/outlineCheck.ts'
import { hectaresOn } from '../../../fields/data/pastLand.ts'
import { FieldsGroups } from '../../../fields/data/fieldsGroups.ts'
import type { FieldsOnBlock } from '../../../fields/data/fieldsOnBlock.ts'
import { EagriCrops } from '../../data/codeLists/crops.ts'
import { EagriLandAreas, type FieldsCheck } from '../../data/landBlocks.ts'
import '../../../fields/server/index.ts'
import '../../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // The tests that submit a crop through the server method refer to this code list entry by its
  // id.
  EagriCrops.insert({ _id: 'wheat', 'lpi:ID': 'wheat', 'lpi:NAZEV': 'wheat' })
})
afterAll(() => server.close())

const square = '660-1120'
const since = new Date(2020, 0, 1)
/**
 * Such a block has a size but no outline, and it is valid from 2015, before the fields that begin
 * in 2020.
 */
const addBlock = (code: string, size: number) =>
  asUser(jana.userId, () =>
    EagriLandAreas.insert({
      size,
      land_area: { IDDPB: code, ZKOD: code, CTVEREC: square, VYMERA: String(size), PLATNOSTOD: '2015-05-01' },
    }),
  )
const onBlock = (code: string) => jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', code, new Date())
/**
 * The two optional arguments are left out of the call when not given, instead of being sent as
 * undefined. An empty array for before is still sent, and it says that the edit began with no
 * fields.
 */
const save = (code: string, fields: object[], before?: object[], resizedSince?: Date) =>
  jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
    code,
    square,
    fields,
    validIn: new Date(),
    ...(before && { before: { fields: before } }),
    ...(resizedSince && { resizedSince }),
  })
const meanwhile = { error: 'common.changedMeanwhile' }
/** Land between two meridians; a thousandth of a degree has some eight hectares. */
const slice = (from: number, to: number) => ({
  type: 'Polygon' as const,
  coordinates: [[from, to, to, from, from].map((x, i) => [15 + x / 1000, i === 2 || i === 3 ? 49.41 : 49.4])],
})

test('a list with more fields than any block has is refused', async () => {
  // The rows add up to 2.01 ha on a block of 5 ha, so it is their number that is refused and not
  // their area.
  const rows = Array.from({ length: 201 }, (_, i) => ({ name: `Díl ${i}`, size: 0.01, valid_from: since }))
  addBlock('many', 5)
  await expect(save('many', rows)).rejects.toMatchObject({ error: 501 })
})

test('who edits a block that a colleague has divided meanwhile is told, and may have the whole back with its crop', async () => {
  addBlock('1', 25.35)
  await save('1', [{ name: 'U Boží muky', size: 25.35, valid_from: since }])
  // These rows are kept as the stale state: they are right for the division below, and out of date
  // for the rename after it.
  const { fields: began } = await onBlock('1')
  const [whole] = began
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', {
    land_area_id: whole!._id,
    crop_id: 'wheat',
    valid_from: since,
  })

  const today = new Date(new Date().setHours(0, 0, 0, 0))
  await save(
    '1',
    [
      { ...whole, size: 15 },
      { name: 'Díl', size: 10.35, valid_from: today },
    ],
    began,
  )
  const divided = (await onBlock('1')).fields
  // Without a comparator the sizes are sorted as text, which gives the same order here because
  // both have two digits before the point.
  expect(divided.map(field => field.size).sort()).toEqual([10.35, 15])

  const renamed = [{ ...whole, name: 'U Božích muk' }]
  // The refusal carries the rows as they are now, who changed them and what kind of change it was,
  // so that the editor can decide from there.
  await expect(save('1', renamed, began)).rejects.toMatchObject({
    ...meanwhile,
    details: { fields: ['fields'], now: { fields: divided }, who: 'jana', what: 'fields.blocks.isDivided' },
  })
  // A refused save must leave both parts as they were, not store some of the rows.
  expect((await onBlock('1')).fields).toEqual(divided)

  // The same row goes through once the current parts are given as the state before. It names the
  // field as it was before the division and has its full 25.35 ha, and the other part is absent,
  // so one field is left.
  await save('1', renamed, divided)
  const { fields: back } = await onBlock('1')
  expect(back).toMatchObject([{ name: 'U Božích muk', size: 25.35 }])
  // The crop was cut down with the division, so it has to cover the full area again and not the 15
  // ha of one part.
  expect(FieldCrops.find({ land_area_id: back[0]!._id, archived: null }).fetch()).toMatchObject([
    { crop_id: 'wheat', covered_area: 25.35 },
  ])
})

test('what a farmer has said of the use of his land holds for its parts, and for what they become together', async () => {
  addBlock('31', 10)
  await save('31', [{ name: 'Louka', size: 10, valid_from: since }])
  const [whole] = (await onBlock('31')).fields
  await jana.call('Orvana_Fields_SetLandUse', { _id: whole!._id, landUse: 'T' })
  // The land use is read from the stored field, since the test compares what is kept there and not
  // what the list shows. The pairs are sorted as text, so 4 comes before 6.
  const usesOf = async () => {
    const { fields } = await onBlock('31')
    return fields.map(({ _id, size }) => [size, Fields.findOne(_id)?.land_area?.KULTURA])
  }
  const today = new Date(new Date().setHours(0, 0, 0, 0))
  const rest = { ...whole, size: 6 }
  await save('31', [rest, { name: 'Díl', size: 4, valid_from: today }])
  expect((await usesOf()).sort()).toEqual([
    [4, 'T'],
    [6, 'T'],
  ])
  // This row has no id and no state before is sent, so the land use can't come from a row that
  // names an old field; it has to be taken over from the parts whose land this is.
  await save('31', [{ name: 'Celá louka', size: 10, valid_from: new Date() }])
  expect(await usesOf()).toEqual([[10, 'T']])
})

test('parts drawn on the map are joined by giving one of them the land of the other', async () => {
  addBlock('6', 160)
  const land_area = { IDDPB: '6', ZKOD: '6', CTVEREC: square }
  const half = (west: number) => ({
    type: 'Polygon' as const,
    coordinates: [
      [
        [west, 49],
        [west + 0.01, 49],
        [west + 0.01, 49.01],
        [west, 49.01],
        [west, 49],
      ],
    ],
  })
  // The two squares meet at 15.01. Each is stated as 80 ha though its outline measures about 81.3,
  // so the size and the outline of the joined field can be told apart.
  for (const west of [15, 15.01])
    asUser(jana.userId, () =>
      Fields.insert({ name: `Díl ${west}`, size: 80, valid_from: since, land_area, polygon: half(west) }),
    )
  const { fields } = await onBlock('6')
  // One row gets all 160 ha and the other is still in the list with its own 80, which makes 240 ha
  // on a block of 160.
  await save('6', [{ ...fields[0], size: 160 }], fields)
  const joined = (await onBlock('6')).fields
  expect(joined).toMatchObject([{ size: 160 }])
  // The outline is that of both squares, twice 81.3 ha, while the stated size stays 160. Zero
  // digits allow a difference below 0.5.
  expect(storedHectares(Fields.findOne(joined[0]!._id)!.polygon!)).toBeCloseTo(162.6, 0)

  // once that is taken back, nobody is told of it who edits the list
  await jana.call('Orvana_Fields_ArchiveField', { _id: joined[0]!._id })
  // Setting the beginning again, with no end, brings both parts back to the list, as the count
  // below confirms.
  for (const { _id } of fields) await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from: since })
  const { fields: began } = await onBlock('6')
  expect(began).toHaveLength(2)
  await jana.call('Orvana_Fields_UpdateFieldName', { _id: began[0]!._id, name: 'Pod dubem' })
  const renamed = save('6', [{ ...began[0], name: 'U dubu' }, began[1]!], began)
  // The joining has been undone, so the message must speak of a changed field, the rename just
  // before, and not of a block that was joined or divided.
  await expect(renamed).rejects.toMatchObject({ details: { what: 'fields.blocks.isChanged' } })
})

test('parts that were cut on the map are joined without the cut, some of them or all', async () => {
  addBlock('61', 81.3)
  const land_area = { IDDPB: '61', ZKOD: '61', CTVEREC: square }
  const ring = [0, 1, 1, 0, 0].map((east, i) => [15 + east / 100, i === 2 || i === 3 ? 49.01 : 49])
  const polygon = { type: 'Polygon' as const, coordinates: [ring] }
  const whole = asUser(jana.userId, () =>
    Fields.insert({ name: 'Lán', size: 81.3, valid_from: since, land_area, polygon }),
  )
  // The line starts south of the field and ends north of it, so it crosses the outline completely.
  // The parts go through the same server method as a division on the map.
  const divide = async (id: string, longitude: number) => {
    const cut = [48.99, 49.02].map(north => [longitude, north])
    const parts = cutByLine(Fields.findOne(id)!.polygon!, { type: 'LineString', coordinates: cut })
    await jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', id, parts)
  }
  await divide(whole, 15.004)
  // The first cut leaves strips of 4 and 6 thousandths of a degree. The larger one is cut again at
  // 15.007, which gives 4, 3 and 3.
  const rest = (await onBlock('61')).fields.sort((one, other) => other.size! - one.size!)[0]!
  await divide(rest._id!, 15.007)
  const outlines = async () => (await onBlock('61')).fields.map(({ _id }) => Fields.findOne(_id)!.polygon!)
  // Two levels are flattened down to bare numbers, two for a point. A plain rectangle counts 5,
  // because the closing point is there twice, and any leftover of a cut would add to that.
  const corners = async () => (await outlines()).map(outline => outline.coordinates.flat(2).length / 2)

  const { fields } = await onBlock('61')
  // Sorting by size puts the two strips of 3 before the one of 4, so those that are joined first
  // are neighbours along the second cut. The sort works in place, so the same order is sent as the
  // state before.
  const [west, ...others] = fields.sort((one, other) => one.size! - other.size!)
  expect(fields).toHaveLength(3)
  await save('61', [{ ...west, size: west!.size! + others[0]!.size! }, others[1]!], fields)
  expect(await corners()).toEqual([5, 5])
  const { fields: two } = await onBlock('61')
  await save('61', [{ ...two[0], size: 81.3 }], two)
  // After the last joining the outline has to equal the first one point by point, not just measure
  // the same.
  expect(await outlines()).toEqual([polygon])
})

test('a part that is made in the list has the outline and the past of the field whose land it takes', async () => {
  const from = (west: number, east: number) => ({
    type: 'Polygon' as const,
    coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.31 : 49.3])],
  })
  const polygon = from(15, 15.02)
  const land_area = { IDDPB: '62', ZKOD: '62', CTVEREC: square }
  const [west, east] = asUser(jana.userId, () => {
    EagriLandAreas.insert({ size: storedHectares(polygon), land_area, polygon })
    return [from(15, 15.012), from(15.012, 15.02)].map(polygon =>
      Fields.insert({ name: 'Díl', size: storedHectares(polygon), valid_from: since, land_area, polygon }),
    )
  })
  const { fields } = await onBlock('62')
  // Takes the row as it was read and lowers its size, so the hectares lost by either field can be
  // matched with those of a new one.
  const lessBy = (id: string | undefined, hectares: number) => {
    const field = fields.find(({ _id }) => _id === id)!
    return { ...field, size: field.size! - hectares }
  }
  const today = new Date(new Date().setHours(0, 0, 0, 0))
  // The new rows come in the opposite order to the fields that give the land: 10 ha is first here,
  // but the first field loses 20. A match by position would fail.
  const added = [10, 20].map(size => ({ name: `Nový ${size}`, size, valid_from: today }))
  await save('62', [lessBy(west, 20), lessBy(east, 10), ...added], fields)
  const made = (await onBlock('62')).fields.map(({ _id }) => Fields.findOne(_id)!)
  const placeOf = (name: string) => {
    const { polygon, previous_field_id } = made.find(field => field.name === name)!
    return [polygon, previous_field_id]
  }
  // The new part gets the outline of the whole field from which it takes land, not a piece of it,
  // as the list doesn't say where the 20 ha lie.
  expect(placeOf('Nový 20')).toEqual([from(15, 15.012), west])
  expect(placeOf('Nový 10')).toEqual([from(15.012, 15.02), east])
})

// Numbers are units of one slice on a block of ten. In the second pair of fields, 6 and 4 become 5
// and 2, so a new field of 3 takes 1 and 2 from them: its outline spans 0-10 and its crops are 0:
// 1, 1: 2. Land that nobody had drawn brings no crop. In the last case 1 comes from a field and 2
// from the rest, yet the one crop covers all 3.
test.each<[string, drawn: number[], left: number[], added: number[], places: string, crops: string[]]>([
  ['the rest of the block', [6], [6], [4], '6-10', ['']],
  ['the rest of the block, among several new ones', [6], [6], [3, 1], '6-10 6-10', ['', '']],
  ['land of two drawn fields', [6, 4], [5, 2], [3], '0-10', ['0: 1, 1: 2']],
  ['land of two drawn fields beside a third one', [4, 3, 3], [3, 3, 1], [3], '0-10', ['0: 1, 2: 2']],
  ['land of two drawn fields for two new ones', [6, 4], [4, 2], [3, 1], '0-10 0-6', ['0: 1, 1: 2', '0: 1']],
  ['a whole drawn field, and land of another one', [4, 6], [0, 5], [5], '0-10', ['0: 4, 1: 1']],
  ['land of one drawn field, and the rest', [4, 4], [4, 3], [3], '4-10', ['1: 3']],
])(
  'a field that is made in the list has the outline and the crops of what it takes: %s',
  async (what, drawn, left, added, places, crops) => {
    const unit = storedHectares(slice(0, 1))
    const land_area = { IDDPB: what, ZKOD: what, CTVEREC: square }
    asUser(jana.userId, () => {
      EagriLandAreas.insert({ size: 10 * unit, land_area, polygon: slice(0, 10) })
      // The fields are laid end to end from the western edge, with the sum carrying the end of one
      // to the start of the next. Sizes 6 and 4 give slices 0-6 and 6-10.
      drawn.reduce((from, size, i) => {
        const polygon = slice(from, from + size)
        const field = { name: `Díl ${i}`, size: size * unit, valid_from: since, land_area, polygon }
        // The crop has the number of its field as its id and no covered area, so it shows later
        // from which field a piece of land came.
        FieldCrops.insert({ land_area_id: Fields.insert(field), crop_id: `${i}`, crop_name: `${i}`, valid_from: since })
        return from + size
      }, 0)
    })
    const { fields } = await onBlock(what)
    // The last character of the name finds the new size, so the order of the list doesn't matter.
    // A size of 0 means that the field is removed, and its row is left out.
    const kept = fields
      .map(field => ({ ...field, size: left[Number(field.name.at(-1))]! * unit }))
      .filter(({ size }) => size)
    const made = added.map((size, i) => ({ name: `Nový ${i}`, size: size * unit, valid_from: new Date() }))
    await save(what, [...kept, ...made], fields)
    const now = (await onBlock(what)).fields.filter(({ name }) => name.startsWith('Nový'))
    const lands = now.map(({ _id }) => {
      const corners = Fields.findOne(_id!)!.polygon!.coordinates.flat(9) as number[]
      // Flattening makes this work for one polygon as well as for several. Longitudes are near 15
      // and latitudes near 49, so the limit of 20 separates them, and 15.006 becomes 6.
      const longitudes = corners.filter(degrees => degrees < 20).map(degrees => Math.round((degrees - 15) * 1000))
      return `${Math.min(...longitudes)}-${Math.max(...longitudes)}`
    })
    expect(lands.join(' ')).toBe(places)
    // A crop without a covered area stands for the whole field, so the field's size is used in its
    // place. Results are in units, rounded to hundredths.
    const grown = now.map(({ _id, size }) =>
      FieldCrops.find({ land_area_id: _id, archived: null }, { sort: { crop_id: 1 } })
        .map(({ crop_id, covered_area = size }) => `${crop_id}: ${Math.round((covered_area * 100) / unit) / 100}`)
        .join(', '),
    )
    expect(grown).toEqual(crops)
  },
)

// The fields begin with 6, 4 and 5 units on a block of 16, so 1 unit belongs to nobody. With 3, 8
// and 5 the second grows by 4, of which the first gave 3: its crops are 0: 3, 1: 4, and the last
// unit has none. In the case with a new field, the 4 units of the removed one are split 2 and 2.
test.each<[what: string, now: number[], crops: string[], more?: { added?: number; isCorrected?: boolean }]>([
  ['one gives 2 ha to another', [4, 6, 5], ['0: 4', '0: 2, 1: 4', '2: 5']],
  ['one gives 1 ha to each of the others', [4, 5, 6], ['0: 4', '0: 1, 1: 4', '0: 1, 2: 5']],
  ['one gives 3 ha to another, which has 1 ha more of nobody', [3, 8, 5], ['0: 3', '0: 3, 1: 4', '2: 5']],
  ['two give 1 ha each to the third', [5, 3, 7], ['0: 5', '1: 3', '0: 1, 1: 1, 2: 5']],
  ['one is gone, another gives 1 ha, and the third has both', [5, 0, 10], ['0: 5', '0: 1, 1: 4, 2: 5']],
  ['one is gone, and the third has all of it, but not the 1 ha that another lost', [5, 0, 9], ['0: 5', '1: 4, 2: 5']],
  [
    'one is gone, and its land is a neighbour’s and a new one’s',
    [8, 0, 5],
    ['0: 6, 1: 2', '2: 5', '1: 2'],
    { added: 2 },
  ],
  [
    'one had 2 ha too many all the time, and another too few',
    [4, 6, 5],
    ['0: 4', '1: 6', '2: 5'],
    { isCorrected: true },
  ],
])(
  'hectares that pass between fields of a block take their crop along: %s',
  async (what, now, crops, { added, isCorrected } = {}) => {
    const unit = storedHectares(slice(0, 1))
    const land_area = { IDDPB: what, ZKOD: what, CTVEREC: square }
    // The fields share the outline of the whole block, so it can't tell whose land went where; the
    // sizes have to decide.
    const polygon = slice(0, 16)
    asUser(jana.userId, () => {
      EagriLandAreas.insert({ size: 16 * unit, land_area, polygon })
      for (const [i, size] of [6, 4, 5].entries()) {
        const field = { name: `Díl ${i}`, size: size * unit, valid_from: since, land_area, polygon }
        FieldCrops.insert({ land_area_id: Fields.insert(field), crop_id: `${i}`, crop_name: `${i}`, valid_from: since })
      }
    })
    const { fields } = await onBlock(what)
    // Only the first field is put into the group and the plan, so that they can be checked against
    // the places where crop 0 ends up.
    const land_areas = fields.flatMap(({ _id = '', name, size: covered_area }) =>
      name === 'Díl 0' ? { land_area_id: _id, covered_area } : [],
    )
    const [group, plan] = asUser(jana.userId, () => [
      FieldsGroups.insert({ name: what, land_areas, covered_area: 6 * unit }),
      Activities.insert({ planned: true, done: false, land_areas }),
    ])
    const listed = fields.map(field => ({ ...field, size: now[Number(field.name.at(-1))]! * unit }))
    const today = new Date(new Date().setHours(0, 0, 0, 0))
    const made = added ? [{ name: 'Nový', size: added * unit, valid_from: today }] : []
    // The date says that land changed hands today. Without it the sizes are a correction of what
    // was wrong before, and the crops stay where they were, as in 0: 4, 1: 6.
    await save(what, [...listed.filter(({ size }) => size), ...made], fields, isCorrected ? undefined : today)
    // Sorting by name puts the new field last, which is the order of the expected crops.
    const there = (await onBlock(what)).fields.sort((one, other) => one.name.localeCompare(other.name))
    const grown = there.map(({ _id, size }) =>
      FieldCrops.find({ land_area_id: _id, archived: null }, { sort: { crop_id: 1 } })
        .map(({ crop_id, covered_area = size }) => `${crop_id}: ${Math.round((covered_area * 100) / unit) / 100}`)
        .join(', '),
    )
    expect(grown).toEqual(crops)
    // a group of the first one, and what is planned there, have the land on which its crop grows
    const ofFirst = crops.flatMap(each => /0: (\d)/.exec(each)?.[1] ?? []).map(Number)
    // The expected shares are read out of the crops. From 0: 4, then 0: 1, 1: 4, then 0: 1, 2: 5
    // come 4, 1 and 1, so the group and the plan must have gained two fields.
    for (const { land_areas = [] } of [FieldsGroups.findOne(group)!, Activities.findOne(plan)!])
      expect(land_areas.map(({ covered_area }) => Math.round(covered_area! / unit)).sort()).toEqual(ofFirst.sort())
  },
)

// The fields have 6, 4 and 5 units from north to south by name, and the middle one of 4 goes
// unless a sixth value keeps it. If the last grows from 5 to 9, its outline becomes 9 and the
// first stays at 6 though it has less. If it grows to 10, the extra unit must come from the first,
// so its outline covers all 15. Growth of 0.1 is too little to earn the removed outline.
test.each<[has: string, kept: number, grown: number, added: number, outlines: number[], middle?: number]>([
  ['a neighbour, and not another one that has less', 5, 9, 0, [6, 9]],
  ['a neighbour and a new field', 6, 7, 2, [6, 9, 4]],
  ['a new field, if a neighbour has hardly more', 6, 5.1, 3.9, [6, 5, 4]],
  ['both neighbours, until somebody draws their border', 8, 7, 0, [10, 15]],
  ['a neighbour, with that of another one that has less', 5, 10, 0, [6, 15]],
  ['itself, if it is there, with that of a neighbour whose land it got', 4, 5, 0, [6, 10, 5], 6],
])('the outline of a removed field has %s', async (what, kept, grown, added, outlines, middle) => {
  const unit = storedHectares(slice(0, 1))
  const land_area = { IDDPB: what, ZKOD: what, CTVEREC: square }
  const lands = { Horní: slice(0, 6), Střední: slice(6, 10), Dolní: slice(10, 15) }
  asUser(jana.userId, () => {
    EagriLandAreas.insert({ size: 15 * unit, land_area, polygon: slice(0, 15) })
    for (const [name, polygon] of Object.entries(lands))
      Fields.insert({ name, size: storedHectares(polygon), valid_from: since, land_area, polygon })
  })
  const { fields } = await onBlock(what)
  const today = new Date(new Date().setHours(0, 0, 0, 0))
  const sized = (name: string, size: number) => ({ ...fields.find(field => field.name === name), size: size * unit })
  const made = added ? [{ name: 'Nový', size: added * unit, valid_from: today }] : []
  // When the middle field stays, it grows from 4 to 6 while the first falls from 6 to 4, so its
  // outline becomes the two together, 10.
  const stays = middle ? [sized('Střední', middle)] : []
  await save(what, [sized('Horní', kept), ...stays, sized('Dolní', grown), ...made], fields, today)
  const there = (await onBlock(what)).fields
  // A name that isn't on the block adds nothing to the result, so the expected list is as long as
  // the number of fields left.
  const hectaresOf = (wanted: string) =>
    there.flatMap(({ _id, name }) => (name === wanted ? storedHectares(Fields.findOne(_id)!.polygon!) / unit : []))
  expect(['Horní', 'Střední', 'Dolní', 'Nový'].flatMap(hectaresOf).map(Math.round)).toEqual(outlines)
})

test('what was divided on the map today is joined and divided anew the same day, and its land never counts twice', async () => {
  const part = (west: number) => ({
    type: 'Polygon' as const,
    coordinates: [[west, west + 0.01, west + 0.01, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.01 : 49])],
  })
  const polygon = {
    type: 'Polygon' as const,
    coordinates: [[15, 15.02, 15.02, 15, 15].map((x, i) => [x, i === 2 || i === 3 ? 49.01 : 49])],
  }
  const size = storedHectares(polygon)
  addBlock('7', size)
  const land_area = { IDDPB: '7', ZKOD: '7', CTVEREC: square }
  const whole = asUser(jana.userId, () => Fields.insert({ name: 'Lán', size, valid_from: since, land_area, polygon }))
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id: whole, crop_id: 'wheat', valid_from: since })
  await jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', whole, [part(15), part(15.01)])
  // The moment of the division is taken from the end of the whole field, to compare the later
  // beginnings with it.
  const divided = Fields.findOne(whole)!.valid_to!
  const today = new Date(new Date(divided).setHours(0, 0, 0, 0))

  const { fields: parts } = await onBlock('7')
  expect(parts).toHaveLength(2)
  // The row asks for midnight, which is before the division. The check below shows that a later
  // beginning is stored.
  await save('7', [{ ...parts[0], size, valid_from: today }], parts)
  const { fields: joined } = await onBlock('7')
  expect(joined).toMatchObject([{ size }])
  // later than its parts began: they have had the land, if only for a moment
  expect(joined[0]!.valid_from > divided).toBe(true)
  const crops = FieldCrops.find({ land_area_id: joined[0]!._id, archived: null }).fetch()
  // The crop was submitted for the whole and has gone through the division, so covering the full
  // size shows that nothing was lost or counted twice.
  expect(crops).toMatchObject([{ crop_id: 'wheat', covered_area: size }])

  // Midnight is asked for again, now before the joined field began. Both parts must begin at one
  // and the same moment, later than that field, so that no instant has the land in both states.
  const anew = [
    { ...joined[0], size: size - 60, valid_from: today },
    { name: 'Díl', size: 60, valid_from: today },
  ]
  await save('7', anew, joined)
  const [one, other] = (await onBlock('7')).fields
  expect(one!.valid_from).toEqual(other!.valid_from)
  expect(one!.valid_from > joined[0]!.valid_from).toBe(true)
})

test('only a field that is all of its block follows the registry, and a new name changes nothing in that', async () => {
  const polygon = {
    type: 'Polygon' as const,
    coordinates: [[15, 15.01, 15.01, 15, 15].map((x, i) => [x, i === 2 || i === 3 ? 49.01 : 49])],
  }
  const size = storedHectares(polygon)
  const land_area = { IDDPB: '8', ZKOD: '8', CTVEREC: square, VYMERA: size.toFixed(2) }
  asUser(jana.userId, () => EagriLandAreas.insert({ size, land_area, polygon }))
  // Changes are laid over the stored rows by position. One more change than there are rows makes a
  // new field, and one fewer drops a row, which is how a single change after a division joins the
  // parts. The result is one flag for one field, or an array for several.
  const change = async (...fields: object[]) => {
    const { fields: stored } = await onBlock('8')
    await save(
      '8',
      fields.map((field, i) => ({ ...stored[i], ...field })),
      stored,
    )
    const now = (await onBlock('8')).fields.map(({ _id }) => Fields.findOne(_id)!.can_update)
    return now.length > 1 ? now : now[0]
  }
  // The block states its hectares with two decimals, while the field has the unrounded measure, so
  // the comparison has to bear that difference.
  expect(await change({ name: 'Celé', size, valid_from: since })).toBe(true)
  expect(await change({ name: 'Lán' })).toBe(true)
  expect(await change({ size: size - 5 })).toBe(false)
  // A rename must leave the flag as it is, false here just as it was true above.
  expect(await change({ name: 'Dolní lán' })).toBe(false)
  expect(await change({ size })).toBe(true)
  expect(await change({ size: size / 2 }, { name: 'Díl', size: size / 2, valid_from: new Date() })).toEqual([
    false,
    false,
  ])
  expect(await change({ size })).toBe(true)

  const [field] = (await onBlock('8')).fields
  // The outline is moved east by 0.0001 of a degree and keeps its shape, so it no longer is that
  // of the block. From then on neither a new name nor a new size makes the field follow again.
  const drawn = { type: 'Polygon', coordinates: [polygon.coordinates[0]!.map(([x, y]) => [x! + 0.0001, y!])] }
  await jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id: field!._id, polygon: drawn })
  expect(await change({ name: 'Podle mě' })).toBe(false)
  expect(await change({ size: size - 1 })).toBe(false)
})

// At this latitude 0.000003 of a degree is about 0.2 m and still counts as touching, whereas
// 0.0001 is about 7 m and is land that the joined field doesn't have. The size sent is that of the
// full block in every case, so the outlines make the difference.
test.each([
  ['beside each other', 0, true],
  ['with the width of a cut between them', 0.000003, true],
  ['with a path between them', 0.0001, false],
])('what was joined of parts that lie %s follows its block if it is all of that', async (name, between, follows) => {
  const from = (west: number, east: number) => ({
    type: 'Polygon' as const,
    coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.11 : 49.1])],
  })
  const polygon = from(15, 15.01)
  // The size is rounded to the two decimals of the registry, so that nothing in the numbers keeps
  // the field from following.
  const size = Number(storedHectares(polygon).toFixed(2))
  const land_area = { IDDPB: name, ZKOD: name, CTVEREC: square, VYMERA: String(size) }
  asUser(jana.userId, () => {
    EagriLandAreas.insert({ size, land_area, polygon })
    for (const part of [from(15, 15.004), from(15.004 + between, 15.01)])
      Fields.insert({ name: 'Díl', size: storedHectares(part), valid_from: since, land_area, polygon: part })
  })
  const { fields } = await onBlock(name)
  await save(name, [{ ...fields[0], name: 'Spolu', size }], fields)
  const [joined] = (await onBlock(name)).fields
  expect(Fields.findOne(joined!._id)).toMatchObject({ name: 'Spolu', size, can_update: follows })
})

test('a field that follows its block again has the hectares that the block has by now', async () => {
  const polygon = {
    type: 'Polygon' as const,
    coordinates: [[15, 15.01, 15.01, 15, 15].map((x, i) => [x, i === 2 || i === 3 ? 49.01 : 49])],
  }
  const size = storedHectares(polygon)
  const land_area = { IDDPB: '9', ZKOD: '9', CTVEREC: square, VYMERA: size.toFixed(2), PLATNOSTOD: '2020-01-01' }
  const parcel = { IDPARCELA: '9', PARCELAVERZE: [{ PARCELAVERZEOD: '2020-01-01', VYMERA: '90' }] }
  asUser(jana.userId, () => {
    EagriLandAreas.insert({ size, land_area, polygon })
    // Three figures compete here: 70 ha on the field, 90 in its parcel and about 81 on the block.
    // Once the size of the block is saved, the last one has to count, or an old measure would come
    // back through the parcel.
    Fields.insert({ name: 'Lán', size: 70, valid_from: since, land_area, polygon, parcel, can_update: false })
  })
  const { fields } = await onBlock('9')
  await save('9', [{ ...fields[0], size }], fields)
  const field = Fields.findOne(fields[0]!._id)!
  expect([field.can_update, hectaresOn(field, new Date())]).toEqual([true, Number(size.toFixed(2))])
})

test('a field whose block the registry has divided has the land of the new ones, until its end is planned', async () => {
  const from = (west: number, east: number) => ({
    type: 'Polygon' as const,
    coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.21 : 49.2])],
  })
  const addPart = (code: string, polygon: ReturnType<typeof from>) => {
    const VYMERA = storedHectares(polygon).toFixed(2)
    const land_area = { IDDPB: code, ZKOD: code, CTVEREC: square, VYMERA, PLATNOSTOD: '2020-01-01' }
    EagriLandAreas.insert({ size: Number(VYMERA), land_area, polygon })
  }
  // The field still names block 20, for which no block is stored, while its outline lies across
  // both new ones. The match therefore has to come from the land and not from the code.
  const [polygon, land_area] = [from(15, 15.01), { IDDPB: '20', ZKOD: '20', CTVEREC: square }]
  const field = asUser(jana.userId, () => {
    addPart('20/1', from(15, 15.006))
    addPart('20/2', from(15.006, 15.01))
    return Fields.insert({ name: 'Hůrka', size: storedHectares(polygon), valid_from: since, land_area, polygon })
  })
  // Asks in two ways, by the check of all fields and by the list of either block. The check also
  // sees blocks of the other tests, hence the filter by the start of the code.
  const taken = async () => {
    const asked = { eagriUserName: '-1', validIn: new Date() }
    const { mismatchFields } = await jana.call<FieldsCheck>('Orvana_EagriLandAreas_CheckFields', asked)
    const found = mismatchFields.filter(({ landArea }) => landArea.land_area!.ZKOD!.startsWith('20/'))
    const listed = await Promise.all(['20/1', '20/2'].map(onBlock))
    return [found, listed].map(blocks =>
      blocks.map(block => block.taken.map(({ name, hectares }) => [name, Math.round(hectares)])),
    )
  }
  // The field has 0.006 of a degree on one block and 0.004 on the other, which is 49 and 32 ha.
  const there = [[['Hůrka', 49]], [['Hůrka', 32]]]
  expect(await taken()).toEqual([there, there])
  // An end far ahead leaves the field valid today, so the check goes on reporting it, but the
  // lists no longer count its land as taken.
  Fields.update(field, { $set: { valid_to: new Date(2090, 0, 1) } })
  expect(await taken()).toEqual([there, [[], []]])
})

test('of two who rename one field the second is told', async () => {
  addBlock('2', 5)
  await save('2', [{ name: 'Luh', size: 5, valid_from: since }])
  const { fields: began } = await onBlock('2')
  await save('2', [{ ...began[0], name: 'Dolní luh' }], began)
  // The id and the number of fields are the same as before, so the refusal rests on the name
  // having changed since the list was read.
  await expect(save('2', [{ ...began[0], name: 'Horní luh' }], began)).rejects.toMatchObject(meanwhile)
})

test('an imported field is edited on a block that was never loaded; where there is nothing, nothing is said to be stored', async () => {
  const land_area = { IDDPB: '3', ZKOD: '3', CTVEREC: square }
  asUser(jana.userId, () => Fields.insert({ name: 'Z mapy', size: 4, valid_from: since, land_area }))
  const { code, fields } = await onBlock('3')
  // The code sent back is the one that the list returned. It is filled because a field names the
  // block, even though no block was inserted.
  await save(code, [{ ...fields[0], name: 'Za mapou' }], fields)
  expect((await onBlock('3')).fields).toMatchObject([{ name: 'Za mapou' }])

  const unknown = { error: 404, reason: 'fields.blocks.unknown' }
  // With neither a block nor a field the code comes back empty, so both the empty code and the one
  // that was asked for must be refused on saving.
  expect(await onBlock('4')).toMatchObject({ code: '', fields: [] })
  await expect(save('', [{ name: 'Nikde', size: 1 }])).rejects.toMatchObject(unknown)
  await expect(save('4', [{ name: 'Nikde', size: 1 }])).rejects.toMatchObject(unknown)
})

test('a part that began in the middle of a day is renamed and keeps its beginning', async () => {
  addBlock('5', 10)
  const noon = new Date(2024, 4, 3, 12)
  const land_area = { IDDPB: '5', ZKOD: '5', CTVEREC: square }
  const add = (name: string, valid_from: Date, valid_to?: Date) =>
    asUser(jana.userId, () => Fields.insert({ name, size: 10, valid_from, valid_to, land_area }))
  // The earlier field ends one millisecond before noon, so a part moved back to midnight would
  // overlap with it for half a day.
  add('Celé', since, new Date(noon.getTime() - 1))
  const part = add('Díl', noon)
  const { fields } = await onBlock('5')
  // The row gives the bare day, as a form with dates would. It is the same day as the stored
  // beginning, so noon is kept and the name alone changes.
  await save('5', [{ ...fields[0], name: 'Nový díl', valid_from: new Date(2024, 4, 3) }], fields)
  expect(Fields.findOne(part)).toMatchObject({ name: 'Nový díl', valid_from: noon })
})
