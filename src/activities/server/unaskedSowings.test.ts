/*
 * Checks when a farmer is asked about the crops of sowings that somebody else wrote down. A driver
 * who may edit work but merely view fields sows, corrects or takes back, and the farmer then
 * records the crop, removes it or leaves it. The tests read the list of open questions as short
 * texts made of a crop and a field. They share one server and one list, so each test makes its own
 * fields, and those that compare the whole list need earlier questions to be answered.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import '../../reports/server/index.ts'
import '../../stores/server/index.ts'
import { dayOf } from '../../core/data/dates.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { ActivitiesApi, type Activity } from '../data/activities.ts'
import type { CropOfSowing, SowingOfWork } from '../data/cropsOfSowing.ts'
import { sowingIn } from '../data/sowingIn.ts'
import { recordCrops } from './lifeOfCrops.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/**
 * Both stay undefined until the hook has run, which is why calls on them carry an exclamation
 * mark.
 */
let [jana, petr]: Client[] = []
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  // The driver can write work but has no right to edit fields, so the question about a crop is
  // left for the farmer.
  const driver = ['companyUser', 'fields.view', 'activities.view', 'activities.edit']
  petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: driver } })
  for (const [_id, name] of Object.values(crops)) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': name })
})
afterAll(() => server.close())

const field = () =>
  jana!.call<string>(FieldsApi.createField.name, { name: 'Za humny', size: 10, valid_from: new Date('2020-01-01') })
const crops = { wheat: ['105', 'Pšenice ozimá'], barley: ['96', 'Ječmen jarní'] } as const
/**
 * Covers the whole field of 10 hectares unless told otherwise. The default day is the one from
 * which `record` enters a crop, so the two fit each other.
 */
const sowing = (land_area_id: string, crop: keyof typeof crops, day = '2026-09-25', covered_area = 10) => {
  const [input_id, input_name] = crops[crop]
  return {
    activity_type: 'planting',
    done: true,
    from_date: new Date(`${day}T09:00`),
    to_date: new Date(`${day}T15:00`),
    land_areas: [{ land_area_id, covered_area }],
    inputs: [{ id: 'osivo', input_type: 'crop', input_id, input_name, store_item_id: '-1', dose: 1 }],
  }
}
const save = (who: Client | undefined, work: object) => who!.call<Activity>(ActivitiesApi.submitActivity.name, work)
/**
 * A question without `after` is about a recorded crop that has lost its sowing, and reads "no"
 * before the crop. The first field is enough, as the sowings here have one field each.
 */
const unasked = async () =>
  (await jana!.call<SowingOfWork[]>(ActivitiesApi.getUnaskedSowings.name)).map(({ before, after }) =>
    after ? `${after.crop_name} ${after.fieldIds[0]}` : `no ${before!.crop_name} ${before!.fieldIds[0]}`,
  )
/** What whoever opens and saves a work is asked about. */
async function askedAtSaving(work: Activity): Promise<string[]> {
  // The same sowing stands before and after, as when a work is saved without a change, so what
  // comes back was still open beforehand.
  const asked = { _id: work._id, before: sowingIn(work), after: sowingIn(work) }
  const changes = await jana!.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, asked)
  // "new 105 2026-09-25" means that no crop is recorded yet and that 105 would start on that day;
  // otherwise the recorded crop stands first.
  return changes.map(({ crop, sown, days }) => `${crop?.crop_name ?? 'new'} ${sown} ${dayOf(days?.valid_from)}`)
}
const record = (land_area_id: string, crop: keyof typeof crops) =>
  jana!.call(FieldCropsApi.createOrUpdateFieldsCrop.name, {
    land_area_id,
    crop_id: crops[crop][0],
    valid_from: new Date('2026-09-25T00:00'),
    valid_to: new Date('2027-08-31T23:59'),
  })

