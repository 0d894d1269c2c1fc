/*
 * Plays the sowings of a farm through on a test server and checks which crops its fields have
 * afterwards. `store` submits a work and asks what it changes, `record` carries out one such
 * change as a farmer does who agrees, and `takeBack` deletes a work and records what follows from
 * that. `crops` then reads a field back as short sorted lines. A change rests on the crops that
 * stood when it was asked for, so it is recorded before the next sowing is stored, except where
 * two people are meant to be asked at once. In between, land is divided, joined or measured anew,
 * partly by writing to Fields directly.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import '../../stores/server/index.ts'
import { dayOf, daysBetween } from '../../core/data/dates.ts'
import { type CropsCoverages, FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { fieldQuestions } from '../../fields/data/fieldQuestions.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { FieldsGroups, FieldsGroupsApi } from '../../fields/data/fieldsGroups.ts'
import { fieldDivided, fieldResized, fieldsMerged } from '../../fields/data/hangsOnField.ts'
import { GRASSLAND } from '../../fields/data/landUses.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { ActivitiesApi, type Activity } from '../data/activities.ts'
import { type CropOfSowing, cropsOfSowing } from '../data/cropsOfSowing.ts'
import { sowingIn } from '../data/sowingIn.ts'
import { endedCrop } from '../data/sownCrop.ts'
import { at, knowSownCrops, names, sowing, type SownCrop } from './testing.ts'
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
 * The size is fixed, so tests that need other sizes update the field afterwards. Names repeat
 * between tests, which is why fields are told apart by the id that is returned.
 */
const tenHectares = (name: string) =>
  jana.call<string>(FieldsApi.createField.name, { name, size: 10, valid_from: at('2020-01-01') })

/** Stores a sowing, and gives what is asked then. */
async function store(work: ReturnType<typeof sowing>, stored?: Activity) {
  const saved = await jana.call<Activity>(ActivitiesApi.submitActivity.name, { ...work, _id: stored?._id })
  // `before` comes from the work as it was stored, `after` from the one just sent. For a new
  // sowing `before` and `_id` are undefined, so the question is about an addition alone.
  const asked = { _id: stored?._id, before: stored && sowingIn(stored), after: sowingIn(work) }
  const changes = await jana.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, asked)
  // `change` is a shorthand for tests that expect one change at most, and is undefined where
  // nothing is asked. Where several may come, as on divided land, the tests go through `changes`.
  return { saved, change: changes[0], changes }
}
/**
 * For sowings that are not touched again: the saved work is dropped, so they can't be put right or
 * taken back later. The change is still to be recorded by the caller.
 */
const sow = async (...told: Parameters<typeof sowing>) => (await store(sowing(...told))).change
/** As the farmer does who says yes. */
async function record({ fieldId, crop, days, ends, ...change }: CropOfSowing, crop_id: number) {
  const { hectares, ended, ended_before } = change
  // The crops that make way are dealt with before the sown one is written. An end that lies before
  // the crop's own first day leaves it no day at all, so it is removed: rape recorded from
  // 2027-01-01 and ended on 2026-09-30, for instance. Other ends are stored as a shortened crop,
  // or as a part of one.
  for (const end of ends)
    if (end.valid_to && end.valid_to < end.crop.valid_from)
      await jana.call(FieldCropsApi.removeFieldsCrop.name, { _id: end.crop._id })
    else await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, endedCrop(end))
  // A change without days means that the crop itself goes. It must name an existing crop then, as
  // there would be nothing to remove otherwise.
  if (!days) return void (await jana.call(FieldCropsApi.removeFieldsCrop.name, { _id: crop!._id }))
  // A known crop is updated by its id, and `crop_id` counts only where a new one is made. An open
  // end is sent as null. Hectares are sent only if the change has some: a crop that has its field
  // to itself comes without them.
  await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, {
    ...(crop ? { _id: crop._id } : { land_area_id: fieldId, crop_id: String(crop_id) }),
    valid_from: days.valid_from,
    valid_to: days.valid_to ?? null,
    ...(hectares !== undefined && { covered_area: hectares, ended, ended_before }),
    alone: true,
  })
}
/** Deletes a sowing, and says yes to what is asked then. */
async function takeBack(saved: Activity) {
  // The work is deleted before the question is asked, so that it is not among the works that are
  // still stored when the crops are worked out.
  await jana.call(ActivitiesApi.removeActivity.name, { id: saved._id })
  const changes = await jana.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, { before: sowingIn(saved) })
  // The number matters only for a change without a crop, for which `record` makes a new one. That
  // is then the crop named by `sown`, which need not be the one of the deleted sowing.
  for (const change of changes) await record(change, Number(change.crop?.crop_id ?? change.sown))
}
/**
 * Crops that began before 2025 are found too if they reach into the span, as lucerne of 2024 does.
 * An open end is shown as a dash, and hectares appear only if the crop has some. Sorting goes by
 * character codes, so Ř comes after V and the dash after digits; the expected lists have to follow
 * that order.
 */
const crops = async (fieldId: string) => {
  const asked = { fieldId, fromDate: at('2025-01-01'), toDate: at('2035-01-01') }
  const found = await jana.call<CropOfSowing['ends'][number]['crop'][]>('Orvana_FieldCrops_GetFieldCrops', asked)
  return found
    .map(({ crop_name, valid_from, valid_to, covered_area }) =>
      [crop_name, dayOf(valid_from), dayOf(valid_to) || '–', ...(covered_area ? [`${covered_area} ha`] : [])].join(' '),
    )
    .sort()
}

test('lucerne is recorded for as long as it stands, until wheat is sown where it was', async () => {
  const field = await tenHectares('U lesa')
  await record((await sow(field, 93, '2025-04-10'))!, 93)
  expect(await crops(field)).toEqual(['Vojtěška setá 2025-04-10 –'])
  // A second day of sowing the same crop has nothing to add to a crop that already has the whole
  // field.
  expect(await sow(field, 93, '2025-04-11')).toBeUndefined()
  await record((await sow(field, 105, '2027-09-25'))!, 105)
  // Lucerne had no end until now. The wheat of 25 September gives it one, on the day before.
  expect(await crops(field)).toEqual(['Pšenice ozimá 2027-09-25 2028-08-31', 'Vojtěška setá 2025-04-10 2027-09-24'])
})

test.each([
  ['', undefined],
  [' whose land was measured anew since', '2025-09-01'],
])('lucerne sown under barley makes way for the barley of next spring on a field%s', async (_, since) => {
  let field = await tenHectares('Pod kopcem')
  await record((await sow(field, 96, '2025-03-01'))!, 96)
  await record((await sow(field, 93, '2025-03-03'))!, 93)
  // Lucerne is sown two days after the barley, yet the barley is not ended by it: it keeps its
  // summer until 31 August, and the lucerne is recorded from the day after.
  expect(await crops(field)).toEqual(['Ječmen jarní 2025-03-01 2025-08-31', 'Vojtěška setá 2025-09-01 –'])
  if (since) {
    const resized = { _id: field, size: 8, since: new Date(`${since}T00:00`) }
    // Measuring anew from a day on gives another field with an id of its own, and the rest of the
    // test has to go on with that one.
    field = (await jana.call<{ _id: string }>(fieldQuestions.resizeField.name, resized))._id
  }
  await record((await sow(field, 96, '2026-04-28', since ? 8 : 10))!, 96)
  // The field as it was also lists the barley of 2025, which sorts first. The last two lines are
  // the same in both cases: the lucerne ends on the day before the new barley.
  expect((await crops(field)).slice(-2)).toEqual([
    'Ječmen jarní 2026-04-28 2026-12-31',
    'Vojtěška setá 2025-09-01 2026-04-27',
  ])
})

test('wheat ends for barley that is written down only once its land was measured anew', async () => {
  const field = await tenHectares('Za stodolou')
  await record((await sow(field, 105, '2025-09-25'))!, 105)
  const resized = { _id: field, size: 8, since: at('2026-05-10') }
  const { _id: now } = await jana.call<{ _id: string }>(fieldQuestions.resizeField.name, resized)
  // Told of the former field, for a day before the measuring. The barley has to appear on both:
  // from its sowing on the former field, and from 10 May, when the other one begins, on its
  // successor.
  await record((await sow(field, 96, '2026-04-28'))!, 96)
  expect(await crops(field)).toEqual(['Ječmen jarní 2026-04-28 2026-12-31', 'Pšenice ozimá 2025-09-25 2026-04-27'])
  expect(await crops(now)).toEqual(['Ječmen jarní 2026-05-10 2026-12-31'])
})

