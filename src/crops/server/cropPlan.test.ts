/*
 * Calls the crop plan's server methods as signed-in people and reads the collections directly to
 * see what was stored. The bulk methods answer with one entry for each item sent, null where it
 * went through and the reason where it did not, so those answers are compared as lists in the
 * order of the request. The tests share one server and what is in its database; those that sow
 * make fields of their own, so that crops of one test do not take the place of another's.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import '../../fields/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { CropPlanApi } from '../data/cropPlan.ts'
import { asSeen, changeOf, following } from '../data/edits.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
/**
 * Months count from zero in this constructor: this is 1 January 2020, and new Date(2024, 2, 1)
 * below is 1 March. The fields are valid from here, well before the seasons that the tests sow in.
 */
const since = new Date(2020, 0, 1)

beforeAll(async () => {
  server = await testServer()
  // Entered once for the whole run, and the people of later tests sow it too. A crop whose crop_id
  // is not in the list is refused with fields.crop.unknown, as the first test shows.
  EagriCrops.insert({ _id: 'wheat', 'lpi:ID': 'wheat', 'lpi:NAZEV': 'Pšenice' })
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

interface Crop {
  _id: string
  crop_id: string
  archived?: Date
}

// Each crop of a request is saved in a transaction of its own inside the common one, and a Failure
// becomes its entry in the answer. The wheat in the middle therefore has to survive a refusal
// before it and another after it.
test('of many crops one that is refused keeps none of the others back', async () => {
  const newField = (name: string) =>
    jana.call<string>('Orvana_Fields_CreateField', { name, size: 10, valid_from: since })
  const [near, far] = [await newField('Za humny'), await newField('Na vrchu')]
  const [valid_from, valid_to] = [new Date(2024, 2, 1), new Date(2024, 7, 31)]
  const sown = (land_area_id: string, crop_id: string) => ({ land_area_id, crop_id, valid_from, valid_to })
  expect(
    await jana.call('Orvana_CropPlan_Save', [
      sown(near, 'no such crop'),
      sown(far, 'wheat'),
      sown('of another farm', 'wheat'),
    ]),
  ).toEqual(['fields.crop.unknown', null, 'common.notFound'])
  const season = () => jana.call<{ fieldId: string; fieldCrop: Crop }[]>('Orvana_CropPlan_OfSeason', [near, far], 2024)
  // The default lets an empty season fail at the comparison below, with readable values, instead
  // of throwing here. Both fields were asked for, so the empty rest also proves that the refused
  // crop on the first one left nothing behind.
  const [{ fieldId, fieldCrop } = { fieldId: '', fieldCrop: undefined }, ...others] = await season()
  expect([fieldId, fieldCrop?.crop_id, others.length]).toEqual([far, 'wheat', 0])

  // The same days are asked about three times: as a new crop, which meets the wheat; as the wheat
  // itself, which must not be in its own way; and on the other field, where nothing grows. The
  // null answers turn into undefined through crop?.crop_id.
  const asked = { land_area_id: far, valid_from, valid_to }
  const overlays = await jana.call<(Crop | null)[]>('Orvana_CropPlan_FindOverlays', [
    asked,
    { ...asked, _id: fieldCrop!._id },
    { ...asked, land_area_id: near },
  ])
  expect(overlays.map(crop => crop?.crop_id)).toEqual(['wheat', undefined, undefined])

  // No snapshots are sent here, so the check for changes made meanwhile is skipped. An unknown id
  // is refused without stopping the removal of the next one.
  expect(await jana.call('Orvana_CropPlan_Remove', ['gone', fieldCrop!._id])).toEqual(['common.notFound', null])
  expect(await season()).toEqual([])
})

test('a crop that a colleague has changed since it was ticked stays, and the others go', async () => {
  const sow = async (name: string) => {
    const land_area_id = await jana.call<string>('Orvana_Fields_CreateField', { name, size: 10, valid_from: since })
    await jana.call('Orvana_CropPlan_Save', [{ land_area_id, crop_id: 'wheat', valid_from: new Date(2024, 2, 1) }])
    return FieldCrops.findOne({ land_area_id })!
  }
  // These copies are what the user saw when ticking. The first two crops are then changed in
  // different ways, one in its end and one in its varieties, and asSeen has to notice both.
  const ticked = [await sow('Horka'), await sow('Dolík'), await sow('Roveň')]
  const [harvested, renamed] = ticked.map(({ _id }) => _id)
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id: harvested, valid_to: new Date(2024, 7, 31) })
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id: renamed, varieties: [{ variety: 'Adéla', share: 100 }] })
  const ids = ticked.map(({ _id }) => _id)
  const changed = 'crops.removing.changedMeanwhile'
  expect(await jana.call('Orvana_CropPlan_Remove', ids, ticked.map(asSeen))).toEqual([changed, changed, null])
  // Read again, the copies match what is stored, so the same two crops may now go: a refusal lasts
  // only as long as the caller's view is out of date.
  const now = ids.slice(0, 2).map(_id => FieldCrops.findOne(_id)!)
  expect(await jana.call('Orvana_CropPlan_Remove', ids.slice(0, 2), now.map(asSeen))).toEqual([null, null])
})

