/*
 * Runs the server's methods for crops, groups, season overviews and strips as a farmer's client
 * would call them, and checks both what they answer and what they store. One server serves the
 * whole run, and jana's fields stay from test to test; tests that add up a farm's land therefore
 * use a person of their own. Where a history cannot be had from one call, such as a divided field,
 * the documents are inserted directly under that person's name. Refusals are checked by their
 * error number, reason or details, since forms depend on these.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { JstsFieldHelpers } from '../../core/data/geometry/given.ts'
import '../../accounts/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { fieldsAsked, noCropFilters } from '../../crops/data/cropFilters.ts'
import { type CropsCoverages, FieldCrops } from '../data/fieldCrops.ts'
import { Fields } from '../data/fields.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'
import { knowCrops } from './testing.ts'
import './index.ts'
import '../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
const since = new Date(2020, 0, 1)

beforeAll(async () => {
  server = await testServer()
  // Crops have to be known before they can be entered; an id that is not known is refused with a
  // reason of its own, as a later test shows.
  knowCrops('beet', 'clover', 'potatoes', 'mix', 'hemp', 'wheat', 'rape')
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

const newField = (name: string, size: number) =>
  jana.call<string>('Orvana_Fields_CreateField', { name, size, valid_from: since })
const date = (day: string) => new Date(`${day}T00:00:00`)
/**
 * Without an end the key is left out, so the crop is open. The extra values come last: they can
 * add hectares, replace a date, or give an _id, which changes that crop instead of adding one.
 */
const grow = (land_area_id: string, crop_id: string, from: string, to?: string, more: object = {}) =>
  jana.call('Orvana_FieldCrops_SubmitFieldsCrop', {
    land_area_id,
    crop_id,
    valid_from: date(from),
    ...(to && { valid_to: date(to) }),
    ...more,
  })

test('crops that share a field and a time are told apart from those that follow each other', async () => {
  const id = await newField('Lán', 10)
  await grow(id, 'beet', '2024-01-01', '2024-12-31')
  const clash = (from: string, to?: string) =>
    jana
      .call<{ crop_id: string } | undefined>('Orvana_FieldCrops_HasCrop', {
        land_area_id: id,
        valid_from: date(from),
        ...(to && { valid_to: date(to) }),
      })
      .then(crop => crop?.crop_id)
  // The period needs to touch the beet at one end only: December is enough, though January is
  // free. An open period from 2023 runs into it as well.
  expect(await clash('2024-12-01', '2025-01-31')).toBe('beet')
  expect(await clash('2023-06-01')).toBe('beet')
  expect(await clash('2024-06-01', '2024-07-31')).toBe('beet') // it grows before and after
  expect(await clash('2025-01-01')).toBeUndefined()

  // Entered over the beet without being refused, because nothing here asks for the crop to stand
  // alone.
  await grow(id, 'clover', '2024-07-01', '2024-08-31')
  const overlapping = (day: string) =>
    jana.call<{ allCount: number }>('Orvana_Fields_GetFieldsFilteredList', {
      validIn: date(day),
      crops_overlay: true,
    })
  // Counts what overlaps on the whole farm, so it relies on no earlier test having left such
  // fields to jana.
  expect(await overlapping('2024-08-01')).toMatchObject({ allCount: 1 })
  expect(await overlapping('2025-02-01')).toMatchObject({ allCount: 0 })
})

// The field has 10 ha. 6 and 4 just fill it, 6 and 6 would need 12. A crop without hectares takes
// what the other leaves, here 6 beside 4; two without hectares both claim the 10.
test.each([
  ['together have all of it', [6, 4], 0],
  ['together have more than there is', [6, 6], 1],
  ['have a part and what that leaves', [4, undefined], 0],
  ['each have all of it', [undefined, undefined], 1],
])('crops of a field that %s', async (what, hectares, overlapping) => {
  const id = await newField(`Dělené: ${what}`, 10)
  for (const [i, covered_area] of hectares.entries())
    await grow(id, ['beet', 'wheat'][i]!, '2021-01-01', '2021-12-31', covered_area ? { covered_area } : {})
  // The case's text is part of the field's name, so the search keeps the fields of other rows out
  // of the count.
  const asked = { validIn: date('2021-06-01'), crops_overlay: true, search: what }
  const { allCount } = await jana.call<{ allCount: number }>('Orvana_Fields_GetFieldsFilteredList', asked)
  expect(allCount).toBe(overlapping)
})