test.each([
  ['is as it was', []],
  ['was measured anew before that', [8]],
  ['was divided before that', [4, 6]],
])('wheat that is to follow barley goes with its sowing, also where the field %s', async (_, sizes) => {
  const field = await tenHectares('Za vodou')
  const day = new Date('2025-11-15T00:00')
  // No sizes means no parts, and the field stays as it was. One size stands for measuring anew,
  // two for a division.
  const parts = await Promise.all(sizes.map(size => tenHectares(`${size} ha`)))
  // The land is changed in the database directly, without telling anybody. That is enough here,
  // since no crop has been recorded yet that would have to move to the parts.
  for (const [i, _id] of parts.entries())
    Fields.update(_id, { $set: { size: sizes[i]!, valid_from: day, previous_field_id: field } })
  if (parts.length) Fields.update(field, { $set: { valid_to: day } })
  // Reads the former field together with its parts, so a crop left behind on any of them would
  // show.
  const onLand = async () => (await Promise.all([field, ...parts].map(crops))).flat()
  await record((await sow(field, 96, '2025-04-20'))!, 96)
  const before = await onLand()
  // The sowing of September is written down on the field that ended in November in two of the
  // cases, so what it records has to be undone on the successors as well.
  const { saved, change } = await store(sowing(field, 105, '2025-09-28'))
  await record(change!, 105)
  await takeBack(saved)
  expect(await onLand()).toEqual(before)
})

test.each<[what: string, crop: SownCrop, day: string, expected: string, ends: string[]]>([
  ['barley, and is recorded behind that', 96, '2025-03-20', '2026-01-01 2026-08-31', []],
  ['lucerne, which has made way for it', 93, '2024-04-10', '2025-11-16 2026-08-31', ['2025-11-15']],
])('wheat that is written down only after its land has changed follows %s', async (_, crop, day, expected, ends) => {
  const former = await tenHectares('Nad rybníkem')
  await record((await sow(former, crop, day))!, crop)
  const resized = { _id: former, size: 8, since: new Date('2025-11-15T00:00') }
  const field = (await jana.call<{ _id: string }>(fieldQuestions.resizeField.name, resized))._id
  const before = await crops(field)
  // Stored on the new field for a day in September, though that field begins only on 15 November.
  const { saved, change } = await store(sowing(field, 105, '2025-09-28', 8))
  const days = change?.days && `${dayOf(change.days.valid_from)} ${dayOf(change.days.valid_to)}`
  // The question itself is checked before anything is recorded. Barley still stands until the end
  // of the year, so wheat comes behind it on 1 January and ends nothing. Lucerne has no end: it
  // gets the field's first day, 15 November, and the wheat starts on the 16th.
  expect([days, change?.ends.map(({ valid_to }) => dayOf(valid_to))]).toEqual([expected, ends])
  await record(change!, 105)
  await takeBack(saved)
  expect(await crops(field)).toEqual(before)
})

/**
 * The parts are sown and read in the order of `sizes`, so `parts[0]` has the first size. They are
 * created with 10 ha and get their real size, first day and former field here.
 */
async function divide(field: string, sizes: readonly number[], at: Date): Promise<string[]> {
  const parts = await Promise.all(sizes.map(size => tenHectares(`${size} ha`)))
  for (const [i, _id] of parts.entries())
    Fields.update(_id, { $set: { size: sizes[i]!, valid_from: at, previous_field_id: field } })
  // Read before the field is ended, so that `fieldDivided` gets it as it was while it still stood.
  // The parts are read last, with their new days.
  const whole = Fields.findOne(field)!
  Fields.update(field, { $set: { valid_to: at } })
  asUser(jana.userId, () => fieldDivided({ field: whole, parts: parts.map(_id => Fields.findOne(_id)!), at }))
  return parts
}
/**
 * The part begins on 20 March, and no crop on it can begin earlier. Rape that froze keeps that
 * single day, and barley follows on the 21st, even if it was sown on the 18th.
 */
const FROZEN = 'Řepka ozimá 2026-03-20 2026-03-20'
const RESOWN = 'Ječmen jarní 2026-03-21 2026-12-31'
test.each([
  ['two days before', '2026-03-18', 4, [RESOWN, FROZEN]],
  ['on that day', '2026-03-20', 4, [RESOWN, FROZEN]],
  [
    'two days before, on some of it',
    '2026-03-18',
    2,
    [`${RESOWN} 2 ha`, `${FROZEN} 2 ha`, 'Řepka ozimá 2026-03-20 2026-08-31 2 ha'],
  ],
])(
  'barley follows the rape that froze on a part, which became a field only then: sown %s',
  async (_, day, hectares, expected) => {
    const field = await tenHectares('Kopec')
    await record((await sow(field, 260, '2025-08-22'))!, 260)
    // The line is drawn in the evening, not at midnight. The crops are still expected to begin and
    // end by whole days.
    const parts = await divide(field, [4, 6], new Date('2026-03-20T18:30'))
    const onParts = () => Promise.all(parts.map(crops))
    // The second part is not sown, so its crops must stay the same both after the barley is
    // recorded and after it is taken back.
    const [rape, elsewhere] = await onParts()
    const { saved, change } = await store(sowing(parts[0]!, 96, day, hectares))
    await record(change!, 96)
    expect(await onParts()).toEqual([expected, elsewhere])
    await takeBack(saved)
    expect(await onParts()).toEqual([rape, elsewhere])
  },
)

type Told = [crop: SownCrop, day: string, hectares: number]
// `before` is sown on the whole field, which is then divided into the two sizes, and `since` is
// sown on the first part. The expected lists are for the former field, the first part and the
// second part, in this order.
test.each<[what: string, before: Told[], divided: [string, number, number], since: Told, expected: string[][]]>([
  [
    'wheat on bare land, and barley beside it',
    // the books of past years tell as many as before
    [[105, '2025-09-25', 6.0123]],
    // whoever draws the line has somewhat other hectares than whoever has sown
    ['2026-03-20', 4.1, 5.9],
    [96, '2026-03-25', 4.1],
    [
      ['Ječmen jarní 2026-03-25 2026-12-31', 'Pšenice ozimá 2025-09-25 2026-08-31 6.0123 ha'],
      ['Ječmen jarní 2026-03-25 2026-12-31'],
      ['Pšenice ozimá 2026-03-20 2026-08-31'],
    ],
  ],
  [
    'rape after wheat, and wheat after maize',
    [
      [105, '2025-09-25', 6],
      [433, '2026-04-25', 4],
      [260, '2026-08-26', 6],
    ],
    ['2026-10-02', 4, 6],
    [105, '2026-10-05', 4],
    [
      [
        'Kukuřice 2026-04-25 2026-12-31 4 ha',
        'Pšenice ozimá 2025-09-25 2026-08-31',
        'Pšenice ozimá 2027-01-01 2027-08-31',
        'Řepka ozimá 2027-01-01 2027-08-31',
      ],
      ['Kukuřice 2026-10-02 2026-12-31', 'Pšenice ozimá 2027-01-01 2027-08-31'],
      ['Řepka ozimá 2027-01-01 2027-08-31'],
    ],
  ],
  [
    'barley that nobody had written down while the wheat was there',
    [[105, '2025-09-25', 10]],
    ['2026-09-15', 4, 6],
    [96, '2026-04-10', 4],
    [
      ['Ječmen jarní 2026-09-01 2026-12-31', 'Pšenice ozimá 2025-09-25 2026-08-31'],
      ['Ječmen jarní 2026-09-01 2026-12-31'],
      [],
    ],
  ],
  [
    'wheat that is written down only after the barley beside it',
    [[96, '2026-03-28', 4]],
    ['2026-07-01', 6, 4],
    [105, '2025-10-01', 6],
    [
      ['Ječmen jarní 2026-03-28 2026-12-31 4 ha', 'Pšenice ozimá 2025-10-01 2026-08-31'],
      ['Pšenice ozimá 2025-10-01 2026-08-31'],
      ['Ječmen jarní 2026-07-01 2026-12-31'],
    ],
  ],
  [
    'winter barley that is written down on the land of the rape',
    [[260, '2025-08-24', 4]],
    ['2026-10-15', 4, 6],
    [97, '2025-09-15', 4],
    [['Ječmen ozimý 2025-09-15 2026-08-31 4 ha', 'Řepka ozimá 2025-08-24 2026-08-31'], [], []],
  ],
])(
  'what was sown on a part is there alone once that is a field: %s',
  async (_, earlier, [day, ...sizes], since, expected) => {
    const field = await tenHectares('Na díly')
    // Recorded one by one, since each sowing is asked about with the crops that the ones before it
    // have left.
    for (const told of earlier) await record((await sow(field, ...told))!, told[0])
    const parts = await divide(field, sizes, new Date(`${day}T18:30`))
    const onAll = () => Promise.all([field, ...parts].map(crops))
    const before = await onAll()
    // The day may lie before the division. Wheat of 2025-10-01 on 6 ha, stored on a part that
    // began on 2026-07-01, is expected on the former field beside the 4 ha of barley, and also on
    // its own part, where it stands alone. The barley has the other part to itself.
    const { saved, change } = await store(sowing(parts[0]!, ...since))
    await record(change!, since[0])
    expect(await onAll()).toEqual(expected)
    await takeBack(saved)
    expect(await onAll()).toEqual(before)
  },
)