test('a crop that was removed comes back, unless another one was entered in its place', async () => {
  const land_area_id = await jana.call<string>('Orvana_Fields_CreateField', {
    name: 'Cíp',
    size: 10,
    valid_from: since,
  })
  const sown = { land_area_id, crop_id: 'wheat', valid_from: new Date(2024, 2, 1), valid_to: new Date(2024, 7, 31) }
  // The string has two characters, so the same crop is entered twice. This method is called
  // without alone, which lets both stand on the field at once; Orvana_CropPlan_Save sets alone and
  // would refuse the second.
  for (const _ of 'ab') await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', sown)
  const [first, second] = FieldCrops.find({ land_area_id }).map(({ _id }) => _id) as [string, string]
  // A crop may come back beside one that it stood with only if that one's created is strictly
  // earlier than its own archived. Moving created to 2020 keeps this from depending on the
  // milliseconds between two calls.
  for (const _id of [first, second]) FieldCrops.update(_id, { $set: { created: since } })
  const putBack = () => jana.call('Orvana_CropPlan_PutBack', [first])
  await jana.call('Orvana_CropPlan_Remove', [first])
  expect(await putBack(), 'beside what stood there before').toEqual([null])
  await jana.call('Orvana_CropPlan_Remove', [first, second])
  // The second returns to an empty field. The first then meets the second, which is older than the
  // first one's removal, and may stand beside it again.
  expect(await jana.call('Orvana_CropPlan_PutBack', [second, first]), 'the last one first').toEqual([null, null])
  await jana.call('Orvana_CropPlan_Remove', [first, second])
  // This wheat has the same days but was created after both were removed, so the first one finds
  // its place taken. The only crop left unarchived is the new one.
  await jana.call('Orvana_CropPlan_Save', [sown])
  expect(await putBack()).toEqual(['fields.crop.taken'])
  expect(FieldCrops.find({ land_area_id, archived: null }).count()).toBe(1)
})

test('a crop that was removed stays so once a colleague has lengthened its neighbour over its time', async () => {
  const land_area_id = await jana.call<string>('Orvana_Fields_CreateField', {
    name: 'Klín',
    size: 10,
    valid_from: since,
  })
  const sown = { land_area_id, crop_id: 'wheat', valid_from: new Date(2024, 2, 1), valid_to: new Date(2024, 7, 31) }
  const next = { ...sown, valid_from: new Date(2024, 8, 1), valid_to: new Date(2025, 7, 31) }
  expect(await jana.call('Orvana_CropPlan_Save', [sown, next])).toEqual([null, null])
  const [first, second] = FieldCrops.find({ land_area_id }, { sort: { valid_from: 1 } }).map(({ _id }) => _id)
  // Moves only the start of the later crop, which is first sown for 1 September 2024 to 31 August
  // 2025. From 1 May it covers the last four months of the removed crop, which ended on 31 August
  // 2024, and putting that one back is refused. With the start back on 1 September the two merely
  // adjoin, and it may return. The neighbour is older than the removal in both cases, so its age
  // alone does not decide.
  const lengthen = (valid_from: Date) =>
    jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...next, valid_from, _id: second, alone: true })
  const putBack = () => jana.call('Orvana_CropPlan_PutBack', [first])
  await jana.call('Orvana_CropPlan_Remove', [first])
  await lengthen(new Date(2024, 4, 1))
  expect(await putBack()).toEqual(['fields.crop.taken'])
  await lengthen(next.valid_from)
  expect(await putBack()).toEqual([null])
})

