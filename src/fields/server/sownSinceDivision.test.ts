/*
 * Checks where a crop ends up when it was sown on some of a field and the field is divided before
 * its place is known. A test sows through the server call, accepts the crop changes that
 * getCropsOfSowing proposes, divides the field, then sows on a part and compares hectares per part
 * as text. Taking a sowing back runs the same proposals in reverse. The tests share one server and
 * one user, and keep apart by making a new field of 10 ha each. Order matters: a sowing is saved
 * or removed first, and the proposals are asked for afterwards.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import '../../reports/server/index.ts'
import '../../stores/server/index.ts'
import { ActivitiesApi, type Activity } from '../../activities/data/activities.ts'
import type { AskedSowing, CropOfSowing } from '../../activities/data/cropsOfSowing.ts'
import { sowingIn } from '../../activities/data/sowingIn.ts'
import { endedCrop } from '../../activities/data/sownCrop.ts'
import { round } from '../../core/data/numbers.ts'
import { EagriCrops, EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { FertilizerReportRow } from '../../reports/data/fertilizerRows.ts'
import { FieldCrops, FieldCropsApi } from '../data/fieldCrops.ts'
import { Fields, FieldsApi } from '../data/fields.ts'
import { fieldDivided } from '../data/hangsOnField.ts'
import './index.ts'

const names = { barley: '96', maize: '433', mustard: '244', peas: '417', 'řepka ozimá': '260' }
type Crop = keyof typeof names
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // The code list has to hold these crops before the first sowing, because a sowing names its crop
  // by this _id. The same number serves as _id and as lpi:ID.
  for (const [name, _id] of Object.entries(names)) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': name })
})
afterAll(() => server.close())

const at = (day: string) => new Date(`${day}T09:00:00`)
const newField = (size: number) =>
  jana.call<string>(FieldsApi.createField.name, { name: `${size} ha`, size, valid_from: at('2020-01-01') })
const sowing = (fieldId: string, crop: Crop, day: string, hectares: number) => ({
  activity_type: 'planting',
  done: true,
  from_date: at(day),
  to_date: at(day),
  land_areas: [{ land_area_id: fieldId, covered_area: hectares }],
  inputs: [{ input_type: 'crop', input_id: names[crop], input_name: crop, store_item_id: '-1', dose: 1 }],
})
/**
 * Does by calls what a user does by accepting one proposed change: first the crops that make way,
 * then the crop itself. Without days the crop has no time left and its record is removed.
 */
async function record({ fieldId, crop, days, ends, ...change }: CropOfSowing, crop_id: string) {
  const { hectares, ended, ended_before } = change
  // An end that lies before the start of its crop would leave a record of negative length, so such
  // a crop is removed and not shortened.
  for (const end of ends)
    if (end.valid_to && end.valid_to < end.crop.valid_from)
      await jana.call(FieldCropsApi.removeFieldsCrop.name, { _id: end.crop._id })
    else await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, endedCrop(end))
  if (!days) return void (await jana.call(FieldCropsApi.removeFieldsCrop.name, { _id: crop!._id }))
  // A known crop is addressed by its _id, a new one by field and crop_id. Hectares are sent just
  // when the proposal has them, so a change of dates alone leaves covered_area out.
  await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, {
    ...(crop ? { _id: crop._id } : { land_area_id: fieldId, crop_id }),
    valid_from: days.valid_from,
    valid_to: days.valid_to ?? null,
    ...(hectares !== undefined && { covered_area: hectares, ended, ended_before }),
    alone: true,
  })
}
/** Says yes to all that is asked because of a sowing. */
async function answer(asked: AskedSowing) {
  // Changes are written one after another, in the order in which they were proposed. A change
  // without a sown crop keeps the crop_id that its record has.
  for (const change of await jana.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, asked))
    await record(change, change.sown ?? change.crop!.crop_id)
}
async function sow(fieldId: string, crop: Crop, day: string, hectares: number): Promise<Activity> {
  const work = sowing(fieldId, crop, day, hectares)
  const saved = await jana.call<Activity>(ActivitiesApi.submitActivity.name, work)
  await answer({ after: sowingIn(work) })
  return saved
}
async function takeBack(saved: Activity) {
  await jana.call(ActivitiesApi.removeActivity.name, { id: saved._id })
  await answer({ before: sowingIn(saved) })
}
/**
 * Imitates a division without outlines: the parts are made as ordinary fields, then get the start
 * and previous_field_id that tie them to the whole. The whole is looked up before its end is
 * written, the parts after their update, and fieldDivided then hands the crops on.
 */
