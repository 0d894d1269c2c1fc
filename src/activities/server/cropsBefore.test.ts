/*
 * Checks against a test server that a sowing which is taken back or put right leaves the crops as
 * they would be without the mistake. The tests build up land, write sowings down through `sow`,
 * which stores the work and then has its crops recorded, and undo them with `takeBack`. What
 * stands afterwards is read straight from FieldCrops. The tests share one server and one person,
 * so crops of earlier tests are still there: results are compared with a snapshot taken in the
 * same test, or narrowed down to one field by its id or name.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import '../../stores/server/index.ts'
import { dayOf } from '../../core/data/dates.ts'
import { sumOfHectares } from '../../fields/data/endedParts.ts'
import { FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { fieldDivided, fieldsMerged } from '../../fields/data/hangsOnField.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { ActivitiesApi, type Activity } from '../data/activities.ts'
import type { CropOfSowing } from '../data/cropsOfSowing.ts'
import { sowingIn } from '../data/sowingIn.ts'
import { recordCrops } from './lifeOfCrops.ts'
import { at, knowSownCrops, sowing, type SownCrop } from './testing.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  knowSownCrops()
})
afterAll(() => server.close())

/**
 * Land begins in 2020, years ahead of the earliest sowing told here, so no sowing falls before its
 * field unless a test moves that day.
 */
const land = (name: string, size = 10) =>
  jana.call<string>(FieldsApi.createField.name, { name, size, valid_from: at('2020-01-01') })
/**
 * `recordCrops` hands over the method itself, the test client wants its name. The cast hides that
 * `call` is all this object has: anything else read from it would be undefined at run time.
 */
const farm = { call: (method, ...given) => jana.call(method.name, ...given) } as Parameters<typeof recordCrops>[0]

/**
 * With `stored` the work is written over under its own id. Without it `_id` is undefined and a new
 * one is made.
 */
const save = (fieldId: string, crop: SownCrop, day: string, hectares = 10, stored?: Activity) =>
  jana.call<Activity>(ActivitiesApi.submitActivity.name, { _id: stored?._id, ...sowing(fieldId, crop, day, hectares) })
/** Writes a sowing down, or puts one right, and says yes to what is asked. */
async function sow(...told: Parameters<typeof save>): Promise<Activity> {
  const [saved, stored] = [await save(...told), told[4]]
  await recordCrops(farm, { _id: stored?._id, before: stored && sowingIn(stored), after: sowingIn(saved) })
  return saved
}
/**
 * The work has to be gone before its crops are recorded. No id is passed here, and
 * `isSownByOthers` leaves a work out by its id alone, so a work still found would count as
 * somebody else's sowing of the crop.
 */
async function takeBack(work: Activity): Promise<void> {
  await jana.call(ActivitiesApi.removeActivity.name, { id: work._id })
  await recordCrops(farm, { before: sowingIn(work) })
}
async function join(fields: readonly string[], size: number, day: string): Promise<string> {
  const made = await land('Celek', size)
  Fields.update(made, { $set: { valid_from: at(day) } })
  Fields.update({ _id: { $in: [...fields] } }, { $set: { valid_to: at(day) } }, { multi: true })
  // Read after the updates, so `fieldsMerged` gets the former fields with their last day already
  // set. `divide` does it the other way round and reads the whole field before that is ended.
  const [joined, ...before] = [made, ...fields].map(_id => Fields.findOne(_id)!)
  asUser(jana.userId, () => fieldsMerged({ fields: before, made: joined!, at: at(day) }))
  return made
}
async function divide(field: string, sizes: readonly number[], day: string): Promise<string[]> {
  const parts = await Promise.all(sizes.map(size => land(`${size} ha`, size)))
  Fields.update({ _id: { $in: parts } }, { $set: { valid_from: at(day), previous_field_id: field } }, { multi: true })
  const whole = Fields.findOne(field)!
  Fields.update(field, { $set: { valid_to: at(day) } })
  asUser(jana.userId, () => fieldDivided({ field: whole, parts: parts.map(_id => Fields.findOne(_id)!), at: at(day) }))
  return parts
}
/**
 * Ids are left out, so a crop that is recorded anew under another id still compares as equal. A
 * crop without hectares leaves a space at the end of its line.
 */
const crops = () =>
  FieldCrops.find({ archived: null, parent_id: null })
    .map(({ land_area_id, crop_name, valid_from, valid_to, covered_area }) =>
      [Fields.findOne(land_area_id)?.name, crop_name, dayOf(valid_from), dayOf(valid_to), covered_area].join(' '),
    )
    .sort()