test("crops that stand beside each other are in nobody's way, and a third one is", async () => {
  // Sows one crop for each given area on a field of 15 hectares, all from 1 March to 31 August
  // 2024, then a further one from 15 September. Undefined stands for a crop entered without an
  // area. Only those ending on 31 August are returned, so the later one is left out.
  const sow = async (name: string, ...hectares: (number | undefined)[]) => {
    const field = { name, size: 15, valid_from: since }
    const land_area_id = await jana.call<string>('Orvana_Fields_CreateField', field)
    const period = { valid_from: new Date(2024, 2, 1), valid_to: new Date(2024, 7, 31) }
    for (const covered_area of hectares)
      await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: 'wheat', covered_area, ...period })
    const next = { valid_from: new Date(2024, 8, 15), valid_to: new Date(2024, 11, 31) }
    await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: 'wheat', ...next })
    return FieldCrops.find({ land_area_id, valid_to: period.valid_to }).fetch()
  }
  const taken = 'fields.crop.taken'
  // Asks for an overlay and then really saves the new end, because the warning and the refusal are
  // found in different ways and have to agree. The result is a pair: whether something was found,
  // and the reason of the refusal or null.
  const until = async ({ _id, land_area_id, valid_from }: FieldCrop, valid_to: Date) => {
    const asked = { _id, land_area_id, valid_from, valid_to }
    const [other] = await jana.call<(Crop | null)[]>('Orvana_CropPlan_FindOverlays', [asked])
    const saved = jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id, valid_to, alone: true })
    return [
      !!other,
      await saved.then(
        () => null,
        ({ reason }: { reason: string }) => reason,
      ),
    ]
  }
  // Areas of 9 and 5 hectares fit into 15, and so does 5 beside a crop without an area. Such crops
  // may keep their end or move it to 10 September, but 20 September runs into what was sown on the
  // 15th.
  const beside = [...(await sow('Na dílech', 9, 5)), ...(await sow('Na zbytku', undefined, 5))]
  for (const crop of beside) {
    expect(await until(crop, crop.valid_to!)).toEqual([false, null])
    expect(await until(crop, new Date(2024, 8, 10))).toEqual([false, null])
    expect(await until(crop, new Date(2024, 8, 20))).toEqual([true, taken])
  }
  const since2025 = { valid_from: new Date(2025, 0, 1), valid_to: new Date(2025, 11, 31) }
  const follow = ({ _id: follows }: FieldCrop) =>
    jana.call('Orvana_CropPlan_Save', [{ crop_id: 'wheat', follows, ...since2025 }])
  const land_area_id = await jana.call<string>('Orvana_Fields_CreateField', {
    name: 'Díly',
    size: 15,
    valid_from: since,
  })
  for (const covered_area of [9, 5])
    await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', {
      land_area_id,
      crop_id: 'wheat',
      covered_area,
      valid_from: since,
    })
  // The former crops have no end, so each is cut off before 2025 when its successor is saved. The
  // second successor has to be let in although the first already stands on the same field, and
  // each takes over the area of the crop it follows, 9 and 5, since the request names none.
  for (const crop of FieldCrops.find({ land_area_id }).fetch()) expect(await follow(crop)).toEqual([null])
  expect(FieldCrops.find({ land_area_id, ...since2025 }).map(crop => crop.covered_area)).toEqual([9, 5])
  // Here one crop covers all 15 hectares, so the two do not count as standing beside each other
  // and an overlay is reported. Saving the end they already have still goes through.
  for (const crop of await sow('Dvakrát', undefined, 15))
    expect(await until(crop, crop.valid_to!)).toEqual([true, null])
})