// `wrong` is the position of the mistaken sowing in `sown`. With `right` it is replaced, without
// it the sowing is deleted.
test.each<[what: string, sown: Told[], wrong: number, right: Told | undefined, expected: string[]]>([
  [
    'rape of which a part had made way was never sown',
    [
      [260, '2026-08-26', 10],
      [97, '2027-03-20', 4],
    ],
    0,
    undefined,
    ['Ječmen ozimý 2027-03-20 2027-12-31 4 ha'],
  ],
  [
    'the rape had fewer hectares than the barley that was sown where it froze',
    [
      [260, '2025-08-22', 10],
      [96, '2026-03-28', 6],
    ],
    0,
    [260, '2025-08-22', 5],
    [
      'Ječmen jarní 2026-03-28 2026-12-31 6 ha',
      'Řepka ozimá 2025-08-22 2026-03-27 1 ha',
      'Řepka ozimá 2025-08-22 2026-08-31 4 ha',
    ],
  ],
  [
    'the barley of the second day was peas',
    [
      [93, '2024-04-10', 10],
      [96, '2026-03-25', 3],
      [96, '2026-03-26', 4],
    ],
    2,
    [417, '2026-03-26', 4],
    [
      'Hrách setý 2026-03-26 2026-12-31 4 ha',
      'Ječmen jarní 2026-03-25 2026-12-31 3 ha',
      'Vojtěška setá 2024-04-10 2026-03-24 3 ha',
      'Vojtěška setá 2024-04-10 2026-03-25 4 ha',
      'Vojtěška setá 2024-04-10 – 3 ha',
    ],
  ],
  [
    'nothing was sown on the second day, by which the field was full',
    [
      [93, '2024-04-10', 10],
      [105, '2026-09-25', 3],
      [105, '2026-09-26', 7],
    ],
    2,
    undefined,
    [
      'Pšenice ozimá 2026-09-25 2027-08-31 3 ha',
      'Vojtěška setá 2024-04-10 2026-09-24 3 ha',
      'Vojtěška setá 2024-04-10 – 7 ha',
    ],
  ],
  [
    'maize was sown later, as is known once the next wheat is sown',
    [
      [105, '2025-09-25', 5],
      [433, '2026-04-19', 5],
      [105, '2026-09-28', 5],
    ],
    1,
    [433, '2026-04-25', 5],
    [
      'Kukuřice 2026-04-25 2026-12-31 5 ha',
      'Pšenice ozimá 2025-09-25 2026-08-31',
      'Pšenice ozimá 2027-01-01 2027-08-31',
    ],
  ],
])('crops are as if a mistake had never been made: %s', async (_, sown, wrong, right, expected) => {
  const field = await tenHectares('Omyl')
  const works: Activity[] = []
  for (const told of sown) {
    const { saved, change } = await store(sowing(field, ...told))
    // A sowing may ask nothing, but its work is kept all the same, so that positions in `works`
    // match those in `sown`.
    if (change) await record(change, told[0])
    works.push(saved)
  }
  // Rape put right from 10 to 5 ha shows what has to come out. Barley has 6 of the 10 ha, so 4 ha
  // are left for rape that goes on. The fifth hectare must have been where the barley is now, and
  // ends on the day before it.
  if (right)
    for (const each of (await store(sowing(field, ...right), works[wrong])).changes) await record(each, right[0])
  else await takeBack(works[wrong]!)
  expect(await crops(field)).toEqual(expected)
})

/**
 * The cases begin with this barley, and no harvest of it is written down, so it is still recorded
 * when the rape or lucerne after it is sown.
 */
const UNHARVESTED: Told = [96, '2026-03-25', 10]
test.each<[what: string, sown: Told[], mistake: Told]>([
  ['rape', [UNHARVESTED, [260, '2026-08-26', 10]], [105, '2026-10-01', 10]],
  ['rape, of which a part made way', [UNHARVESTED, [260, '2026-08-26', 10]], [105, '2026-10-01', 4]],
  ['lucerne that was sown under barley', [UNHARVESTED, [93, '2026-04-05', 10]], [105, '2026-10-01', 10]],
  [
    'rape that had made way for barley, which alone comes back',
    [UNHARVESTED, [260, '2026-08-26', 10], [97, '2026-09-20', 10]],
    [105, '2026-10-05', 10],
  ],
])(
  'what was deleted for a sowing comes back once that turns out to be on another field: %s',
  async (_, sown, wrong) => {
    const [field, other] = [await tenHectares('Spletený'), await tenHectares('Správný')]
    // All changes are recorded here, not just the first, since a sowing may both move a crop and
    // remove another.
    for (const told of sown)
      for (const change of (await store(sowing(field, ...told))).changes) await record(change, told[0])
    const before = await crops(field)
    const { saved, changes } = await store(sowing(field, ...wrong))
    for (const change of changes) await record(change, wrong[0])
    // Makes sure that the mistaken wheat has done something to the crops, as there would be
    // nothing to bring back otherwise.
    expect(await crops(field)).not.toEqual(before)
    // The same work goes over to the other field. One answer then has what both fields need: the
    // wheat for the right one, and the former crops for the one it was never on.
    const moved = await store(sowing(other, ...wrong), saved)
    for (const change of moved.changes) await record(change, Number(change.sown ?? change.crop?.crop_id))
    expect(await crops(field)).toEqual(before)
  },
)

// Where a part has about as many hectares as were sown, the barley is taken to be there alone:
// 4.17 ha on the part of 4.17. Where none fits, both parts share it by size: 5 of 10 ha is half,
// which makes 3.5 ha on the part of 7 and 1.5 ha on that of 3.
test.each<[sizes: number[], hectares: number, isTidied: boolean, expected: string[][]]>([
  [[5.83, 4.17], 4.17, false, [['Řepka'], ['Ječmen']]],
  [
    [7, 3],
    5,
    false,
    [
      ['Ječmen 3.5', 'Řepka 3.5'],
      ['Ječmen 1.5', 'Řepka 1.5'],
    ],
  ],
  // one part has just these hectares already
  [[6, 4], 4.1, false, [['Řepka'], ['Ječmen']]],
  [[5, 5], 5, true, [['Řepka 5'], ['Ječmen 5']]],
])(
  'barley was sown on other hectares than 4, as is told once its field is divided: %j, %d ha, parts put right: %s',
  async (sizes, hectares, isTidied, expected) => {
    const field = await tenHectares('Rozdělený')
    await record((await sow(field, 260, '2025-08-22'))!, 260)
    const { saved, change } = await store(sowing(field, 96, '2026-03-25', 4))
    await record(change!, 96)
    const parts = await divide(field, sizes, new Date('2026-04-07T18:30'))
    // The farmer has tidied up by hand in one case: barley is removed from the first part and rape
    // from the second. With two parts of 5 ha the size alone could not tell which of them has the
    // barley.
    for (const [i, crop_id] of isTidied ? ['96', '260'].entries() : []) {
      const { _id } = FieldCrops.findOne({ archived: null, land_area_id: parts[i]!, crop_id })!
      await jana.call(FieldCropsApi.removeFieldsCrop.name, { _id })
    }
    for (const each of (await store(sowing(field, 96, '2026-03-25', hectares), saved)).changes) await record(each, 96)
    const onParts = await Promise.all(parts.map(crops))
    // Drops the second word of the name and both days: "Ječmen jarní 2026-04-07 2026-12-31 3.5 ha"
    // becomes "Ječmen 3.5". A crop that has its part to itself is left with its name alone.
    const inShort = (told: string) => told.replace(/^(\S+) \D+\S+ \S+/, '$1').replace(' ha', '')
    expect(onParts.map(told => told.map(inShort))).toEqual(expected)
  },
)

test('barley that was sown on all of a field after all is on both of its parts', async () => {
  const field = await tenHectares('Celý')
  const { saved, change } = await store(sowing(field, 96, '2026-03-28', 6))
  await record(change!, 96)
  const parts = await divide(field, [6.5, 3.5], new Date('2026-08-20T18:30'))
  // Now without hectares, for the same work. Both parts are expected to have the barley from the
  // day on which they became fields.
  const { saved: all, change: onAll } = await store(sowing(field, 96, '2026-03-28'), saved)
  await record(onAll!, 96)
  const barley = ['Ječmen jarní 2026-08-20 2026-12-31']
  expect(await Promise.all(parts.map(crops))).toEqual([barley, barley])
  // Back to 6 ha, which come close to the first part of 6.5. The barley must leave the second
  // part, where the change before has just put it.
  await record((await store(sowing(field, 96, '2026-03-28', 6), all)).change!, 96)
  expect(await Promise.all(parts.map(crops)), 'which was a mistake').toEqual([barley, []])
})