test('a crop of a group clashes with what its whole fields have, and not with what grows beside it', async () => {
  // The group takes the first field whole, 10 of 10 ha, but just 2 of the 6 ha of the second.
  // Clashes are therefore expected on the first, while on the second there is room for something
  // beside it.
  const [lan, klin] = [await newField('Lán skupiny', 10), await newField('Klín skupiny', 6)]
  const land_areas = [
    { land_area_id: lan, covered_area: 10 },
    { land_area_id: klin, covered_area: 2 },
  ]
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Skupina', land_areas })
  const land_areas_group_id = FieldsGroups.findOne({ name: 'Skupina' })!._id
  await grow(klin, 'beet', '2024-01-01', '2024-12-31')
  // With alone set, the server refuses a crop that would clash, with 409, instead of storing it
  // beside the other.
  const sow = (crop_id: string) => {
    const period = { valid_from: date('2024-03-01'), valid_to: date('2024-08-31') }
    return jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_areas_group_id, crop_id, ...period, alone: true })
  }
  // Clover on the whole first field stops the group's wheat. Once it is removed the wheat goes in,
  // although beet still stands on the second field, of which the group has a part.
  await grow(lan, 'clover', '2024-07-01', '2024-12-31')
  await expect(sow('wheat')).rejects.toMatchObject({ error: 409 })
  await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id: FieldCrops.findOne({ land_area_id: lan })!._id })
  await sow('wheat')
  await expect(sow('rape')).rejects.toMatchObject({ error: 409 })
  // the other way round it is the same
  const growOnField = (id: string) => grow(id, 'rape', '2024-03-01', '2024-08-31', { alone: true })
  await expect(growOnField(lan)).rejects.toMatchObject({ error: 409 })
  // The beet has to go first: rape for the whole field would clash with it. The group's 2 ha of
  // wheat do not stand in the way.
  await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id: FieldCrops.findOne({ land_area_id: klin })!._id })
  await growOnField(klin)
})

test('a crop keeps to the rules of its form, and stays on land of the farm', async () => {
  const id = await newField('Paseka', 5)
  const karel = await server.person('karel@statek.cz')
  const foreign = await karel.call<string>('Orvana_Fields_CreateField', { name: 'Cizí', valid_from: since })
  // One more than is allowed; without the first of them, the 20 that are left are accepted further
  // down.
  const varieties = Array.from({ length: 21 }, () => ({ variety: 'Bohemia', share: 1 }))
  await expect(grow(id, 'potatoes', '2024-01-01', undefined, { varieties })).rejects.toMatchObject({ error: 501 })
  // Shares are percentages and may not exceed 100 together; these make 130.
  const over = { varieties: [65, 65].map(share => ({ variety: 'Bohemia', share })) }
  await expect(grow(id, 'potatoes', '2024-01-01', undefined, over)).rejects.toMatchObject({
    reason: 'fields.crop.tooManyShares',
  })
  await expect(grow(id, 'mix', '2024-01-01', undefined, { mixture: true })).rejects.toMatchObject({ error: 501 })
  await expect(grow(foreign, 'hemp', '2024-01-01')).rejects.toMatchObject({ error: 404 })
  await expect(grow(id, 'no such crop', '2024-01-01')).rejects.toMatchObject({ reason: 'fields.crop.unknown' })
  // It names neither a field nor a group.
  const nowhere = { crop_id: 'hemp', valid_from: since }
  await expect(jana.call('Orvana_FieldCrops_SubmitFieldsCrop', nowhere)).rejects.toMatchObject({ error: 501 })
  await expect(grow(id, 'hemp', '2024-06-01', '2024-05-31')).rejects.toMatchObject({ error: 501 })

  await grow(id, 'potatoes', '2024-01-01', '2024-12-31', { varieties: varieties.slice(1) })
  const crop = () =>
    jana.call<{ _id: string; valid_to?: Date }>('Orvana_FieldCrops_GetFieldCrop', {
      fieldId: id,
      fromDate: date('2024-05-01'),
      toDate: date('2024-05-01'),
    })
  const { _id, valid_to } = await crop()
  expect(valid_to).toEqual(date('2024-12-31'))
  // Null takes the stored end away, whereas a value that is not sent would leave it as it is.
  await grow(id, 'potatoes', '2024-01-01', undefined, { _id, valid_to: null }) // without an end it is open
  expect((await crop()).valid_to).toBeUndefined()
  await expect(grow(id, 'potatoes', '2024-01-01', undefined, { _id: 'gone' })).rejects.toMatchObject({ error: 404 })
  // With the crop that is stored already, the copies make 500 on this field, and one more is
  // refused. Their _id is emptied so that they get new ones.
  const many = Array.from({ length: 499 }, () => FieldCrops.insert({ ...FieldCrops.findOne(_id)!, _id: undefined }))
  await expect(grow(id, 'potatoes', '2025-01-01')).rejects.toMatchObject({ error: 413 })
  // The copies go again, since jana's data stay for the tests after this one.
  FieldCrops.remove({ _id: { $in: many } })
})