test('others have their turn while very many crops are compared', async () => {
  const crops = Array.from({ length: 1000 }, () => ({ land_area_id: 'far', valid_from: since }))
  const comparing = () => asUser(jana.userId, () => CropPlanApi.findOverlays.call(crops))
  // Comparing is synchronous work for each crop, and inTurns is what gives others a chance between
  // them. A plain loop over the 1000 crops would hold the event loop until the last one.
  expect(await turnsDuring(comparing)).toBeGreaterThan(40)
})

test('a crop is found where the season has it, one of a group too, and a bulk edit keeps what a colleague changed', async () => {
  const petr = await server.person('petr@farma.cz')
  EagriCrops.insert({ _id: 'poppy', 'lpi:ID': 'poppy', 'lpi:NAZEV': 'Mák' })
  const field = await petr.call<string>('Orvana_Fields_CreateField', { name: 'Lán', size: 10, valid_from: since })
  const found = async (question: object) =>
    (await petr.call<{ _id: string }[]>('Orvana_Fields_GetFieldsFiltered', question)).map(({ _id }) => _id)
  // The wheat ends on 31 August 2024, so a search by this day in December misses it, while the
  // same search with season 2024 finds it.
  const winter = new Date(2024, 11, 1)
  const spring = { valid_from: new Date(2024, 2, 1), valid_to: new Date(2024, 7, 31) }
  const sown = { land_area_id: field, crop_id: 'wheat', ...spring }
  expect(await petr.call('Orvana_CropPlan_Save', [sown])).toEqual([null])
  expect(await found({ validIn: winter, search_crop_id: 'wheat' })).toEqual([])
  expect(await found({ validIn: winter, search_crop_id: 'wheat', season: 2024 })).toEqual([field])
  expect(await found({ validIn: winter, search_crop_id: '0', season: 2024 })).toEqual([])

  // a second one finds the place taken, whatever his screen showed
  const taken = 'fields.crop.taken'
  expect(await petr.call('Orvana_CropPlan_Save', [{ ...sown, crop_id: 'poppy' }])).toEqual([taken])

  // Nothing grows on these days of 2025, so the refusal can come only from the share of 101.
  const free = { valid_from: new Date(2025, 2, 1), valid_to: new Date(2025, 7, 31) }
  const tooMuch = { ...sown, ...free, varieties: [{ variety: 'Adéla', share: 101 }] }
  expect(await petr.call('Orvana_CropPlan_Save', [tooMuch])).toEqual([expect.stringContaining('100')])

  const stored = () => FieldCrops.findOne({ land_area_id: field })!
  const ticked = stored()
  await petr.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...sown, _id: ticked._id, crop_id: 'poppy' })
  // The copy still says wheat although poppy is stored by now. Only what was said is laid upon the
  // stored crop, so the straw is added and the poppy stays.
  const straw = changeOf(ticked, { nitro: { fertilizer_straw: true } }, ticked)
  expect(await petr.call('Orvana_CropPlan_Save', [straw])).toEqual([null])
  expect(stored()).toMatchObject({ crop_id: 'poppy', nitro: { fertilizer_straw: true } })
  await petr.call('Orvana_FieldCrops_SubmitFieldsCrop', {
    _id: ticked._id,
    varieties: [{ variety: 'Major', share: 100 }],
  })
  // Choosing another crop clears what belonged to the former one: names that the new crop lacks
  // are sent as null, because absent ones would be kept. The variety and the straw go, and only
  // the answer given with the choice remains.
  const anew = changeOf(stored(), { crop_id: 'wheat', nitro: { q_96: true } }, stored())
  expect(await petr.call('Orvana_CropPlan_Save', [anew])).toEqual([null])
  const { varieties, nitro, crop_name } = stored()
  // of the poppy nothing is left
  expect({ varieties, nitro, crop_name }).toEqual({ nitro: { q_96: true }, crop_name: 'Pšenice' })
  await petr.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id: ticked._id, crop_id: 'poppy' })
  // Unlike with the straw, the value to be replaced is itself out of date: the copy shows wheat,
  // the stored crop is poppy. The choice is refused and does not overwrite the colleague's.
  const barley = changeOf(ticked, { crop_id: 'barley' }, ticked)
  EagriCrops.insert({ _id: 'barley', 'lpi:ID': 'barley', 'lpi:NAZEV': 'Ječmen' })
  expect(await petr.call('Orvana_CropPlan_Save', [barley])).toEqual(['common.changedMeanwhile'])

  const meadow = await petr.call<string>('Orvana_Fields_CreateField', { name: 'Louka', size: 5, valid_from: since })
  const land_areas = [{ land_area_id: meadow, covered_area: 5 }]
  await petr.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Louky', land_areas })
  const land_areas_group_id = FieldsGroups.findOne({ name: 'Louky' })!._id
  await petr.call('Orvana_CropPlan_Save', [{ land_areas_group_id, crop_id: 'barley', ...spring }])
  expect(await found({ validIn: new Date(2024, 5, 1), search_crop_id: 'barley' })).toEqual([meadow])
})