test('wheat that was never sown on one of two fields stays on the other, though these were joined before it came up', async () => {
  const [field, other] = [await tenHectares('Horní'), await tenHectares('Dolní')]
  await record((await sow(field, 96, '2026-03-20'))!, 96)
  await record((await sow(field, 105, '2026-09-20'))!, 105)
  const { saved, change } = await store(sowing(other, 105, '2026-09-25'))
  await record(change!, 105)
  const joined = await tenHectares('Celek')
  // `join` sets days but no size, so the 20 ha of both fields together have to be put in
  // beforehand.
  Fields.update(joined, { $set: { size: 20 } })
  await join([field, other], joined, new Date('2026-10-20T18:30'))
  const wheat = () => FieldCrops.findOne({ archived: null, land_area_id: joined, crop_id: '105' })?.covered_area
  // Each field brings 10 ha of wheat, recorded as one crop of 20 ha. Its sowings are still told
  // apart: without that of the second field 10 ha are left.
  expect(wheat()).toBe(20)
  await takeBack(saved)
  expect(wheat()).toBe(10)
})

test('lucerne keeps its former years when barley on a part is put right after measuring', async () => {
  const field = await tenHectares('Přeměřeno')
  await record((await sow(field, 93, '2024-04-10'))!, 93)
  const { saved, change } = await store(sowing(field, 96, '2026-03-26', 4))
  await record(change!, 96)
  // The hook needs the field with its former size, so this is read before the update. The field
  // keeps its id here, unlike with `resizeField` in the tests above.
  const before = Fields.findOne(field)!
  Fields.update(field, { $set: { size: 12 } })
  asUser(jana.userId, () => fieldResized({ field: before, size: 12, since: at('2026-04-05') }))
  await record((await store(sowing(field, 96, '2026-03-26', 5), saved)).change!, 96)
  const lucerne = FieldCrops.find({ archived: null, land_area_id: field, crop_id: '93' }).fetch()
  // A crop is recorded in the hectares of today, and `times` leads back to those before the
  // measuring. The pieces of lucerne have to add up both ways: to 12 ha as measured now, and to
  // the 10 ha that they were.
  const hectares = lucerne.map(({ covered_area = 0, measured = [] }) => [
    covered_area,
    covered_area * measured[0]!.times,
  ])
  const sumOf = (i: 0 | 1) => hectares.reduce((sum, each) => sum + each[i]!, 0)
  expect([sumOf(0), sumOf(1)]).toEqual([12, expect.closeTo(10)])
})

test('two people who answer the same question about a crop record or remove it once', async () => {
  const field = await tenHectares('U mlýna')
  await record((await sow(field, 93, '2025-04-10'))!, 93)
  const wheat = (await sow(field, 105, '2027-09-25'))!
  // Both answers carry the same change. The second finds it recorded already and must neither fail
  // nor add a second wheat.
  for (const _ of ['jana', 'pavel']) await record(wheat, 105)
  const grown = ['Pšenice ozimá 2027-09-25 2028-08-31', 'Vojtěška setá 2025-04-10 2027-09-24']
  expect(await crops(field)).toEqual(grown)
  // An answer that differs from what was recorded meanwhile, in its crop or in its hectares, is
  // refused as a conflict and not taken for a repetition.
  await expect(record(wheat, 97)).rejects.toMatchObject({ error: 409 })
  await expect(record({ ...wheat, hectares: 5 }, 105)).rejects.toMatchObject({ error: 409 })

  const [lucerne] = wheat.ends.map(({ crop: { _id, crop_id } }) => ({ _id, crop_id }))
  // The second removal finds the crop gone and is expected to pass without an error.
  for (const _ of ['jana', 'pavel']) await jana.call(FieldCropsApi.removeFieldsCrop.name, lucerne)
  expect(await crops(field)).toEqual(grown.slice(0, 1))
})

test('grass and clover that are sown into a meadow are no crops of their own', async () => {
  const field = await tenHectares('Louka')
  // The land use decides: on grassland the sowing is stored like any other, but there is no crop
  // to ask about.
  await jana.call(FieldsApi.setLandUse.name, { _id: field, landUse: GRASSLAND })
  expect(await sow(field, 93, '2026-04-10')).toBeUndefined()
})

test('wheat takes the place of rape that was sown two weeks before, and is asked for once', async () => {
  const field = await tenHectares('Za humny')
  await record((await sow(field, 260, '2026-09-01'))!, 260)
  await record((await sow(field, 105, '2026-09-15'))!, 105)
  expect(await crops(field)).toEqual(['Pšenice ozimá 2026-09-15 2027-08-31', 'Řepka ozimá 2026-09-01 2026-09-14'])
  // A day after the wheat was recorded, more of the same counts as part of that sowing. The rape
  // has made way already, so there is nothing left to ask.
  expect(await sow(field, 105, '2026-09-16')).toBeUndefined()
})

test('a crop on a part of the field stands beside the other, with all that is sown of it', async () => {
  const field = await tenHectares('Dlouhý lán')
  await record((await sow(field, 105, '2026-09-25', 5))!, 105)
  await record((await sow(field, 97, '2026-10-05', 3))!, 97)
  const wheat = 'Pšenice ozimá 2026-09-25 2027-08-31'
  // Wheat was sown on 5 ha, but loses its own figure once another crop stands beside it: it has
  // what the barley leaves, and only the barley is given in hectares.
  expect(await crops(field)).toEqual(['Ječmen ozimý 2026-10-05 2027-08-31 3 ha', wheat])
  await record((await sow(field, 97, '2026-10-06', 2))!, 97)
  expect(await crops(field)).toEqual(['Ječmen ozimý 2026-10-05 2027-08-31 5 ha', wheat])
  expect(await sow(field, 105, '2026-10-07', 1)).toBeUndefined()
  const asked = { season: 2027, validIn: at('2027-06-01') }
  const grown = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', asked)
  const hectares = grown.crops.flatMap(crop =>
    crop.land_areas.flatMap(({ _id, size }) => (_id === field ? `${crop.crop_name} ${size}` : [])),
  )
  // The coverage works the rest out: 10 ha less 5 ha of barley makes 5 ha of wheat, though no
  // hectares are recorded for that.
  expect(hectares.sort()).toEqual(['Ječmen ozimý 5', 'Pšenice ozimá 5'])

  // 3, 2 and 5 ha of barley make the full 10. Nothing is left for the wheat, which ends on the day
  // before the barley was first sown, the 5th, and not before this last go.
  await record((await sow(field, 97, '2026-10-08', 5))!, 97)
  expect(await crops(field)).toEqual(['Ječmen ozimý 2026-10-05 2027-08-31', 'Pšenice ozimá 2026-09-25 2026-10-04'])
})

test.each([
  ['the first', 0, '2026-10-06 2027-08-31 2 ha'],
  ['the second', 1, '2026-10-05 2027-08-31 3 ha'],
])(
  'where two works have sown a crop on parts of a field it keeps what is left of it without %s',
  async (_, i, left) => {
    const field = await tenHectares('Široký lán')
    const wheat = 'Pšenice ozimá 2026-09-25 2027-08-31'
    await record((await sow(field, 105, '2026-09-25', 5))!, 105)
    const first = await store(sowing(field, 97, '2026-10-05', 3))
    await record(first.change!, 97)
    const second = await store(sowing(field, 97, '2026-10-06', 4))
    await record(second.change!, 97)
    // The second sowing is put right from 4 to 2 ha, so the barley has 3 + 2 = 5 ha. Its first day
    // stays that of the earlier work.
    const less = await store(sowing(field, 97, '2026-10-06', 2), second.saved)
    await record(less.change!, 97)
    expect(await crops(field)).toEqual(['Ječmen ozimý 2026-10-05 2027-08-31 5 ha', wheat])

    const works = [first.saved, less.saved]
    await takeBack(works[i]!)
    // The remaining work decides on the day as well as the hectares. Without the first one the
    // barley begins a day later, with 2 ha.
    expect(await crops(field)).toEqual([`Ječmen ozimý ${left}`, wheat])
    // Takes back the other of the two. No sowing of barley is left then, so the crop has to go
    // altogether.
    await takeBack(works[1 - i]!)
    expect(await crops(field)).toEqual([wheat])
  },
)

test('lucerne on a part of the field has no more than that, until the rest is sown too', async () => {
  const field = await tenHectares('Na mezi')
  await record((await sow(field, 93, '2026-04-10', 4))!, 93)
  expect(await crops(field)).toEqual(['Vojtěška setá 2026-04-10 – 4 ha'])
  await record((await sow(field, 93, '2026-04-11', 6))!, 93)
  // 4 + 6 ha make up the whole field, and the crop is then recorded without hectares.
  expect(await crops(field)).toEqual(['Vojtěška setá 2026-04-10 –'])
})