// A save carries the changed values and, under before, what the form showed when it was opened.
// The server compares that with what is stored: fields that somebody else changed in the meantime
// survive when they are not sent, and a sent field whose former value no longer fits is refused.
test('two people change one crop, each something else, and both changes stay', async () => {
  const land_area_id = await newField('Společné', 5)
  await grow(land_area_id, 'beet', '2024-01-01', '2024-12-31', { nitro: { q_96: true } })
  const { _id } = FieldCrops.findOne({ land_area_id })!
  const save = (more: object) => jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id, ...more })
  const stored = () => FieldCrops.findOne(_id)!

  await save({
    crop_id: 'wheat',
    valid_to: date('2024-08-10'),
    before: { crop_id: 'beet', valid_to: stored().valid_to },
  })
  const clover = { crop_id: 'clover', varieties: [] }
  // This form was opened before the wheat was saved. It sends neither crop nor end, so both keep
  // their new values, and the clover takes over the end of 10 August from the mixture.
  await save({ mixture: true, crops: [clover], before: { mixture: null, crops: [] } })
  expect(stored()).toMatchObject({
    crop_id: 'wheat',
    crop_name: 'wheat',
    valid_to: date('2024-08-10'),
    mixture: true,
    crops: [{ crop_id: 'clover', crop_name: 'clover', valid_to: date('2024-08-10') }],
  })

  // a mixture's crops follow it, which is no change to them
  await save({ valid_to: date('2024-09-10'), before: { valid_to: date('2024-08-10') } })
  // The clover sent as the former value has no end, while the stored one has been moved to 10
  // September. That counts as no conflict, and the added rape gets the same end.
  await save({ crops: [clover, { crop_id: 'rape' }], before: { crops: [clover] } })
  expect(stored().crops).toMatchObject(
    [clover, { crop_id: 'rape' }].map(crop => ({ ...crop, valid_to: date('2024-09-10') })),
  )

  // its first variety, which a form puts into an empty list
  expect(stored().varieties).toBeUndefined()
  // An empty list in the form and a missing one in the document are the same here, or the first
  // variety could not be saved.
  await save({ varieties: [{ variety: 'Bohemia', share: 100 }], before: { varieties: [] } })
  // Values within nitro are compared one by one, under their dotted paths. So q_96 stays while the
  // straw is set, and the other way round.
  await save({ nitro: { fertilizer_straw: true }, before: { 'nitro.fertilizer_straw': null } })
  await save({ nitro: { q_96: false }, before: { 'nitro.q_96': true } })
  expect(stored().nitro).toEqual({ fertilizer_straw: true, q_96: false })
  // The straw is true by now, but this form says it was false. The error names the path, which
  // tells what clashed.
  const second = save({ nitro: { fertilizer_straw: null }, before: { 'nitro.fertilizer_straw': false } })
  await expect(second).rejects.toMatchObject({ details: { fields: ['nitro.fertilizer_straw'] } })
  // What is no mixture any more loses its further crops and keeps the main one.
  await save({ mixture: false, before: { mixture: true } })
  expect(stored()).toMatchObject({ mixture: false, crops: [], crop_id: 'wheat' })
})