// The days are the former crop's start and end, followed by the declared end, the start of the
// next crop if there is one, and the end expected for the maize. Peas ending on 14 August as
// declared give way to maize until 31 December, or until 30 September if something is sown on 1
// October. An end of 10 August, which differs from the declared 14 August, is kept.
test.each<[what: string, former: string, days: string, declared: string | undefined, next: string, end: string]>([
  ['what the registry has declared of peas', '417', '2027-01-01 2027-08-14', '2027-08-14', '', '2027-12-31'],
  ['that, and wheat is sown after it', '417', '2027-01-01 2027-08-14', '2027-08-14', '2027-10-01', '2027-09-30'],
  ['that, and rape is sown at once', '417', '2027-01-01 2027-08-14', '2027-08-14', '2027-08-15', '2027-08-14'],
  ['the usual one of winter wheat', '105', '2026-10-01 2027-08-31', undefined, '', '2027-12-31'],
  ['what somebody has typed', '417', '2027-01-01 2027-08-10', '2027-08-14', '', '2027-08-10'],
])('maize chosen for many fields stands until its own harvest; the former end was %s', async (...row) => {
  const [, crop_id, days, declared, next, end] = row
  const names = { 105: 'Pšenice ozimá', 417: 'Hrách', 433: 'Kukuřice' }
  // The rows run against the same database, so the codes are there already from the second row on.
  for (const [_id, name] of Object.entries(names))
    if (!EagriCrops.findOne(_id)) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': name })
  const land_area_id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Díl', size: 9, valid_from: since })
  const [from, to] = days.split(' ') as [string, string]
  // Inserts straight into the collection, since the test needs exact ends and a registry record
  // beside them.
  const sow = (crop: object) => asUser(jana.userId, () => FieldCrops.insert({ land_area_id, ...crop } as FieldCrop))
  const _id = sow({
    crop_id,
    crop_name: names[crop_id as '417'],
    valid_from: startOfDay(from),
    valid_to: endOfDay(to),
    ...(declared && { eagri_crop_record: { crop: crop_id, to: endOfDay(declared) } }),
  })
  if (next) sow({ crop_id: 'wheat', valid_from: startOfDay(next) })
  const stored = FieldCrops.findOne(_id)!
  // Only the crop is chosen and no end is given, which leaves the server to work it out from the
  // stored crop, its registry record and what follows on the field.
  const maize = changeOf(stored, { crop_id: '433' }, stored)
  expect(await jana.call('Orvana_CropPlan_Save', [maize])).toEqual([null])
  expect(dayOf(FieldCrops.findOne(_id)!.valid_to)).toBe(end)
})