test.each<[what: string, write: (field: string) => Promise<Activity>, isAsked: boolean]>([
  ['a driver has sown', field => save(petr, sowing(field, 'wheat')), true],
  ['the farmer has sown, who was asked himself', field => save(jana, sowing(field, 'wheat')), false],
  ['a driver is still to sow', field => save(petr, { ...sowing(field, 'wheat'), done: false }), false],
  [
    'the farmer has planned and a driver carried out',
    async field => {
      const plan = await save(jana, { ...sowing(field, 'wheat'), done: false })
      // Sends just the change with what was there before, so the plan stays the farmer's while the
      // driver is the one who carries it out.
      return save(petr, { _id: plan._id, done: true, before: { done: false } })
    },
    true,
  ],
  [
    'a driver has sown where the crop was entered before',
    async field => {
      // With a fitting crop recorded beforehand, the sowing has nothing left to ask.
      await record(field, 'wheat')
      return save(petr, sowing(field, 'wheat'))
    },
    false,
  ],
])('whoever records crops is asked about what %s', async (_, write, isAsked) => {
  const land = await field()
  const work = await write(land)
  // Both ways of asking have to agree: on opening the single work and in the list of open
  // questions.
  expect(await askedAtSaving(work)).toEqual(isAsked ? ['new 105 2026-09-25'] : [])
  expect(await unasked()).toEqual(isAsked ? [`Pšenice ozimá ${land}`] : [])
  // Leaving the crops is an answer too: it records nothing, and yet neither way asks again. The
  // list is empty for the next row as well.
  await jana!.call(ActivitiesApi.leaveCropsOfSowings.name, [work._id])
  expect([await unasked(), await askedAtSaving(work)]).toEqual([[], []])
})

test('a driver who corrects what he has sown leaves it to the farmer to put its crop right', async () => {
  const land = await field()
  const work = await save(petr, sowing(land, 'wheat'))
  // Recording the crop settles the question without any answer to the question itself.
  await record(land, 'wheat')
  expect(await unasked()).toEqual([])
  // The `_id` makes this a correction of the same work, now with another crop and a day later.
  const corrected = await save(petr, { ...sowing(land, 'barley', '2026-09-26'), _id: work._id })
  expect(await unasked()).toEqual([`Ječmen jarní ${land}`])
  // The recorded wheat is named as the crop to change, with barley, 96, as what was sown from the
  // 26th.
  expect(await askedAtSaving(corrected)).toEqual(['Pšenice ozimá 96 2026-09-26'])
  const [crop] = FieldCrops.find({ land_area_id: land }).fetch()
  // Changes the crop and not its first day, which stays the 25th. The sowing is of the 26th, and
  // still the question is settled.
  await jana!.call(FieldCropsApi.createOrUpdateFieldsCrop.name, { _id: crop!._id, crop_id: '96' })
  expect(await unasked()).toEqual([])
})

test('barley with clover that a driver puts right is settled once the farmer has recorded it so', async () => {
  const land = await field()
  EagriCrops.insert({ _id: '72', 'lpi:ID': '72', 'lpi:NAZEV': 'Jetel luční' })
  const withClover = (hectares: number) => {
    // Both seeds go into one work on the same area, so the field has two crops from a single
    // sowing.
    const work = sowing(land, 'barley', '2026-03-28', hectares)
    const clover = { ...work.inputs[0]!, id: 'jetel', input_id: '72' as const, input_name: 'Jetel luční' as const }
    return { ...work, inputs: [...work.inputs, clover] }
  }
  // `recordCrops` passes the method itself while the test client wants its name, so this small
  // object stands between them.
  const farm = { call: (method, ...given) => jana!.call(method.name, ...given) } as Parameters<typeof recordCrops>[0]
  const work = await save(jana, withClover(10))
  await recordCrops(farm, { after: sowingIn(work) })
  // The driver corrects the area of both crops from 10 hectares to 4, which opens the question
  // again.
  await save(petr, { ...withClover(4), _id: work._id })
  const [asked] = await jana!.call<SowingOfWork[]>(ActivitiesApi.getUnaskedSowings.name)
  // Answers with what was asked, before and after together, so the crops already recorded are
  // brought in line with the correction.
  await recordCrops(farm, asked!)
  expect(await unasked()).toEqual([])
})