test('who changes the crop on the page of its field changes the one that stands there, and none beside it', async () => {
  const land_area_id = await newField('Půl na půl', 5)
  await grow(land_area_id, 'wheat', '2026-10-01', undefined, { covered_area: 3 })
  await grow(land_area_id, 'rape', '2026-10-01', undefined, { covered_area: 2 })
  // It is called with the field's id, not the crop's, so the server has to choose: the wheat on 3
  // ha becomes beet, the rape on 2 ha remains. The sort by hectares makes the order below certain.
  await jana.call('Kelmora_Eagri_UpdateLandAreaCrop', { _id: land_area_id, crop_id: 'beet' })
  const grown = FieldCrops.find({ land_area_id }, { sort: { covered_area: -1 } }).map(crop => crop.crop_name)
  expect(grown).toEqual(['beet', 'rape'])
})

test('a crop that the farm has deleted stays where it grows, and is chosen nowhere else', async () => {
  const submit = (crop: object) => jana.call('Orvana_UserCrop_Submit', crop)
  await submit({ NAZEV: 'Svazenka' })
  const { _id: own } = EagriCrops.findOne({ 'lpi:NAZEV': 'Svazenka' })!
  const [alone, mixed, other] = [await newField('A', 1), await newField('B', 1), await newField('C', 1)]
  await grow(alone, own, '2024-01-01')
  const mixture = { mixture: true, crops: [{ crop_id: own }] }
  await grow(mixed, 'wheat', '2024-01-01', undefined, mixture)
  await jana.call('Orvana_UserCrop_Remove', { _id: own })
  // Both crops are sent again with the deleted id, once as the crop itself and once within a
  // mixture. That passes, because they had it before; otherwise nobody could set their end.
  for (const land_area_id of [alone, mixed]) {
    const { _id, crop_id, crops } = FieldCrops.findOne({ land_area_id })!
    await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id, crop_id, crops, valid_to: date('2024-12-31') })
  }
  const unknown = { reason: 'fields.crop.unknown' }
  // On a field that did not have it, the deleted crop is refused, also as a part of a mixture.
  await expect(grow(other, own, '2024-01-01')).rejects.toMatchObject(unknown)
  await expect(grow(other, 'wheat', '2024-01-01', undefined, mixture)).rejects.toMatchObject(unknown)
})