test.each<[what: string, begin: () => Promise<string>, sown: [SownCrop, string, number?]]>([
  [
    'on a part of frozen rape',
    async () => {
      const field = await land('Řepka')
      await sow(field, 260, '2025-08-22')
      return field
    },
    [96, '2026-03-25', 4],
  ],
  [
    'before a crop that was planned for that year',
    async () => {
      const field = await land('Plán')
      const [valid_from, valid_to] = [at('2026-01-01'), at('2026-08-31')]
      const rape = { land_area_id: field, crop_id: '260', valid_from, valid_to }
      await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, rape)
      return field
    },
    [105, '2025-09-25'],
  ],
  [
    'late on land that was joined, where both fields had barley',
    async () => {
      const fields = [await land('Velké', 7), await land('Malé', 3)]
      for (const field of fields) await sow(field, 96, '2025-03-20', Fields.findOne(field)!.size)
      const joined = await join(fields, 10, '2025-11-15')
      // Told of a former field after the joining, for a day before it: the wheat has to find its
      // way to the joined land.
      await sow(fields[0]!, 105, '2025-09-28', 7)
      return joined
    },
    [260, '2025-08-28'],
  ],
  [
    'on a field that has been divided since',
    async () => {
      const field = await land('Dělené')
      await sow(field, 105, '2025-09-25')
      await divide(field, [6, 4], '2026-05-10')
      return field
    },
    [417, '2026-03-25'],
  ],
])('what is sown %s and taken back leaves the crops as they were, also if it was put right', async (_, begin, sown) => {
  const field = await begin()
  const [crop, day, hectares] = sown
  // Taken once for both rounds, so the second round also shows that the first has left nothing
  // behind.
  const before = crops()
  for (const isCorrected of [false, true]) {
    let work = await sow(field, crop, day, hectares)
    // Without this the test would also pass if the sowing had recorded nothing at all.
    expect(crops()).not.toEqual(before)
    // The correction moves the day to one ending in 9 and takes a hectare off: 4 ha on 2026-03-25
    // become 3 ha on 2026-03-29. `work` is replaced, since what is taken back must be the
    // corrected sowing.
    if (isCorrected) work = await sow(field, crop, day.replace(/\d$/, '9'), (hectares ?? 10) - 1, work)
    await takeBack(work)
    expect(crops()).toEqual(before)
  }
})

test.each<[what: string, first: number | undefined, days: string[], left: string]>([
  ['some of it on the day after', undefined, ['2026-03-25', '2026-03-26'], 'Ječmen jarní 4'],
  ['as much of it on the same day', 4, ['2026-03-28', '2026-03-28'], 'Ječmen jarní 7'],
])('barley of which others have sown %s stays when one sowing is taken back', async (_, first, days, left) => {
  const field = await land('Pro dva')
  await sow(field, 105, '2025-09-25')
  if (first) await sow(field, 96, '2026-03-27', first)
  const works: Activity[] = []
  // Barley fills the 10 ha in both cases. 6 + 4 without the first 6 leaves 4; 4 + 3 + 3 without
  // one 3 leaves 7.
  for (const [i, day] of days.entries()) works.push(await sow(field, 96, day, first ? 3 : [6, 4][i]))
  await takeBack(works[0]!)
  const barley = FieldCrops.find({ archived: null, land_area_id: field, crop_id: '96' })
  expect(barley.map(({ crop_name, covered_area }) => `${crop_name} ${covered_area}`)).toEqual([left])
})

test('whoever puts a sowing right is told what comes of it, and whoever has changed nothing that matters is asked nothing', async () => {
  const field = await land('Ptám se')
  await sow(field, 260, '2025-08-22')
  const work = await sow(field, 96, '2026-03-25', 4)
  // Stores the correction and asks, but records nothing. The crops therefore stay as `work` left
  // them, and the three questions below start from the same state.
  const ask = async (day: string, covered_area: number) => {
    const saved = await save(field, 96, day, covered_area, work)
    const asked = { _id: work._id, before: sowingIn(work), after: sowingIn(saved), alone: true }
    const changes = await jana.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, asked)
    return changes.map(({ sown, days, hectares, ends }) => [
      sown,
      dayOf(days?.valid_from),
      hectares,
      ...ends.map(({ crop, parts }) => [
        crop.crop_id,
        sumOfHectares(parts?.ended) - sumOfHectares(parts?.ended_before),
      ]),
    ])
  }
  expect(await ask('2026-03-25', 4)).toEqual([])
  expect(await ask('2026-03-27', 4)).toEqual([['96', '2026-03-27', 4]])
  // Barley on 5 ha in place of 4 ends one more hectare of the rape, which is the difference of the
  // two sums above.
  expect(await ask('2026-03-25', 5)).toEqual([['96', '2026-03-25', 5, ['260', 1]]])
})

test.each<[what: string, since: (field: string) => Promise<unknown>, expected: string[]]>([
  [
    'wheat of the autumn before that is written down late',
    field => sow(field, 105, '2025-09-25'),
    ['Pšenice ozimá 2025-09-25 2026-08-31'],
  ],
  [
    'mustard that somebody has entered',
    field =>
      jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, {
        land_area_id: field,
        crop_id: '417',
        valid_from: at('2026-09-05'),
        valid_to: at('2026-12-31'),
      }),
    ['Hrách setý 2026-09-05 2026-12-31', 'Řepka ozimá 2026-01-01 2026-08-31'],
  ],
])('%s since has reckoned with a sowing, which is taken back then', async (what, since, expected) => {
  const name = `Mezitím ${what}`
  const field = await land(name)
  const planned = { land_area_id: field, crop_id: '260', valid_from: at('2026-01-01'), valid_to: at('2026-12-31') }
  // The second case alone starts from a plan, and is recognised by its first expected line.
  if (expected[0]!.startsWith('Hrách')) await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, planned)
  const barley = await sow(field, 96, '2026-03-28')
  await since(field)
  await takeBack(barley)
  // Cuts the list down to this field. In the second case the plan, entered until 31 December, is
  // expected back with an end on 31 August, ahead of what was entered from 5 September.
  expect(crops().flatMap(told => (told.startsWith(name) ? told.slice(name.length).trim() : []))).toEqual(expected)
})

test('a crop that is recorded anew is known by its former id to a phone without a signal', async () => {
  const field = await land('Bez signálu')
  const barley = () => FieldCrops.findOne({ archived: null, land_area_id: field, crop_id: '96' })
  const work = await sow(field, 96, '2026-03-25', 4)
  const { _id } = barley()!
  await sow(field, 96, '2026-03-27', 6, work)
  // Day and hectares have changed, the id has not, so whoever still holds the former id reaches
  // the corrected crop.
  expect([barley()!._id, dayOf(barley()!.valid_from)]).toEqual([_id, '2026-03-27'])
})