test('sowings of a driver that were merged are asked about as one', async () => {
  const land = await field()
  const pieces = [
    await save(petr, sowing(land, 'wheat', '2026-09-25', 5)),
    await save(petr, sowing(land, 'wheat', '2026-09-26', 5)),
  ]
  // The farmer does the merging, but the pieces are the driver's, so the question remains.
  await jana!.call(ActivitiesApi.mergeActivities.name, { ids: pieces.map(({ _id }) => _id) })
  // Nobody answers this one, so the list is no longer empty afterwards, and the tests below look
  // for their own field in it.
  expect(new Set(await unasked())).toEqual(new Set([`Pšenice ozimá ${land}`]))
})

test('of several crops on one field the next is told once the first is settled', async () => {
  const land = await field()
  const wheat = await save(petr, sowing(land, 'wheat'))
  const barley = await save(petr, sowing(land, 'barley', '2027-03-20'))
  // The order matters: barley is looked for after wheat has been left, because a field tells of
  // one crop at a time.
  for (const [work, told] of [
    [wheat, 'Pšenice ozimá'],
    [barley, 'Ječmen jarní'],
  ] as const) {
    expect(await unasked()).toContain(`${told} ${land}`)
    await jana!.call(ActivitiesApi.leaveCropsOfSowings.name, [work._id])
    expect(await unasked()).not.toContain(`${told} ${land}`)
  }
})

/**
 * The id of the field ends each text, so this picks the questions of one field and ignores what
 * other tests left open.
 */
const unaskedOn = async (land: string) => (await unasked()).filter(told => told.endsWith(land))
/**
 * With returnFromArchive among the further arguments the same method brings the work back.
 */
const archive = (who: Client | undefined, { _id }: Activity, more: object = {}) =>
  who!.call(ActivitiesApi.archiveActivity.name, { id: _id, ...more })
const remove = (who: Client | undefined, { _id }: Activity) => who!.call(ActivitiesApi.removeActivity.name, { id: _id })

test.each<[what: string, takeBack: (work: Activity, land: string) => Promise<unknown>, isAsked: boolean]>([
  ['deletes', work => remove(petr, work), true],
  ['archives', work => archive(petr, work), true],
  [
    'archives and deletes',
    async work => {
      await archive(petr, work)
      await remove(petr, work)
    },
    true,
  ],
  [
    'archives and brings back',
    async work => {
      await archive(petr, work)
      await archive(petr, work, { returnFromArchive: true })
    },
    false,
  ],
  ['turns into tilling', work => save(petr, { ...work, activity_type: 'tilling', inputs: [] }), true],
  [
    'writes down anew and deletes',
    async (work, land) => {
      // The new sowing of the same crop on the same day still accounts for the recorded one, so
      // deleting the first leaves nothing to ask.
      await save(petr, sowing(land, 'wheat'))
      await remove(petr, work)
    },
    false,
  ],
])('of a recorded crop whose sowing a driver %s the farmer is asked', async (_, takeBack, isAsked) => {
  // Runs twice, because reading the list in between could change what is known of the sowing: once
  // the settled question has been seen to go, and once nobody has looked before the work is taken
  // back.
  for (const isSettled of [true, false]) {
    const land = await field()
    const work = await save(petr, sowing(land, 'wheat'))
    await record(land, 'wheat')
    // who has recorded it on the field's own page has not seen the question go
    if (isSettled) expect(await unaskedOn(land)).toEqual([])
    await takeBack(work, land)
    expect(await unaskedOn(land)).toEqual(isAsked ? [`no Pšenice ozimá ${land}`] : [])
    // The crop has kept its sowing in these rows, so there is no question to follow up.
    if (!isAsked) continue
    const sowings = await jana!.call<SowingOfWork[]>(ActivitiesApi.getUnaskedSowings.name)
    const asked = sowings.find(({ _id }) => _id === work._id)
    const [change] = await jana!.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, asked)
    // The change names the recorded crop and gives no days for it, which means that the crop is to
    // go and not to be moved.
    expect([change!.crop!.crop_name, change!.days]).toEqual(['Pšenice ozimá', undefined])
    // Removing the crop, as the question suggests, settles it.
    await jana!.call(FieldCropsApi.removeFieldsCrop.name, { _id: change!.crop!._id })
    expect(await unaskedOn(land)).toEqual([])
  }
})