test('a season shows each crop with its land, also where it grows on a group of fields', async () => {
  // A new person, because the sums below cover the whole farm.
  const eva = await server.person('eva@farma.cz')
  const add = (name: string, size: number) =>
    eva.call<string>('Orvana_Fields_CreateField', { name, size, valid_from: since })
  const [one, two, three] = [await add('A', 10.5), await add('B', 4), await add('C', 7)]
  await eva.call('Orvana_FieldsGroups_SubmitFieldsGroup', {
    name: 'Areál',
    land_areas: [
      { land_area_id: one, covered_area: 2.5 },
      { land_area_id: two, covered_area: 1.25 },
    ],
  })
  await eva.follow('Orvana_FieldsGroups_All')
  const [group] = eva.all('Orvana.FieldsGroups')
  expect(group).toMatchObject({ covered_area: 3.75 })
  const foreign = await newField('Cizí', 3)
  // Refused are more hectares than the field's 10.5, the same field twice with 6 + 6 = 12, and a
  // field of another farm, which is answered as if it did not exist.
  for (const [land_areas, reason] of [
    [[{ land_area_id: one, covered_area: 9999 }], 'fields.group.tooMuch'],
    [[6, 6].map(covered_area => ({ land_area_id: one, covered_area })), 'fields.group.tooMuch'],
    [[{ land_area_id: foreign, covered_area: 1 }], 'common.notFound'],
  ] as const) {
    const saved = eva.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Areál', land_areas })
    await expect(saved).rejects.toMatchObject({ reason })
  }
  const crop = (place: object, crop_id: string, from: string, to: string) =>
    eva.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...place, crop_id, valid_from: date(from), valid_to: date(to) })
  await crop({ land_areas_group_id: group!._id }, 'clover', '2024-03-01', '2024-10-31')
  await crop({ land_area_id: three }, 'wheat', '2023-09-15', '2024-07-31')
  await crop({ land_area_id: three }, 'rape', '2024-08-20', '2025-07-20') // counts next year
  await crop({ land_area_id: one }, 'wheat', '2023-09-15', '2024-07-31') // beside the group's clover

  // Of field A the group's clover has 2.5 ha, which leaves 8 of 10.5 to the wheat; with the 7 ha
  // of C that makes 15. The clover has 2.5 + 1.25 = 3.75. Together 18.75 ha are covered, of 21.5
  // that the farm has.
  const { crops, ...sums } = await eva.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: 2024 })
  expect(crops.map(({ crop_id, fields_sum, land_area_ha }) => [crop_id, fields_sum, land_area_ha])).toEqual([
    ['wheat', 2, 15],
    ['clover', 2, 3.75],
  ])
  expect(sums).toMatchObject({ fields_sum: 3, land_area_ha_sum: 18.75, farm: { fields_sum: 3, land_area_ha: 21.5 } })

  // entered once more, and for the field as well as for its group
  await crop({ land_area_id: three }, 'wheat', '2024-02-01', '2024-07-31')
  await crop({ land_area_id: two }, 'clover', '2024-03-01', '2024-10-31')
  // Wheat entered twice on C still has its 7 ha. The clover on B now has the whole 4 ha instead of
  // 1.25, not the sum of both, so with 2.5 on A it comes to 6.5.
  const again = await eva.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: 2024 })
  expect(again.crops.map(({ crop_id, fields_sum, land_area_ha }) => [crop_id, fields_sum, land_area_ha])).toEqual([
    ['wheat', 2, 15],
    ['clover', 2, 6.5],
  ])
})

test('a crop has the land of all parts of its field, though one was given up and another divided since', async () => {
  const petr = await server.person('petr@farma.cz')
  // The 10 ha become 6 and 4, and the 4 become 1 and 3. Ids are looked up by name as the rows are
  // inserted, so a field has to stand above its parts.
  const land: [name: string, size: number, from: string, to?: string, former?: string][] = [
    ['whole', 10, '2023-09-20', '2024-03-02'],
    ['given up', 6, '2024-03-02', '2024-04-20', 'whole'],
    ['divided', 4, '2024-03-02', '2024-04-29', 'whole'],
    ['one', 1, '2024-04-29', undefined, 'divided'],
    ['other', 3, '2024-04-29', undefined, 'divided'],
  ]
  const ids = new Map<string | undefined, string>()
  asUser(petr.userId, () => {
    for (const [name, size, from, to, former] of land) {
      const valid_from = date(from)
      const lineage = { valid_to: to ? date(to) : null, previous_field_id: ids.get(former) ?? null }
      const land_area_id = Fields.insert({ name, size, valid_from, ...lineage })
      ids.set(name, land_area_id)
      // A field that a later row names as its former one handed its crop on, which then ends with
      // the field. Elsewhere the crop runs until August, even where its field was given up in
      // April.
      const passed_on = land.some(part => part[4] === name)
      const valid_to = passed_on ? lineage.valid_to : date('2024-08-15')
      FieldCrops.insert({ land_area_id, crop_id: 'wheat', crop_name: 'wheat', valid_from, valid_to, passed_on })
    }
  })
  const { crops } = await petr.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: 2024 })
  // 6 + 1 + 3 ha: the part that was given up counts as it was, and the divided ones are not
  // counted a second time.
  expect(crops).toMatchObject([{ crop_id: 'wheat', land_area_ha: 10 }])
})