test('what a group grows ends on one of its fields alone, where that is to have another crop', async () => {
  const newField = (name: string) =>
    jana.call<string>('Orvana_Fields_CreateField', { name, size: 10, valid_from: since })
  const fields = [await newField('Horka'), await newField('Dolík')]
  const land_areas = fields.map(land_area_id => ({ land_area_id, covered_area: 10 }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Kopce', land_areas })
  const land_areas_group_id = FieldsGroups.findOne({ name: 'Kopce' })!._id
  if (!EagriCrops.findOne('260')) EagriCrops.insert({ _id: '260', 'lpi:ID': '260', 'lpi:NAZEV': 'Řepka ozimá' })
  const rape = { crop_id: '260', valid_from: startOfDay('2026-08-25'), valid_to: endOfDay('2027-08-31') }
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_areas_group_id, ...rape })

  const wanted = { land_area_id: fields[0], valid_from: startOfDay('2027-03-20') }
  const [overlay] = await jana.call<FieldCrop[]>('Orvana_CropPlan_FindOverlays', [wanted])
  // The first round ends the rape on 19 March 2027, the day before the wanted crop, and the second
  // restores 31 August. The other field of the group must show 31 August both times. The id is the
  // one from the overlay in both rounds, and the server looks up the field's own record from it.
  for (const valid_to of [endOfDay('2027-03-19'), overlay!.valid_to]) {
    // With nothing said, the crop and its start are taken from what is stored, and the end is the
    // only change.
    const end = { _id: overlay!._id, said: {}, valid_to, before: {} }
    expect(await jana.call('Orvana_CropPlan_Save', [end])).toEqual([null])
    const ends = fields.map(land_area_id => dayOf(FieldCrops.findOne({ land_area_id, archived: null })?.valid_to))
    expect(ends).toEqual([dayOf(valid_to), '2027-08-31'])
  }
})

test('another crop follows one of many years, which keeps its past, on a field and in a group', async () => {
  const eva = await server.person('eva@farma.cz')
  for (const _id of ['grass', 'maize']) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': _id })
  const newField = (name: string) =>
    eva.call<string>('Orvana_Fields_CreateField', { name, size: 10, valid_from: since })
  const [field, member, taken] = [await newField('Louka'), await newField('Niva'), await newField('Stráň')]
  const land_areas = [{ land_area_id: member, covered_area: 10 }]
  await eva.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Nivy', land_areas })
  const land_areas_group_id = FieldsGroups.findOne({ name: 'Nivy' })!._id
  const places = [{ land_area_id: field }, { land_areas_group_id }, { land_area_id: taken }]
  const grass = { crop_id: 'grass', valid_from: since }
  const planned = { crop_id: 'wheat', land_area_id: taken, valid_from: new Date(2028, 2, 1) }
  for (const place of places) await eva.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...place, ...grass })
  // Writes each crop as its code, first day and last day. A crop without an end leaves the last
  // part empty, hence the trailing space in the expected texts.
  const grown = (place: object) =>
    FieldCrops.find({ ...place, archived: null }, { sort: { valid_from: 1 } }).map(
      ({ crop_id, valid_from, valid_to }) => `${crop_id} ${dayOf(valid_from)} ${dayOf(valid_to)}`,
    )
  const next = { valid_from: new Date(2027, 0, 1) }
  const maizeAfter = (place: object) => {
    const former = FieldCrops.findOne({ ...place, crop_id: 'grass' })!
    return following(former, { crop_id: 'maize' }, next, { crop_id: 'grass' })
  }
  await eva.call('Orvana_FieldCrops_SubmitFieldsCrop', planned)
  const occupied = 'fields.crop.taken'
  // The maize has no end, so on the third field it would run into the wheat planned for 1 March
  // 2028. Shortening the grass and sowing the maize are one transaction: the refusal also undoes
  // the shortening, and the grass there keeps its open end.
  expect(await eva.call('Orvana_CropPlan_Save', places.map(maizeAfter))).toEqual([null, null, occupied])
  const after = ['grass 2020-01-01 2026-12-31', 'maize 2027-01-01 ']
  expect(places.map(grown)).toEqual([after, after, ['grass 2020-01-01 ', 'wheat 2028-03-01 ']])

  // The request is built while grass still stands there, and the crop is changed to wheat before
  // it is sent. Orvana_CropPlan_Follow handles a single crop and does not turn a Failure into an
  // answer, so the call itself is rejected.
  const late = maizeAfter(places[2]!)
  await eva.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id: late.follows, crop_id: 'wheat' })
  await expect(eva.call('Orvana_CropPlan_Follow', late)).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
})