test('a crop has as much of the field as its sowing, once that is put right', async () => {
  const field = await tenHectares('Vymrzlý kout')
  await record((await sow(field, 105, '2025-09-25'))!, 105)
  const { saved, change } = await store(sowing(field, 96, '2026-03-22'))
  await record(change!, 96)
  const onAll = ['Ječmen jarní 2026-03-22 2026-12-31', 'Pšenice ozimá 2025-09-25 2026-03-21']
  expect(await crops(field)).toEqual(onAll)

  const less = await store(sowing(field, 96, '2026-03-22', 4), saved)
  await record(less.change!, 96)
  // The wheat had ended everywhere and now comes back where no barley was sown: 4 ha keep their
  // end on 21 March, and 6 ha go on until 31 August.
  expect(await crops(field)).toEqual([
    'Ječmen jarní 2026-03-22 2026-12-31 4 ha',
    'Pšenice ozimá 2025-09-25 2026-03-21 4 ha',
    'Pšenice ozimá 2025-09-25 2026-08-31 6 ha',
  ])
  expect((await store(sowing(field, 96, '2026-03-22', 4), less.saved)).change).toBeUndefined()

  // Back to the whole field. Both pieces of wheat have to become one crop again, which ends for
  // the barley as it did at first.
  await record((await store(sowing(field, 96, '2026-03-22'), less.saved)).change!, 96)
  expect(await crops(field)).toEqual(onAll)
})

test('a sowing that turns out to be of the crop around it leaves no other one behind', async () => {
  const field = await tenHectares('Pod strání')
  await record((await sow(field, 97, '2025-09-20'))!, 97)
  const { saved, change } = await store(sowing(field, 105, '2025-09-25', 4))
  await record(change!, 105)
  const corrected = await store(sowing(field, 97, '2025-09-25', 4), saved)
  // Without days the change asks for the wheat to be removed. Winter barley already stands all
  // around, so it needs no crop of its own for these 4 ha.
  expect([corrected.change?.crop?.crop_name, corrected.change?.days]).toEqual(['Pšenice ozimá', undefined])
})

test('a crop that has its field to itself is not asked for again, whatever hectares were sown', async () => {
  const field = await tenHectares('Pod lesem')
  const { saved, change } = await store(sowing(field, 96, '2026-03-22'))
  await record(change!, 96)
  expect((await store(sowing(field, 96, '2026-03-22', 6), saved)).change).toBeUndefined()
})

test.each([
  [260, ['Pšenice ozimá 2026-02-20 2026-08-31 10 ha', 'Řepka ozimá 2026-02-20 2026-08-31 10 ha']],
  [105, ['Pšenice ozimá 2026-02-20 2026-08-31 20 ha']],
] as const)(
  'each of two fields that were joined brings its own crop, though written down later: wheat and %d',
  async (other, expected) => {
    const [one, two, made] = [await tenHectares('Horní'), await tenHectares('Dolní'), await tenHectares('Celé')]
    const day = new Date('2026-02-20T00:00')
    Fields.update(made, { $set: { valid_from: day, size: 20 } })
    // The joining is written straight into the fields and comes before any sowing, so there are no
    // crops to carry over. Each sowing below has to find the joined field by itself through
    // `joined_into`.
    for (const _id of [one, two]) Fields.update(_id, { $set: { valid_to: day, joined_into: made } })
    await record((await sow(one, 105, '2025-10-01'))!, 105)
    await record((await sow(two, other, '2025-09-01'))!, other)
    // Nothing on the joined field can begin before 20 February. Two crops keep 10 ha each there,
    // while wheat from both sides becomes one crop of 20 ha.
    expect(await crops(made)).toEqual(expected)
  },
)

/**
 * A plan is a crop that was entered for the whole year without any sowing behind it.
 */
const planBarley = (fieldId: string) =>
  jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, {
    land_area_id: fieldId,
    crop_id: '96',
    valid_from: new Date('2026-01-01T00:00'),
    valid_to: new Date('2026-12-31T00:00'),
  })

test('of two sowings on parts of a field the earlier may be written down last', async () => {
  const field = await tenHectares('Pozdní lán')
  await record((await sow(field, 97, '2026-10-05', 6))!, 97)
  await record((await sow(field, 105, '2026-09-25', 4))!, 105)
  const barley = 'Ječmen ozimý 2026-10-05 2027-08-31'
  // The barley was recorded with 6 ha first. Once the wheat takes the other 4 they fill the field,
  // and the barley has the rest without a figure of its own.
  expect(await crops(field)).toEqual([barley, 'Pšenice ozimá 2026-09-25 2027-08-31 4 ha'])
})

/**
 * Wheat and rape stand here without their last day, because the cases differ just in that: each
 * adds the end and the hectares of a piece.
 */
const [WHEAT, BARLEY] = ['Pšenice ozimá 2025-09-28', 'Ječmen jarní 2026-03-25 2026-12-31']
const RAPE = 'Řepka ozimá 2025-08-22'
// The pieces have to add up to the land. In the last case rape and wheat have 5 ha each and barley
// takes 7: all 5 ha of rape and 2 ha of wheat end on 24 March. The other 3 ha of wheat go on, and
// 7 + 3 fill the 10 ha again.
test.each<[what: string, sown: [crop: SownCrop, day: string, hectares: number][], expected: string[]]>([
  [
    'wheat on half of it between two halves of barley',
    [
      [96, '2026-03-25', 5],
      [105, '2025-09-28', 5],
      [96, '2026-03-26', 5],
    ],
    [BARLEY, `${WHEAT} 2026-03-24 5 ha`],
  ],
  [
    'wheat on all of it after barley on a part',
    [
      [96, '2026-03-25', 4],
      [105, '2025-09-28', 10],
    ],
    [BARLEY, `${WHEAT} 2026-03-24 4 ha`, `${WHEAT} 2026-08-31 6 ha`],
  ],
  [
    'wheat in two goes after barley on a part',
    [
      [96, '2026-03-25', 4],
      [105, '2025-09-28', 7],
      [105, '2025-09-29', 3],
    ],
    [BARLEY, `${WHEAT} 2026-03-24 4 ha`, `${WHEAT} 2026-08-31 6 ha`],
  ],
  [
    'wheat on all of it after barley and peas on its halves',
    [
      [96, '2026-03-25', 5],
      [417, '2026-04-10', 5],
      [105, '2025-09-28', 10],
    ],
    ['Hrách setý 2026-04-10 2026-12-31 5 ha', BARLEY, `${WHEAT} 2026-03-24`],
  ],
  [
    'barley and peas on its halves after wheat on all of it',
    [
      [105, '2025-09-28', 10],
      [96, '2026-03-25', 5],
      [417, '2026-04-10', 5],
    ],
    ['Hrách setý 2026-04-10 2026-12-31 5 ha', `${BARLEY} 5 ha`, `${WHEAT} 2026-03-24 5 ha`, `${WHEAT} 2026-04-09 5 ha`],
  ],
  [
    'barley and peas beside a strip of wheat',
    [
      [105, '2025-09-28', 1],
      [96, '2026-03-25', 5],
      [417, '2026-04-10', 4],
    ],
    ['Hrách setý 2026-04-10 2026-12-31 4 ha', `${BARLEY} 5 ha`, `${WHEAT} 2026-08-31`],
  ],
  [
    'barley beside wheat only once the next crop is sown',
    [
      [105, '2025-09-28', 5],
      [97, '2026-09-28', 10],
      [96, '2026-03-25', 5],
    ],
    ['Ječmen jarní 2026-03-25 2026-09-27 5 ha', 'Ječmen ozimý 2026-09-28 2027-08-31', `${WHEAT} 2026-08-31`],
  ],
  [
    'barley beside wheat that stands behind last year’s peas',
    [
      [417, '2025-03-20', 10],
      [105, '2025-10-10', 6],
      [96, '2026-03-25', 4],
    ],
    ['Hrách setý 2025-03-20 2025-12-31', `${BARLEY} 4 ha`, 'Pšenice ozimá 2026-01-01 2026-08-31'],
  ],
  [
    'barley on lucerne, of which some was ploughed for wheat before',
    [
      [93, '2024-04-10', 10],
      [105, '2025-09-28', 3],
      [96, '2026-03-25', 5],
    ],
    [
      `${BARLEY} 5 ha`,
      `${WHEAT} 2026-08-31 3 ha`,
      'Vojtěška setá 2024-04-10 2025-09-27 3 ha',
      'Vojtěška setá 2024-04-10 2026-03-24 5 ha',
      'Vojtěška setá 2024-04-10 – 2 ha',
    ],
  ],
  [
    'barley on lucerne only after the peas that were sown there later',
    [
      [93, '2024-04-10', 10],
      [417, '2026-04-10', 6],
      [96, '2026-03-25', 2],
    ],
    [
      'Hrách setý 2026-04-10 2026-12-31 6 ha',
      `${BARLEY} 2 ha`,
      'Vojtěška setá 2024-04-10 2026-03-24 2 ha',
      'Vojtěška setá 2024-04-10 2026-04-09 6 ha',
      'Vojtěška setá 2024-04-10 – 2 ha',
    ],
  ],
  [
    'barley where wheat froze beside rape, by the tracks of another tractor',
    [
      [260, '2025-08-22', 6],
      [105, '2025-09-28', 4.1],
      [96, '2026-03-25', 4],
    ],
    [`${BARLEY} 4 ha`, `${WHEAT} 2026-03-24 4.1 ha`, 'Řepka ozimá 2025-08-22 2026-08-31'],
  ],
  [
    'wheat on all of the lucerne that stood beside maize',
    [
      [93, '2024-04-10', 10],
      [433, '2026-04-25', 4],
      [105, '2026-09-28', 6],
    ],
    [
      'Kukuřice 2026-04-25 2026-12-31 4 ha',
      'Pšenice ozimá 2026-09-28 2027-08-31 6 ha',
      'Vojtěška setá 2024-04-10 2026-04-24 4 ha',
      'Vojtěška setá 2024-04-10 2026-09-27 6 ha',
    ],
  ],
  [
    'rape on lucerne beside maize, wheat after the maize, and barley on the last of the lucerne',
    [
      [93, '2024-04-10', 10],
      [433, '2026-04-25', 5],
      [260, '2026-08-25', 3],
      [105, '2026-10-10', 5],
      [97, '2026-10-15', 2],
    ],
    [
      'Ječmen ozimý 2026-10-15 2027-08-31 2 ha',
      'Kukuřice 2026-04-25 2026-12-31 5 ha',
      'Pšenice ozimá 2026-10-10 2027-08-31 5 ha',
      'Vojtěška setá 2024-04-10 2026-04-24 5 ha',
      'Vojtěška setá 2024-04-10 2026-08-24 3 ha',
      'Vojtěška setá 2024-04-10 2026-10-14 2 ha',
      'Řepka ozimá 2026-08-25 2027-08-31 3 ha',
    ],
  ],
  [
    'wheat after rape that has failed behind barley',
    [
      [96, '2026-03-25', 10],
      [260, '2026-08-25', 10],
      [105, '2026-09-28', 10],
    ],
    [BARLEY, 'Pšenice ozimá 2027-01-01 2027-08-31'],
  ],
  [
    'rape on lucerne beside last year’s rape',
    [
      [93, '2024-04-10', 5],
      [260, '2025-08-22', 5],
      [260, '2026-08-26', 5],
    ],
    ['Vojtěška setá 2024-04-10 2026-08-25 5 ha', `${RAPE} 2026-08-25 5 ha`, 'Řepka ozimá 2026-08-26 2027-08-31 5 ha'],
  ],
  [
    'wheat on lucerne after peas, and then maize on all that is left',
    [
      [93, '2024-04-10', 10],
      [417, '2026-03-25', 3],
      [105, '2026-09-28', 4],
      [433, '2027-04-25', 6],
    ],
    [
      'Hrách setý 2026-03-25 2026-12-31 3 ha',
      'Kukuřice 2027-04-25 2027-12-31 6 ha',
      'Pšenice ozimá 2026-09-28 2027-08-31 4 ha',
      'Vojtěška setá 2024-04-10 2026-03-24 3 ha',
      'Vojtěška setá 2024-04-10 2027-04-24 7 ha',
    ],
  ],
  [
    'barley where rape or wheat froze, and more of it than each of them had',
    [
      [260, '2025-08-22', 5],
      [105, '2025-09-28', 5],
      [96, '2026-03-25', 7],
    ],
    [`${BARLEY} 7 ha`, `${WHEAT} 2026-03-24 2 ha`, `${WHEAT} 2026-08-31 3 ha`, `${RAPE} 2026-03-24`],
  ],
])('a field has no more crops than it has land, though somebody writes down %s', async (_, sown, expected) => {
  const field = await tenHectares('Na třikrát')
  for (const told of sown) {
    // The sowings are told in the order in which they are written down, which need not be that of
    // their days. A later entry for an earlier day may have to fit in under crops that are
    // recorded already.
    const change = await sow(field, ...told)
    if (change) await record(change, told[0])
  }
  expect(await crops(field)).toEqual(expected)
})