async function divide(field: string, sizes: readonly number[], at: Date): Promise<string[]> {
  const parts = await Promise.all(sizes.map(newField))
  for (const [i, _id] of parts.entries())
    Fields.update(_id, { $set: { size: sizes[i]!, valid_from: at, previous_field_id: field } })
  const whole = Fields.findOne(field)!
  Fields.update(field, { $set: { valid_to: at } })
  asUser(jana.userId, () => fieldDivided({ field: whole, parts: parts.map(_id => Fields.findOne(_id)!), at }))
  return parts
}
/** The crops of each part with their hectares, the first one first. */
const hectaresOn = (parts: readonly string[]) =>
  parts.map(land_area_id =>
    FieldCrops.find({ archived: null, parent_id: null, land_area_id }, { sort: { valid_from: 1 } })
      .map(
        ({ crop_name, covered_area }) =>
          `${crop_name} ${round(covered_area ?? Fields.findOne(land_area_id)!.size!, 2)}`,
      )
      .join(', '),
  )

type Sown = [crop: Crop, day: string, hectares: number]
/**
 * Lies between the sowing of barley in March and that of maize in late April, so barley is sown on
 * the whole and maize on a part.
 */
const DIVIDED = new Date('2026-04-10T18:30')
const barley: Sown = ['barley', '2026-03-25', 5]

// By share, 5 ha of barley on 7 and 3 ha are 3.5 and 1.5. Maize on all 3 ha pushes the 1.5 to the
// other part, which makes 5. Maize on 2 ha leaves room for 1, so 0.5 moves and stays moved: that
// is what left is for. With parts of 4 and 6 ha the 3 ha of barley do not fit into the 2 that are
// free, so nothing moves.
test.each<[what: string, first: Sown, sizes: number[], next: Sown[], expected: string[], left?: string[]]>([
  ['maize on all of one', barley, [7, 3], [['maize', '2026-04-25', 3]], ['barley 5', 'maize 3']],
  [
    'maize on all of one in two goes',
    barley,
    [7, 3],
    [
      ['maize', '2026-04-25', 1.5],
      ['maize', '2026-04-26', 1.5],
    ],
    ['barley 5', 'maize 3'],
  ],
  [
    'maize on most of one',
    barley,
    [7, 3],
    [['maize', '2026-04-25', 2]],
    ['barley 4', 'barley 1, maize 2'],
    ['barley 4', 'barley 1'],
  ],
  ['maize beside it', barley, [7, 3], [['maize', '2026-04-25', 1.5]], ['barley 3.5', 'barley 1.5, maize 1.5']],
  ['one of three', barley, [4, 3, 3], [['maize', '2026-04-25', 3]], ['barley 2.86', 'barley 2.14', 'maize 3']],
  ['too little elsewhere', barley, [4, 6], [['maize', '2026-04-25', 6]], ['barley 2', 'barley 3, maize 6']],
  ['mustard after it', barley, [7, 3], [['mustard', '2026-08-15', 3]], ['barley 3.5', 'barley 1.5, mustard 3']],
  [
    'barley where it has frozen',
    ['řepka ozimá', '2025-08-25', 5],
    [7, 3],
    [['barley', '2026-04-25', 3]],
    ['řepka ozimá 3.5', 'řepka ozimá 1.5, barley 3'],
  ],
])(
  'a crop on some of a field is on the parts that have room for it: %s',
  async (_, first, sizes, next, expected, left) => {
    const field = await newField(10)
    await sow(field, ...first)
    const parts = await divide(field, sizes, DIVIDED)
    const before = hectaresOn(parts)
    const works: Activity[] = []
    // Later crops go on the last part, which is why the sizes list the part in question at the
    // end.
    for (const each of next) works.push(await sow(parts.at(-1)!, ...each))
    expect(hectaresOn(parts)).toEqual(expected)
    for (const saved of works) await takeBack(saved)
    expect(hectaresOn(parts), 'without what was sown later').toEqual(left ?? before)
  },
)