/**
 * Of the 10 ha, 4 froze two days before the division and the other 6 went on with the parts. In
 * the second case the whole field was harvested before it was divided, so the parts have no crop
 * of their own.
 */
const frozen = { covered_area: 4, valid_to: date('2024-04-05') }
test.each<[when: string, at: string, grown: object[], goesOn: boolean]>([
  ['after frost', '2024-04-07', [frozen, { covered_area: 6, valid_to: date('2024-04-07'), passed_on: true }], true],
  ['after the harvest', '2024-10-07', [{ valid_to: date('2024-07-31') }], false],
])('both parts of a field that was divided %s had a crop, and one field is bare', async (when, day, grown, goesOn) => {
  const ivan = await server.person(`ivan${when.length}@farma.cz`)
  const at = date(day)
  const rape = { crop_id: 'rape', crop_name: 'rape' }
  asUser(ivan.userId, () => {
    Fields.insert({ name: 'Holé', size: 5, valid_from: since })
    const whole = Fields.insert({ name: 'Vedle', size: 10, valid_from: since, valid_to: at })
    for (const rest of grown)
      FieldCrops.insert({ land_area_id: whole, ...rape, valid_from: date('2023-08-20'), ...rest })
    // drawn by hand, they have a little less than the whole
    for (const size of [5.83, 4.16]) {
      const land_area_id = Fields.insert({ name: 'Vedle', size, valid_from: at, previous_field_id: whole })
      if (goesOn) FieldCrops.insert({ land_area_id, ...rape, valid_from: at, valid_to: date('2024-07-31') })
    }
  })
  // Asked for a day after both divisions, when the old field is no longer there.
  const asked = { season: 2024, validIn: date('2024-11-01') }
  const overview = await ivan.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', asked)
  // Two parts with a crop and the bare field make three. The parts add up to 9.99 ha, but the old
  // field's 10 count, as the most there was of this land, and with the bare 5 ha the farm has 15.
  expect(overview).toMatchObject({ fields_sum: 2, farm: { fields_sum: 3, land_area_ha: 15 } })
})

// The last column is what was given up by the day that is asked for. The clover was off the field
// on 20 May, before either end, so its 10 ha belong to the season in all three rows, even when
// asked for in 2026.
test.each([
  ['there', undefined, '2024-07-01', 0],
  ['given up before midsummer', '2024-05-31', '2024-07-01', 10],
  ['given up long ago', '2024-09-30', '2026-03-01', 10],
])('a season has no less land than crops: a field is %s', async (what, end, validIn, gone) => {
  // The lengths of the texts differ, which gives every row its own farm; a new row needs a length
  // that is not taken yet.
  const pavel = await server.person(`pavel${what.length}@farma.cz`)
  const land_area_id = asUser(pavel.userId, () => {
    Fields.insert({ name: 'Úhor', size: 5, valid_from: since })
    return Fields.insert({ name: 'Dolík', size: 10, valid_from: since, ...(end && { valid_to: date(end) }) })
  })
  const valid = { valid_from: date('2024-03-01'), valid_to: date('2024-05-20') }
  await pavel.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: 'clover', ...valid })
  const asked = { season: 2024, validIn: date(validIn) }
  const overview = await pavel.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', asked)
  const farm = { fields_sum: 2, land_area_ha: 15, given_up: { land_area_ha: gone } }
  expect(overview).toMatchObject({ fields_sum: 1, land_area_ha_sum: 10, farm })
  // the plan shows what the overview names
  const named = fieldsAsked({ ...noCropFilters(date(validIn)), search: `id: ${land_area_id}` })
  expect(await pavel.call('Orvana_Fields_GetFieldsFiltered', named)).toMatchObject([{ name: 'Dolík' }])
})