test('wheat behind last year’s peas ends in summer again once the barley in its place is taken back', async () => {
  const field = await tenHectares('Za humny')
  for (const [crop, day] of [
    [417, '2025-03-20'],
    [105, '2025-10-10'],
  ] as const)
    await record((await sow(field, crop, day))!, crop)
  // Wheat is recorded from 1 January here, behind the peas, and not from its sowing in October.
  // Taking the barley back must restore its end in summer without moving that first day.
  const before = await crops(field)
  const { saved, change } = await store(sowing(field, 96, '2026-03-25'))
  await record(change!, 96)
  await takeBack(saved)
  expect(await crops(field)).toEqual(before)
})

test('wheat goes on beside the barley that was sown into it, also once its own sowing is put right', async () => {
  const field = await tenHectares('Děravý lán')
  const { saved, change } = await store(sowing(field, 105, '2025-09-28'))
  await record(change!, 105)
  await record((await sow(field, 96, '2026-03-25', 4))!, 96)
  const less = await store(sowing(field, 105, '2025-09-28', 9), saved)
  // Wheat on 9 ha in place of 10 changes nothing that is recorded: 4 ha have gone to barley, and
  // the wheat has the rest of the field whatever was sown.
  expect(less.change).toBeUndefined()
  // Another day does matter. Both pieces of the wheat, the one that ended and the one that goes
  // on, have to move to the new first day.
  for (const each of (await store(sowing(field, 105, '2025-09-27'), less.saved)).changes) await record(each, 105)
  const sownEarlier = 'Pšenice ozimá 2025-09-27'
  expect(await crops(field)).toEqual([
    `${BARLEY} 4 ha`,
    `${sownEarlier} 2026-03-24 4 ha`,
    `${sownEarlier} 2026-08-31 6 ha`,
  ])
})

test.each<[what: string, crop: SownCrop, since: string, until: string]>([
  ['rape that froze', 260, '2025-08-22', '2026-08-31'],
  ['lucerne that was ploughed', 93, '2024-04-10', '–'],
])('%s on a part has ended there, whatever becomes of what was sown in its place', async (what, crop, since, until) => {
  const field = await tenHectares(what)
  await record((await sow(field, crop, since))!, crop)
  const whole = `${names[crop]} ${since} ${until}`
  expect(await crops(field)).toEqual([whole])
  const parts = async () =>
    (await crops(field)).filter(told => told.startsWith(names[crop])).map(told => told.slice(-22))
  // Expected lines are cut to their last 22 characters just as in `parts`, so both sides keep the
  // end and the hectares, with a bit of what stands before them.
  const told = (...ends: [string, number][]) =>
    ends.map(([end, hectares]) => `${names[crop]} ${since} ${end} ${hectares} ha`.slice(-22)).sort()

  const first = await store(sowing(field, 96, '2026-03-28', 4))
  // The same answer given twice must split the crop once. If the second one split it again,
  // another 4 ha would be gone from the 6 that go on.
  for (const _ of ['jana', 'pavel']) await record(first.change!, 96)
  expect(await parts()).toEqual(told(['2026-03-27', 4], [until, 6]))
  expect((await store(sowing(field, 96, '2026-03-28', 4), first.saved)).changes).toEqual([])
  const larger = await store(sowing(field, 96, '2026-03-28', 5), first.saved)
  await record(larger.change!, 96)
  expect(await parts()).toEqual(told(['2026-03-27', 5], [until, 5]))
  // Day and hectares change together: 3 ha now end on 29 March, and of the 5 ha that had ended
  // before, 2 come back to those that go on, which makes 7.
  const later = await store(sowing(field, 96, '2026-03-30', 3), larger.saved)
  await record(later.change!, 96)
  expect(await parts()).toEqual(told(['2026-03-29', 3], [until, 7]))

  const peas = await store(sowing(field, 417, '2026-04-15', 2))
  await record(peas.change!, 417)
  expect(await parts()).toEqual(told(['2026-03-29', 3], ['2026-04-14', 2], [until, 5]))
  // Taking the barley back gives its 3 ha to the crop again, but the 2 ha with peas stay ended: 5
  // + 3 = 8 ha go on. Once the peas are gone too, one undivided crop is left.
  await takeBack(later.saved)
  expect(await parts()).toEqual(told(['2026-04-14', 2], [until, 8]))
  await takeBack(peas.saved)
  expect(await crops(field)).toEqual([whole])
})

test('two people who are asked at the same time end a part of the rape each', async () => {
  const field = await tenHectares('Dva naráz')
  await record((await sow(field, 260, '2025-08-22'))!, 260)
  // Both questions are asked before either is answered, so the second change knows nothing of the
  // barley's 4 ha. Recording it must still take its 3 ha from what is left: 10 - 4 - 3 = 3.
  const asked = [
    await store(sowing(field, 96, '2026-03-28', 4)),
    await store(sowing(field, 417, '2026-03-30', 3)),
  ] as const
  await record(asked[0].change!, 96)
  await record(asked[1].change!, 417)
  const rape = (await crops(field)).filter(told => told.startsWith('Řepka')).map(told => told.slice(-15))
  expect(rape.sort()).toEqual(['2026-03-27 4 ha', '2026-03-29 3 ha', '2026-08-31 3 ha'])
})