test('all that was spread on a crop is under it in the books once its part is known', async () => {
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
  const field = await newField(10)
  await sow(field, ...barley)
  const parts = await divide(field, [7, 3], DIVIDED)
  const land_area = { IDDPB: '1', ZKOD: '1', CTVEREC: '660-1120', KULTURA: 'R', VYMERA: '10' }
  Fields.update({ _id: { $in: [field, ...parts] } }, { $set: { land_area } }, { multi: true })
  await sow(parts[1]!, 'maize', '2026-04-25', 3)
  // 100 / 0.27 kg/ha of a fertilizer with 27 % nitrogen is 100 kg of nitrogen per hectare, the
  // number expected in the report.
  const inputs = [
    { input_type: 'fertilizer', input_id: 'nitrate', dose: 100 / 0.27, dose_unit: 'kg/ha', store_item_id: '-1' },
  ]
  // Spread on 5 ha of the first part, which is as much barley as it has once maize took the other
  // 3 ha. By share it would have 3.5.
  const spread = { ...sowing(parts[0]!, 'barley', '2026-05-05', 5), activity_type: 'fertilizing', inputs }
  await jana.call(ActivitiesApi.submitActivity.name, spread)
  const asked = { season: 2026, fieldIds: parts }
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  const fed = rows.filter(({ activities }) => activities.length)
  expect(fed.map(({ crop, nutrients: { N } }) => `${crop} ${Math.round(N)}`)).toEqual(['barley 100'])
})

test('two crops that left some of a field bare are both on the part without maize', async () => {
  const field = await newField(10)
  await sow(field, ...barley)
  await sow(field, 'peas', '2026-03-28', 2)
  const parts = await divide(field, [7, 3], DIVIDED)
  const maize = await sow(parts[1]!, 'maize', '2026-04-25', 3)
  // Barley and peas together are 7 ha, which just fills the first part. After the maize is gone
  // the sums are still 5 and 2, though barley is not shared out again as 3.5 and 1.5.
  expect(hectaresOn(parts)).toEqual(['barley 5, peas 2', 'maize 3'])
  await takeBack(maize)
  expect(hectaresOn(parts), 'each with as many hectares as before').toEqual(['barley 5, peas 1.4', 'peas 0.6'])
})

test('barley that was cut green before the maize was on that part', async () => {
  const field = await newField(10)
  await sow(field, ...barley)
  const parts = await divide(field, [7, 3], DIVIDED)
  // A cut on this part proves that barley stood there, so its 1.5 ha stay and the maize follows
  // them. The crop input is dropped, as a harvest sows nothing.
  const { inputs: _, ...cut } = sowing(parts[1]!, 'barley', '2026-06-05', 1.5)
  await jana.call(ActivitiesApi.submitActivity.name, { ...cut, activity_type: 'harvesting' })
  await sow(parts[1]!, 'maize', '2026-06-10', 3)
  expect(hectaresOn(parts)).toEqual(['barley 3.5', 'barley 1.5, maize 3'])
})

test('barley that is written down only after the maize is on the part that this leaves to it', async () => {
  const field = await newField(10)
  const parts = await divide(field, [7, 3], DIVIDED)
  const maize = await sow(parts[1]!, 'maize', '2026-04-25', 3)
  // Dated before the division, so it is entered on the whole, which has ended. The maize already
  // fills the 3 ha part, and all 5 ha go to the other.
  const saved = await sow(field, ...barley)
  expect(hectaresOn(parts)).toEqual(['barley 5', 'maize 3'])
  const less = sowing(field, 'barley', '2026-03-25', 4)
  await jana.call(ActivitiesApi.submitActivity.name, { ...less, _id: saved._id })
  // A correction passes both the old and the new sowing, with the _id of the saved work, so that 5
  // ha become 4 and are not added to them.
  await answer({ _id: saved._id, before: sowingIn(saved), after: sowingIn(less) })
  expect(hectaresOn(parts), 'put right').toEqual(['barley 4', 'maize 3'])
  await takeBack(maize)
  // With the maize gone the 4 ha are shared by size again: 7/10 make 2.8 and 3/10 make 1.2.
  expect(hectaresOn(parts)).toEqual(['barley 2.8', 'barley 1.2'])
})
