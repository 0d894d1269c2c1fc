/*
 * Checks what a group of fields counts, keeps and refuses. The tests cover its hectares on a given
 * day, the outlines stored with its members, crops that would stand twice on one field, and the
 * resizing of a member of a very large group. They share one server whose records stay from test
 * to test, so each works with a person of its own, and groups looked up by name need names that no
 * other test uses.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { addDays, endOfDay } from '../../core/data/dates.ts'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { cornersOf } from '../../platform/data.ts'
import { asUser, transact } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { FieldCrops } from '../data/fieldCrops.ts'
import { Fields } from '../data/fields.ts'
import { FieldsGroups, groupOn } from '../data/fieldsGroups.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a group counts the land that it has on the day, and the rest when it comes back', async () => {
  const jana = await server.person('jana@farma.cz')
  const add = (size: number, dates: object = {}) =>
    asUser(jana.userId, () => Fields.insert({ name: 'Louka', size, valid_from: new Date(2020, 0, 1), ...dates }))
  // On 1 June 2024 all three count: 12.41 + 5.34 + 2 = 19.75 ha. A year later the field that ended
  // in December is gone, which leaves 17.75, and archiving the one with 5.34 leaves 12.41.
  const [archived, ended] = [add(5.34), add(2, { valid_to: new Date(2024, 11, 31) })]
  const land_areas = [add(12.41), archived, ended].map(land_area_id => ({
    land_area_id,
    covered_area: Fields.findOne(land_area_id)!.size,
  }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Louky', land_areas })
  // Reads the stored group at each call, so the same question shows the effect of archiving and of
  // its undoing. Rounding removes the remainders of adding fractions.
  const on = (year: number) => {
    const group = groupOn(FieldsGroups.findOne({ name: 'Louky' })!, new Date(year, 5, 1))
    return [group.land_areas.length, Math.round(group.covered_area * 100) / 100]
  }
  expect([on(2024), on(2025)]).toEqual([
    [3, 19.75],
    [2, 17.75],
  ])
  await jana.call('Orvana_Fields_ArchiveField', { _id: archived })
  expect(on(2025)).toEqual([1, 12.41])
  await jana.call('Orvana_Fields_UnArchiveField', { _id: archived })
  expect(on(2025)).toEqual([2, 17.75])
})

test('a group keeps its fields’ outlines, those of very detailed ones more simply', async () => {
  const eva = await server.person('eva@farma.cz')
  // Draws a circle as a polygon with the wanted number of corners. GeoJSON wants a closed ring, so
  // the first point is repeated at the end.
  const round = (corners: number, west: number) => {
    const ring = Array.from({ length: corners }, (_, i) => {
      const angle = (i / corners) * 2 * Math.PI
      return [west + 0.001 * Math.cos(angle), 49 + 0.001 * Math.sin(angle)]
    })
    return { type: 'Polygon' as const, coordinates: [[...ring, ring[0]!]] }
  }
  const keep = async (name: string, outlines: ReturnType<typeof round>[]) => {
    const land_areas = outlines.map(polygon => ({
      land_area_id: asUser(eva.userId, () => Fields.insert({ polygon, size: 2, valid_from: new Date() })),
      covered_area: 2,
    }))
    await eva.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name, land_areas })
    return FieldsGroups.findOne({ name })!.land_areas.map(({ polygon }) => polygon!)
  }
  // About 9,040 corners together are kept exactly as they came.
  const plain = [round(9000, 15), round(40, 15.1)]
  expect(await keep('Niva', plain)).toEqual(plain)
  // Six outlines of 9,000 corners and one of 40 make over 54,000, and the group must keep fewer
  // than 50,000. Areas still agree to a hundredth of a hectare, and the small outline stays
  // untouched.
  const detailed = [...Array.from({ length: 6 }, (_, i) => round(9000, 16 + i / 10)), round(40, 15.2)]
  const kept = await keep('Hory', detailed)
  expect(kept.reduce((sum, polygon) => sum + cornersOf(polygon), 0)).toBeLessThan(50_000)
  expect(kept.map(polygon => hectares(polygon).toFixed(2))).toEqual(detailed.map(land => hectares(land).toFixed(2)))
  expect(kept.at(-1)).toEqual(detailed.at(-1))
})

test('a field has no crops of two groups at the same time', async () => {
  for (const _id of ['105', '260']) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': _id })
  const anna = await server.person('anna@farma.cz')
  const as = <R>(work: () => R) => asUser(anna.userId, work)
  const [lan, klin] = as(() =>
    ['Lán', 'Klín'].map(name => Fields.insert({ name, size: 10, valid_from: new Date(2020, 0, 1) })),
  )
  const groupOf = (...fields: string[]) => {
    const land_areas = fields.map(land_area_id => ({ land_area_id, covered_area: 10 }))
    return as(() => FieldsGroups.insert({ name: 'Díl', land_areas, covered_area: 10 * fields.length }))
  }
  // The first group has both fields and each of the others one, so every field is in two groups.
  // That alone is allowed; the crops decide.
  const [sever, jih, other] = [groupOf(lan!, klin!), groupOf(klin!), groupOf(lan!)]
  const season = { valid_from: addDays(new Date(), -90), valid_to: addDays(new Date(), 90) }
  const sow = (land_areas_group_id: string, crop_id: string) =>
    anna.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_areas_group_id, crop_id, alone: true, ...season })
  await sow(jih!, '105')
  // Klín already grows 105 through the second group, so the group with both fields is refused. The
  // group with Lán alone can be sown.
  await expect(sow(sever!, '260')).rejects.toMatchObject({ error: 409 })
  await sow(other!, '260')
  const land_areas = [lan, klin].map(land_area_id => ({ land_area_id, covered_area: 10 }))
  // The same clash from the other side: the group already grows 260, and Klín would bring in its
  // 105.
  const joined = anna.call('Orvana_FieldsGroups_SubmitFieldsGroup', { _id: other, name: 'Díl', land_areas })
  await expect(joined).rejects.toMatchObject({ error: 409 })
})

test('a field with a crop of its own joins no group that grows one at the same time', async () => {
  const petr = await server.person('petr@farma.cz')
  const valid_from = new Date(2020, 0, 1)
  const [lan, klin] = ['Lán', 'Klín'].map(name =>
    asUser(petr.userId, () => Fields.insert({ name, size: 10, valid_from })),
  )
  const submit = (members: Record<string, number>) => {
    const land_areas = Object.entries(members).map(([land_area_id, covered_area]) => ({ land_area_id, covered_area }))
    // The first call finds no group and creates one. Later calls find it by its name and change
    // its members.
    const _id = FieldsGroups.findOne({ name: 'Hon' })?._id
    return petr.call('Orvana_FieldsGroups_SubmitFieldsGroup', { ...(_id && { _id }), name: 'Hon', land_areas })
  }
  await submit({ [lan!]: 10 })
  const land_areas_group_id = FieldsGroups.findOne({ name: 'Hon' })!._id
  const season = { valid_from: addDays(new Date(), -90), valid_to: addDays(new Date(), 90) }
  const own = asUser(petr.userId, () => {
    FieldCrops.insert({ crop_id: 'wheat', crop_name: 'Pšenice', land_areas_group_id, ...season })
    return FieldCrops.insert({ crop_id: 'rape', crop_name: 'Řepka', land_area_id: klin, ...season })
  })
  await expect(submit({ [lan!]: 10, [klin!]: 10 })).rejects.toMatchObject({ error: 409 })
  // With 4 of its 10 ha the field may join although its rape stands; with all 10 it was refused.
  await submit({ [lan!]: 10, [klin!]: 4 })
  // Once the rape ends today the whole field may join, even though both crops have stood side by
  // side for the past 90 days.
  await petr.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id: own, valid_to: endOfDay(new Date()) })
  await submit({ [lan!]: 10, [klin!]: 10 })
})

test('a field of a large group can be drawn anew, also after many others have been', async () => {
  const jana = await server.person('velka@farma.cz')
  const as = <R>(work: () => R) => asUser(jana.userId, work)
  const valid_from = new Date(2020, 0, 1)
  const land_areas = as(() =>
    transact(() =>
      Array.from({ length: 600 }, () => ({
        land_area_id: Fields.insert({ name: 'Lán', size: 12, valid_from }),
        covered_area: 12,
      })),
    ),
  )
  // The 150 former states each list all 600 fields, which makes 90,000 entries in one group. Days
  // past the end of January roll over into the next months, so each state has its own day.
  const former = Array.from({ length: 150 }, (_, i) => ({ until: new Date(2021, 0, i), land_areas }))
  const _id = as(() => FieldsGroups.insert({ name: 'Vše', land_areas, covered_area: 7200, former }))
  const since = new Date(2025, 2, 1)
  await jana.call('Orvana_Fields_ResizeField', { _id: land_areas[0]!.land_area_id, size: 10, since })
  // Resizing one member adds a single former state to the 150.
  expect(FieldsGroups.findOne(_id)!.former).toHaveLength(151)
})