test('a sowing of a driver that he brings back is asked about, and one that he took back before anybody recorded it is not', async () => {
  const land = await field()
  const work = await save(petr, sowing(land, 'wheat'))
  await archive(petr, work)
  const other = await save(petr, sowing(await field(), 'wheat'))
  await remove(petr, other)
  // Back from the archive the sowing counts as before, though nobody had looked at the list in the
  // meantime.
  await archive(petr, work, { returnFromArchive: true })
  expect(await unaskedOn(land)).toEqual([`Pšenice ozimá ${land}`])
  await jana!.call(ActivitiesApi.leaveCropsOfSowings.name, [work._id])
})

test('what a driver has sown in place of a recorded crop is asked about once that crop is settled', async () => {
  const land = await field()
  const work = await save(petr, sowing(land, 'wheat'))
  await record(land, 'wheat')
  expect(await unaskedOn(land)).toEqual([])
  await remove(petr, work)
  // Sown a day before the recorded wheat begins, on the same field, so both matters concern the
  // same season.
  await save(petr, sowing(land, 'barley', '2026-09-24'))
  // The wheat without a sowing comes first and alone; barley is told after it is out of the way.
  expect(await unaskedOn(land)).toEqual([`no Pšenice ozimá ${land}`])
  await jana!.call(FieldCropsApi.removeFieldsCrop.name, { _id: FieldCrops.findOne({ land_area_id: land })!._id })
  expect(await unaskedOn(land)).toEqual([`Ječmen jarní ${land}`])
})

test('of recorded sowings that a driver merges, or parts again, nobody is asked', async () => {
  const land = await field()
  const pieces = [
    await save(petr, sowing(land, 'wheat', '2026-09-25', 5)),
    await save(petr, sowing(land, 'wheat', '2026-09-26', 5)),
  ]
  // One crop from the 25th covers both pieces, which were sown on two days with 5 hectares each.
  await record(land, 'wheat')
  const others = await unaskedOn(land)
  await petr!.call(ActivitiesApi.mergeActivities.name, { ids: pieces.map(({ _id }) => _id) })
  const merged = await unaskedOn(land)
  // Bringing one piece back from the archive parts what was merged.
  await archive(petr, pieces[0]!, { returnFromArchive: true })
  const parted = await unaskedOn(land)
  // The three readings are compared together, so a failure shows at which step a question came up.
  expect([others, merged, parted]).toEqual([[], [], []])
})

test('a sowing that its driver puts right while the farmer’s question is being answered is asked about the next time', async () => {
  const [land, other] = [await field(), await field()]
  // The crop is there before the sowing, so at first the right answer is that there is nothing to
  // ask.
  await record(land, 'wheat')
  const { _id } = await save(petr, sowing(land, 'wheat'))
  let answer: ((none: []) => void) | undefined
  // Holds back the answer for this one sowing and keeps its resolver in `answer`; other sowings
  // are answered at once with nothing, so they cannot delay the list.
  const answering = vi
    .spyOn(ActivitiesApi.getCropsOfSowing, 'call')
    .mockImplementation(asked => (asked._id === _id ? new Promise(resolve => (answer = resolve)) : Promise.resolve([])))
  const first = unasked()
  // The correction has to fall between question and answer, so the test waits until the question
  // has really been put.
  await expect.poll(() => answer).toBeDefined()
  // Moves the sowing to a field without a crop, so the answer still on its way is about a state
  // that is gone.
  await save(petr, { ...sowing(other, 'wheat'), _id })
  // This "nothing to ask" was true of the old field. If it settled the corrected sowing too, the
  // farmer would not hear of the new one.
  answer!([])
  await first
  answering.mockRestore()
  expect(await unaskedOn(other)).toEqual([`Pšenice ozimá ${other}`])
})
