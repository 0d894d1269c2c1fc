/*
 * Tests that work cannot be newly recorded as done on a field the farm no longer has, nor with a
 * fertiliser it has deleted, while records from before can still be mended. Fields are ended,
 * archived and brought back through the same calls that clients use, and works are then saved
 * around those dates. The first test is one long sequence in which later steps use fields and
 * works from earlier ones, so the order of its steps matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import '../../fields/server/index.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { addTexts } from '../../platform/data.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { Activity, ActivityDraft } from '../data/activities.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let fieldId: string
beforeAll(async () => {
  addTexts('cs', texts)
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const field = { name: 'Lán', size: 5, valid_from: new Date(2020, 0, 1) }
  fieldId = await jana.call<string>('Orvana_Fields_CreateField', field)
})
afterAll(() => server.close())

/**
 * Month 2 is March, so at(18) is 18 March 2025 at eight.
 */
const at = (day: number) => new Date(2025, 2, day, 8)
const save = (work: ActivityDraft) => jana.call<Activity>('Kelmora_Activities_SubmitActivity', work)
const tilled = (day: number, more: ActivityDraft = {}) =>
  save({
    activity_type: 'tilling',
    from_date: at(day),
    to_date: at(day),
    land_areas: [{ land_area_id: fieldId, covered_area: 5 }],
    ...more,
  })

test('work is done only where the farm still had the field', async () => {
  const early = await tilled(18)
  const late = await tilled(22)
  // The field ends at the last minute of 20 March: work on the 20th is still accepted below, and
  // work on the 21st is not.
  const end = { _id: fieldId, valid_from: new Date(2020, 0, 1), valid_to: new Date(2025, 2, 20, 23, 59) }
  await jana.call('Orvana_Fields_UpdateFieldValidity', end)

  const refused = { reason: expect.stringMatching(/^Pole Lán skončilo 20\.0?3\.2025/) as string }
  await expect(tilled(22)).rejects.toMatchObject(refused)
  // The record is older than the end of the field, but moving its day past that end counts like
  // new work.
  await expect(save({ ...early, from_date: at(21), to_date: at(21) })).rejects.toMatchObject(refused)
  await tilled(20)
  // what was written down while the field was there goes on being mended
  await save({ ...early, note: 'po dešti' })
  // This work lies after the end and was saved before the end was set. Its day stays, so a new
  // note and fewer hectares are accepted.
  await save({ ...late, note: 'po dešti', land_areas: [{ land_area_id: fieldId, covered_area: 4 }] })

  // A plan may name the ended field; the refusal comes when it is to be marked as done.
  const plan = await tilled(23, { done: false })
  await expect(save({ ...plan, done: true })).rejects.toMatchObject(refused)

  const living = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Niva', size: 3, valid_from: at(1) })
  // The ended field gets 5 hectares and the living one 5 - 2 = 3.
  const both = [fieldId, living].map((land_area_id, i) => ({ land_area_id, covered_area: 5 - 2 * i }))
  const ofBoth = await tilled(23, { land_areas: both, done: false, fuel: { consumed: 16, unit: 'l' } })
  // as the question for the time of a finished plan sends it
  const finished = await save({ _id: ofBoth._id, done: true, before: { done: false }, opened: ofBoth } as ActivityDraft)
  // The ended field drops out by itself. Of 8 hectares 3 are left, so the 16 litres become 16 * 3
  // / 8 = 6.
  expect(finished).toMatchObject({ covered_area: 3, land_areas: both.slice(1), fuel: { consumed: 6 }, done: true })
  const again = await tilled(23, { land_areas: both, done: false, fuel: { consumed: 16, unit: 'l' } })
  const land = { land_areas: both.slice(1), before: { done: false, land_areas: both }, opened: again }
  const chosen = await save({ _id: again._id, done: true, ...land } as ActivityDraft)
  expect(chosen).toMatchObject({ covered_area: 3, fuel: { consumed: 6 } })
  // The field left out has ended, so it must not come back as a planned rest.
  expect(chosen).not.toHaveProperty('rest')

  const fenced = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Ohrada', size: 5, valid_from: at(1) })
  const land_areas = [{ land_area_id: fenced, covered_area: 5 }]
  const [done, planned] = [await tilled(18, { land_areas }), await tilled(23, { land_areas, done: false })]
  await jana.call('Orvana_Fields_ArchiveField', { _id: fenced })
  const archived = { reason: expect.stringMatching(/^Pole Ohrada je v archivu/) as string }
  // The field was archived just now, so only a time after this moment falls behind the archiving;
  // the days in March would still be allowed.
  const soon = new Date(Date.now() + 60_000)
  const since = { from_date: soon, to_date: soon }
  await expect(save({ ...planned, ...since, done: true })).rejects.toMatchObject(archived)
  // what was done there before may be told, and its day put right, also later
  await save({ ...done, from_date: at(17), to_date: at(17) })
  await tilled(16, { land_areas })
  await jana.call('Orvana_Fields_UnArchiveField', { _id: fenced })
  await save({ ...planned, done: true })

  // it was a part of a field that has its land again
  Fields.update(fenced, { $set: { previous_field_id: fieldId, archived: new Date() } })
  await expect(tilled(15, { land_areas })).rejects.toMatchObject(archived)
})

test('a fertiliser that the farm has deleted is spread no more, and stays in the work that has it', async () => {
  const _id = EagriFertilizersNitro.insert({ NAZ: 'Náš kompost', NS: null as never, user_id: jana.userId! })
  const compost = { input_type: 'fertilizer', input_id: _id, store_item_id: '-1', dose: 10, dose_unit: 't/ha' }
  const spread = (day: number, more: object = {}) =>
    tilled(day, { activity_type: 'fertilizing', inputs: [compost], ...more })
  const work = await spread(10)
  await jana.call('Orvana_UserFertilizers_Remove', { _id })

  const refused = { reason: expect.stringContaining('Náš kompost') as string }
  await expect(spread(11)).rejects.toMatchObject(refused)
  // Here the fertiliser stands in activity_data and the inputs are empty, so the check has to look
  // in both places.
  const moved = {
    activity_type: 'movingToField',
    inputs: [],
    activity_data: { fertilizer_id: _id, store_item_id: '-1' },
  }
  await expect(spread(11, moved)).rejects.toMatchObject(refused)
  await save({ ...work, note: 'po dešti', inputs: [{ ...work.inputs![0]!, dose: 12 }] })
  // the inputs that a stall has no use for come back with the former type
  await save({ ...work, activity_type: 'stalling', inputs: [] })
  // The first answer is sent again with the deleted fertiliser, though the record as last saved
  // had no inputs. It must pass, since this work had used it before.
  await save(work)
})