describe('a strip lies along its field', () => {
  // a triangle: half of the rectangle around it is somebody else's land
  const corners = [
    [15, 49],
    [15.01, 49],
    [15, 49.01],
    [15, 49],
  ]
  // Longitude of a line so many metres west of the field's left border; at 49° north a degree is
  // about 73.1 km wide. 30 m make roughly 0.0004 degrees.
  const border = (metres: number) => 15 - metres / 73_100
  // A line due north, some 220 m long, that ends at the given latitude.
  const upTo = (north: number, east: number) => [
    [east, north - 0.002],
    [east, north],
  ]

  // The triangle's tip is at 49.01. A line to 49.0103 passes it by about 33 m and is accepted, one
  // to 49.0113 by about 145 m and is not. At latitude 49.008 the triangle reaches east to 15.002,
  // so a line at 15.0095 lies outside, though within the surrounding rectangle.
  test.each([
    ['drawn across it', upTo(49.004, 15.002), true],
    ['drawn along its border by a trembling hand', upTo(49.006, border(4)), true],
    ['that goes on a little', upTo(49.0103, border(1)), true],
    ['that goes on for long', upTo(49.0113, border(1)), false],
    ['thirty metres off', upTo(49.006, border(30)), false],
    ['beyond its slanting side, within the rectangle around it', upTo(49.008, 15.0095), false],
    ['in the next village', upTo(49.006, 15.03), false],
  ])('one %s', async (_, coordinates, fits) => {
    const polygon = { type: 'Polygon', coordinates: [corners] }
    const field_id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from: since })
    const place = { polyline: { type: 'LineString', coordinates } }
    const covered = { polygon: JstsFieldHelpers.getBufferGeoJsonFromLineCoordsTurf(coordinates, 5) }
    // The strip comes as a line, as the area around that line, and as both; the answer has to be
    // the same in the three forms.
    for (const drawn of [place, covered, { ...place, ...covered }]) {
      const saved = jana.call('Orvana_Fields_SubmitBuffer', { name: 'Mez', width: 5, field_id, type: 'line', ...drawn })
      if (fits) await saved
      else await expect(saved).rejects.toMatchObject({ reason: 'fields.buffer.elsewhere' })
    }
  })

  test('and is drawn by a person: in a few lines, and in many pieces only where the field cuts it', async () => {
    const polygon = { type: 'Polygon', coordinates: [corners] }
    const field_id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from: since })
    const save = (drawn: object) =>
      jana.call('Orvana_Fields_SubmitBuffer', { name: 'Mez', width: 5, field_id, type: 'line', ...drawn })
    const lines = (count: number) => ({
      polyline: { type: 'MultiLineString', coordinates: Array.from({ length: count }, () => upTo(49.004, 15.002)) },
    })
    await save(lines(5))
    await expect(save(lines(500))).rejects.toMatchObject({ details: [{ message: 'fields.buffers.tooManyLines' }] })

    // 500 thin triangles above one another, about a metre apart. At 15.001 they lie within the
    // field and are accepted, though as many lines were refused; 30 m west of the border they are
    // not.
    const pieces = (east: number) => ({
      polygon: {
        type: 'MultiPolygon',
        coordinates: Array.from({ length: 500 }, (_, i) => {
          const north = 49.001 + i / 1e5
          const [start, ...others] = [
            [east, north],
            [east + 1e-4, north],
            [east, north + 5e-6],
          ]
          // A ring has to end on the position where it starts.
          return [[start, ...others, start]]
        }),
      },
    })
    await save(pieces(15.001))
    await expect(save(pieces(border(30)))).rejects.toMatchObject({ reason: 'fields.buffer.elsewhere' })
  })

  // Nothing here measures time: a check that grows too fast with the number of corners would show
  // as a test that runs out of time.
  test('and takes no longer to be looked at when somebody has drawn thousands of teeth, as strip or as field', async () => {
    // Points go back and forth between 49 and 49.01 while moving east by a millionth of a degree,
    // so neighbouring teeth nearly touch. The tops rise slightly, so no two of them are equally
    // high.
    const teeth = (count: number) =>
      Array.from({ length: count }, (_, i) => [15.01 + i / 1e6, i % 2 ? 49.01 + i / 1e8 : 49])
    const save = async (outline: number[][], coordinates: number[][], more = {}) => {
      // The first point is repeated to close the ring, so outlines are given open.
      const polygon = { type: 'Polygon', coordinates: [[...outline, outline[0]]] }
      const field_id = await jana.call<string>('Orvana_Fields_CreateField', {
        name: 'Pila',
        polygon,
        valid_from: since,
      })
      const polyline = { type: 'LineString', coordinates }
      return jana.call('Orvana_Fields_SubmitBuffer', {
        name: 'Mez',
        width: 6,
        field_id,
        type: 'line',
        polyline,
        ...more,
      })
    }
    const square = [[15.01, 49], [15.02, 49], [15.02, 49.01], [15.01, 49.01]] // prettier-ignore
    const saw = [[15.02, 48.999], [15.01, 48.999], ...teeth(9800)] // prettier-ignore
    await save(square, teeth(9800))
    // The other way round: the field has the teeth, and a plain line runs along its straight lower
    // side.
    await save(saw, [[15.01, 48.999], [15.015, 48.999]]) // prettier-ignore
  })

  test('and stays where it is when the border has moved', async () => {
    const polygon = { type: 'Polygon', coordinates: [corners] }
    const _id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Lán', polygon, valid_from: since })
    const polyline = { type: 'LineString', coordinates: upTo(49.006, 15.001) }
    const strip = { name: 'Mez', width: 5, field_id: _id, type: 'line', polyline }
    const kept = await jana.call<string>('Orvana_Fields_SubmitBuffer', strip)
    // The field moves about 365 m east, which leaves the strip nearly 300 m outside it.
    const moved = { type: 'Polygon', coordinates: [corners.map(([x, y]) => [x! + 0.005, y])] }
    await jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id, polygon: moved })
    // An existing strip sent with its old line can still be renamed and widened. The same line
    // without an _id would be a new strip, and its place is checked against the field as it is
    // now.
    await jana.call('Orvana_Fields_SubmitBuffer', { ...strip, _id: kept, name: 'Stará mez', width: 8 })
    await expect(jana.call('Orvana_Fields_SubmitBuffer', strip)).rejects.toMatchObject({ error: 501 })
  })
})