type Reaped = [crop: SownCrop, day: string, hectares: number]
const LUCERNE = 'Vojtěška setá 2024-04-10'
// `sown` has the barley as it was first written down, or nothing if it comes late. The harvests of
// `reaped` follow, and `sownAfter` is the barley put right or told at last.
test.each<
  [
    what: string,
    former: [260 | 93, string],
    sown: [string, number][],
    reaped: Reaped[],
    sownAfter: [string, number],
    expected: string[],
  ]
>([
  [
    'rape, and its hectares are put right',
    [260, '2025-08-22'],
    [['2026-03-25', 4]],
    [[260, '2026-07-20', 6]],
    ['2026-03-25', 5],
    [`${BARLEY} 5 ha`, `${RAPE} 2026-03-24 5 ha`, `${RAPE} 2026-08-31 5 ha`],
  ],
  [
    'rape, and its day is put right',
    [260, '2025-08-22'],
    [['2026-03-28', 4]],
    [[260, '2026-07-20', 6]],
    ['2026-03-25', 4],
    [`${BARLEY} 4 ha`, `${RAPE} 2026-03-24 4 ha`, `${RAPE} 2026-08-31 6 ha`],
  ],
  [
    'rape, and is written down late',
    [260, '2025-08-22'],
    [],
    [[260, '2026-07-20', 6]],
    ['2026-03-25', 4],
    [`${BARLEY} 4 ha`, `${RAPE} 2026-03-24 4 ha`, `${RAPE} 2026-08-31 6 ha`],
  ],
  [
    'rape, and is written down after its own harvest',
    [260, '2025-08-22'],
    [],
    [
      [260, '2026-07-20', 6],
      [96, '2026-07-28', 4],
    ],
    ['2026-03-25', 4],
    [`${BARLEY} 4 ha`, `${RAPE} 2026-03-24 4 ha`, `${RAPE} 2026-08-31 6 ha`],
  ],
  [
    'lucerne, and is written down once that was cut twice',
    [93, '2024-04-10'],
    [],
    [
      [93, '2025-09-12', 10],
      [93, '2026-06-01', 6],
      [93, '2026-07-15', 6],
    ],
    ['2026-03-25', 4],
    [`${BARLEY} 4 ha`, `${LUCERNE} 2026-03-24 4 ha`, `${LUCERNE} – 6 ha`],
  ],
])('barley has its own part beside the harvested %s', async (what, [crop, since], sown, reaped, after, expected) => {
  const field = await tenHectares(what)
  await record((await sow(field, crop, since))!, crop)
  let stored: Activity | undefined
  for (const [day, hectares] of sown) {
    const { saved, change } = await store(sowing(field, 96, day, hectares))
    await record(change!, 96)
    // Stays undefined where nothing was sown before, and the barley below is then stored as a new
    // work instead of a correction.
    stored = saved
  }
  // Harvests are stored without asking about crops, as they are no sowings. They are on record
  // when the barley is asked about, and 6 ha of harvested rape must not keep it from being split
  // into 5 and 5 once the barley turns out to have 5.
  for (const [crop_id, day, covered_area] of reaped) {
    const harvest = { activity_type: 'harvesting', done: true, from_date: at(day), to_date: at(day) }
    const land_areas = [{ land_area_id: field, covered_area }]
    await jana.call(ActivitiesApi.submitActivity.name, {
      ...harvest,
      land_areas,
      activity_data: { crop_id: `${crop_id}` },
    })
  }
  for (const each of (await store(sowing(field, 96, ...after), stored)).changes) await record(each, 96)
  expect(await crops(field)).toEqual(expected)
})

test('lucerne goes on beside the barley for which a part was ploughed, though its own sowing is put right', async () => {
  const field = await tenHectares('Nad sadem')
  const { saved, change } = await store(sowing(field, 93, '2025-04-10'))
  await record(change!, 93)
  await record((await sow(field, 96, '2026-03-25', 4))!, 96)
  // The sowing of lucerne is put right after a part of it was ploughed. The new first day has to
  // reach both pieces, and the 4 ha must keep their end.
  for (const each of (await store(sowing(field, 93, '2025-04-12'), saved)).changes) await record(each, 93)
  const lucerne = ['Vojtěška setá 2025-04-12 2026-03-24 4 ha', 'Vojtěška setá 2025-04-12 – 6 ha']
  expect(await crops(field)).toEqual([`${BARLEY} 4 ha`, ...lucerne])
})

test.each<[what: string, crop: SownCrop, since: string, until: string, sown: number]>([
  ['rape that froze on a part', 260, '2025-08-22', '2026-08-31', 4],
  ['lucerne that was ploughed on a part', 93, '2024-04-10', '–', 4],
  ['rape that froze', 260, '2025-08-22', '2026-08-31', 10],
])('%s of one of its fields leaves its group for them', async (what, crop, since, until, sown) => {
  const fields = [await tenHectares('A'), await tenHectares('B')]
  const land_areas = fields.map(land_area_id => ({ land_area_id, covered_area: 10 }))
  await jana.call(FieldsGroupsApi.createOrUpdateFieldsGroup.name, { name: what, land_areas })
  const group = FieldsGroups.findOne({ name: what })!._id
  // The crop is entered once for the group, not for its fields. A change on one field must
  // therefore not shorten the record that the other one still relies on.
  const entered = { land_areas_group_id: group, crop_id: String(crop), valid_from: new Date(`${since}T00:00`) }
  // The last day counts in full, to its last millisecond, while null leaves the crop without an
  // end.
  const valid_to = until === '–' ? null : new Date(`${until}T23:59:59.999`)
  await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, { ...entered, valid_to })
  const whole = `${names[crop]} ${since} ${until}`
  const { saved, change } = await store(sowing(fields[0]!, 96, '2026-03-25', sown))
  for (const _ of ['jana', 'pavel']) await record(change!, 96)
  const until25 = `${names[crop]} ${since} 2026-03-24`
  // Sown on 4 ha, the first field has two pieces of the crop; sown on all 10, it has just the one
  // that ended. The list is sorted because the names of the crops differ in where they come.
  expect(await crops(fields[0]!)).toEqual(
    sown < 10 ? [`${BARLEY} 4 ha`, `${until25} 4 ha`, `${whole} 6 ha`].sort() : [BARLEY, until25],
  )
  expect(await crops(fields[1]!)).toEqual([whole])
  await takeBack(saved)
  // The first field shows the crop as it was entered for the group again, as one line without
  // hectares.
  expect(await crops(fields[0]!)).toEqual([whole])
})

// Sown on all of a field, the barley replaces the plan there. On 6 ha it stands beside the plan,
// which keeps the remaining 4 and is shown without a figure.
test.each<[what: string, planned: [string, string], sown: SownCrop, hectares: number, expected: string[]]>([
  ['from its sowing on', ['2026-08-25', '2027-08-31'], 97, 10, ['Ječmen ozimý 2026-09-05 2027-08-31']],
  ['for its year', ['2027-01-01', '2027-12-31'], 97, 10, ['Ječmen ozimý 2026-09-05 2027-08-31']],
  [
    'for its year',
    ['2027-01-01', '2027-12-31'],
    97,
    6,
    ['Ječmen ozimý 2026-09-05 2027-08-31 6 ha', 'Řepka ozimá 2027-01-01 2027-12-31'],
  ],
])(
  'rape that a group was planned to have %s, %j, makes way on each of its fields: sown %d on %d ha',
  async (_, [from, to], crop, hectares, expected) => {
    const fields = [await tenHectares('Za potokem'), await tenHectares('Před potokem')]
    const land_areas = fields.map(land_area_id => ({ land_area_id, covered_area: 10 }))
    const name = [from, crop, hectares].join(' ')
    await jana.call(FieldsGroupsApi.createOrUpdateFieldsGroup.name, { name, land_areas })
    const land_areas_group_id = FieldsGroups.findOne({ name })!._id
    const days = { valid_from: new Date(`${from}T00:00`), valid_to: new Date(`${to}T00:00`) }
    const plan = { land_areas_group_id, crop_id: '260', ...days }
    await jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, plan)
    // Puts the plan's creation in July 2026, ahead of the sowings of 5 September and independent
    // of the day on which the tests run.
    FieldCrops.update({ land_areas_group_id }, { $set: { created: at('2026-07-01') } })
    // The fields are sown one after the other. When the second is asked about, the plan has
    // already been dealt with on the first, and both have to end up alike.
    for (const field of fields) await record((await sow(field, crop, '2026-09-05', hectares))!, crop)
    expect(await Promise.all(fields.map(crops))).toEqual([expected, expected])
  },
)

/**
 * The fields are read before they are ended, so the hook gets them as they stood. The joined field
 * must exist already and have its full size, as only its first day is set here.
 */