test('a strip belongs to a field of the farm and can be switched off', async () => {
  // This field has hectares but no outline, so there is nothing to compare the strip's place with.
  const field_id = await newField('Břeh', 3)
  await jana.follow('Orvana_FieldBuffers_All', field_id)
  // It has neither a line nor an area, and is refused for that.
  const nothing = { name: 'U potoka', width: 5, field_id, type: 'shape', active: true }
  await expect(jana.call('Orvana_Fields_SubmitBuffer', nothing)).rejects.toMatchObject({ error: 501 })
  const strip = {
    ...nothing,
    polyline: {
      type: 'LineString',
      coordinates: [
        [15, 49],
        [15.01, 49],
      ],
    },
  }
  const _id = await jana.call<string>('Orvana_Fields_SubmitBuffer', strip)
  // Sent with its _id, the strip is changed in place and the same id comes back.
  expect(await jana.call('Orvana_Fields_SubmitBuffer', { ...strip, _id, width: 6 })).toBe(_id)
  await jana.call('Orvana_Fields_SetBufferActive', { _id, active: false })
  // What a client follows may arrive later than the answer to its call, so the test waits for it.
  // The list then has one strip, with the new width.
  await jana.until(() => jana.all('Orvana.FieldBuffers')[0]?.active === false)
  expect(jana.all('Orvana.FieldBuffers')).toMatchObject([{ _id, width: 6 }])
  await expect(jana.call('Orvana_Fields_SubmitBuffer', { ...strip, _id, width: 0 })).rejects.toMatchObject({
    details: [{ name: 'width', message: 'fields.buffers.noWidth' }],
  })
  // A strip that does not exist and a field that does not exist are both answered with 404, and
  // nothing is added in their place.
  for (const wrong of [{ _id: 'gone' }, { field_id: 'gone' }])
    await expect(jana.call('Orvana_Fields_SubmitBuffer', { ...strip, ...wrong })).rejects.toMatchObject({ error: 404 })
})