async function join(fields: readonly string[], made: string, day: Date) {
  const former = fields.map(_id => Fields.findOne(_id)!)
  Fields.update(made, { $set: { valid_from: day } })
  for (const _id of fields) Fields.update(_id, { $set: { valid_to: day, joined_into: made } })
  asUser(jana.userId, () => fieldsMerged({ fields: former, made: Fields.findOne(made)!, at: day }))
}
/**
 * Wheat for the whole of 2027 with no sowing behind it, so it can make way where something else
 * was really sown.
 */
const planWheat = (land_area_id: string) =>
  jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, {
    land_area_id,
    crop_id: '105',
    valid_from: new Date('2027-01-01T00:00'),
    valid_to: new Date('2027-12-31T00:00'),
  })

const FORGOTTEN: Told = [260, '2026-08-25', 3]
// `planned` names the fields that get a plan: 0 is the larger one of 7 ha, 1 the smaller one of 3
// ha, where the forgotten rape was sown. Rape may push out a plan for its own 3 ha, but not what
// came with the other 7.
test.each<[what: string, sown: Told[], planned: number[], expected: string[]]>([
  [
    'winter barley after peas',
    [
      [417, '2026-03-20', 7],
      [97, '2026-09-20', 7],
    ],
    [],
    [
      'Hrách setý 2026-10-20 2026-12-31 7 ha',
      'Ječmen ozimý 2027-01-01 2027-08-31 7 ha',
      'Řepka ozimá 2026-10-20 2027-08-31 3 ha',
    ],
  ],
  [
    'wheat that is only planned',
    [],
    [0],
    ['Pšenice ozimá 2027-01-01 2027-12-31 7 ha', 'Řepka ozimá 2026-10-20 2027-08-31 3 ha'],
  ],
  [
    'wheat that is planned for both',
    [],
    [0, 1],
    // it has what the rape leaves
    ['Pšenice ozimá 2027-01-01 2027-12-31 10 ha', 'Řepka ozimá 2026-10-20 2027-08-31 3 ha'],
  ],
  ['nothing, and wheat was planned here', [], [1], ['Řepka ozimá 2026-10-20 2027-08-31 3 ha']],
])(
  'rape that is written down late leaves alone what the field has that its own was joined with: %s',
  async (_, sown, planned, expected) => {
    const [larger, smaller, made] = [await tenHectares('Horní'), await tenHectares('Dolní'), await tenHectares('Celé')]
    Fields.update(larger, { $set: { size: 7 } })
    Fields.update(smaller, { $set: { size: 3 } })
    for (const told of sown) await record((await sow(larger, ...told))!, told[0])
    for (const i of planned) await planWheat([larger, smaller][i]!)
    await join([larger, smaller], made, at('2026-10-20'))
    // Told of the smaller field after that was joined, for a day in August. On the joined field it
    // can begin only on 20 October, with the 3 ha that it brings.
    await record((await sow(smaller, ...FORGOTTEN))!, 260)
    expect(await crops(made)).toEqual(expected)
  },
)

test('winter barley that was sown since its field was measured anew is no plan that makes way for forgotten rape', async () => {
  const field = await tenHectares('Nad strání')
  await record((await sow(field, 96, '2026-03-20'))!, 96)
  const resized = { _id: field, size: 9, since: new Date('2026-09-05T00:00') }
  const { _id: now } = await jana.call<{ _id: string }>(fieldQuestions.resizeField.name, resized)
  await record((await sow(now, 97, '2026-09-20', 9))!, 97)
  expect(await crops(now)).toContain('Ječmen ozimý 2027-01-01 2027-08-31')
  // The rape is told for the former field, before the measuring. Its successor has winter barley
  // that was really sown, so the rape gets no place there and nothing is asked.
  expect(await sow(field, 260, '2026-08-25')).toBeUndefined()
})

test('planned wheat makes way on the part of a field that forgotten rape has all of', async () => {
  const field = await tenHectares('Nad potokem')
  await record((await sow(field, 96, '2026-03-20'))!, 96)
  await planWheat(field)
  const parts = await divide(field, [7, 3], new Date('2026-09-15T00:00'))
  // Told of the whole field, though that has been divided since. The 3 ha match the second part,
  // so the planned wheat gives way there and stays on the part of 7 ha.
  await record((await sow(field, ...FORGOTTEN))!, 260)
  const barley = 'Ječmen jarní 2026-09-15 2026-12-31'
  expect(await Promise.all(parts.map(crops))).toEqual([
    [barley, 'Pšenice ozimá 2027-01-01 2027-12-31'],
    [barley, 'Řepka ozimá 2026-09-15 2027-08-31'],
  ])
})

test('barley that was planned for the year goes once wheat and rape have been sown on all of its field', async () => {
  const field = await tenHectares('Na půl')
  await planBarley(field)
  await record((await sow(field, 105, '2025-09-28', 5))!, 105)
  const wheat = 'Pšenice ozimá 2025-09-28 2026-08-31 5 ha'
  // Half of the field is still free after the wheat, so the plan stays, with all of its days. The
  // rape takes the other 5 ha, and then no land is left for barley.
  expect(await crops(field)).toEqual(['Ječmen jarní 2026-01-01 2026-12-31', wheat])
  await record((await sow(field, 260, '2025-09-30', 5))!, 260)
  expect(await crops(field)).toEqual([wheat, 'Řepka ozimá 2025-09-30 2026-08-31 5 ha'])
})

const ON_ALL = 'Pšenice ozimá 2026-02-20 2026-08-31'
test.each([
  // without the barley it has the field to itself
  [10, 10, [ON_ALL], ON_ALL],
  [8, 12, [ON_ALL], ON_ALL],
  [12, 8, [ON_ALL], ON_ALL],
  [10, 5, ['Ječmen jarní 2026-02-20 2026-12-31 10 ha', `${ON_ALL} 15 ha`], `${ON_ALL} 10 ha`],
])(
  'wheat of %d ha has what was sown on the other of two joined fields too, though %d ha are written down only then',
  async (first, second, expected, left) => {
    const [one, two, made] = [await tenHectares('Horní'), await tenHectares('Dolní'), await tenHectares('Celé')]
    const day = new Date('2026-02-20T00:00')
    Fields.update(made, { $set: { valid_from: day, size: 20 } })
    // The two sizes add up to the 20 ha of the joined field: the second one has whatever the first
    // leaves.
    for (const [_id, size] of [
      [one, first],
      [two, 20 - first],
    ] as const)
      Fields.update(_id, { $set: { size, valid_to: day, joined_into: made } })
    await record((await sow(one, 105, '2025-09-28', first))!, 105)
    await planBarley(two)
    // Stored on the joined field, for a day when that did not exist yet. In the last case 10 + 5 =
    // 15 ha of wheat leave room for the planned barley; in the others the wheat fills all 20 and
    // the plan goes.
    const { saved, change } = await store(sowing(made, 105, '2025-09-29', second))
    await record(change!, 105)
    expect(await crops(made)).toEqual(expected)
    await takeBack(saved)
    // Wheat sorts behind barley, so the last line is the wheat, whether or not the plan has come
    // back. It has its first sowing's hectares again, or no figure where it stands alone.
    expect((await crops(made)).at(-1)).toBe(left)
  },
)

test('a sowing with a mistyped year takes its crop to the right one, and the works of the years between aren’t read', async () => {
  const field = await tenHectares('Za mostem')
  const { saved, change } = await store(sowing(field, 105, '2021-09-25'))
  await record(change!, 105)
  await record((await sow(field, 96, '2024-03-20'))!, 96)
  const typed = sowing(field, 105, '2027-09-25')
  await record((await store(typed, saved)).change!, 105)
  // The crop of 2021 must have moved and not been copied. Barley of 2024 doesn't show, as `crops`
  // reads from 2025 on.
  expect(await crops(field)).toEqual(['Pšenice ozimá 2027-09-25 2028-08-31'])

  const days: number[] = []
  // The two days lie 37 years apart. `cropsOfSowing` is called directly with a search that finds
  // nothing and just notes how long a span it was asked for.
  const asked = { before: sowingIn(sowing(field, 105, '1990-09-25')), after: sowingIn(typed) }
  asUser(jana.userId, () =>
    cropsOfSowing(asked, ({ from, to }) => {
      days.push(daysBetween(from!, to!))
      return []
    }),
  )
  // Two searches are expected, each of less than 1000 days. A single one from the wrong day to the
  // right one would span more than 13000 and read all works in between.
  expect(days.map(many => many < 1000)).toEqual([true, true])
})

test('nobody learns of the crops of another farm', async () => {
  const field = await tenHectares('Na vsi')
  const petr = await server.person('petr@jinde.cz')
  const after = { day: at('2026-09-25'), crop_id: '105', fieldIds: [field] }
  // The field exists, but belongs to somebody else's farm. The answer is an empty list and no
  // error.
  expect(await petr.call(ActivitiesApi.getCropsOfSowing.name, { after })).toEqual([])
})
