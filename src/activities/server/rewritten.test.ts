/*
 * Tests undoing a merge through the calls that clients make. Before each test two ploughings are
 * added and merged, so that one whole is live while parts holds the ids of its two archived parts.
 * Taking back a part or the whole is refused while something written meanwhile would be lost; the
 * text of that refusal, sent along as known, is the consent that lets the next try through. The
 * server and its three people are shared by all tests, and the works are removed before each.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { addTexts, Users } from '../../platform/data.ts'
import { Activities, type Activity, ActivitiesApi, type ActivityDraft } from '../data/activities.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import '../../reports/server/index.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let tomas: Client
let driver: Client
beforeAll(async () => {
  addTexts('cs', texts)
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const farm = Users.findOne(jana.userId)!.companyId!
  // Tomas and the driver join Jana's company and differ in one right: activities.edit for him,
  // activities.owner.edit for the driver.
  const colleague = (email: string, right: string) =>
    server.person(email, { companyId: farm, roles: { [farm]: ['companyUser', right] }, profile: { name: email } })
  tomas = await colleague('tomas@farma.cz', 'activities.edit')
  driver = await colleague('ridic@farma.cz', 'activities.owner.edit')
})
afterAll(() => server.close())

/**
 * The hour sets both the time and the field: ploughing(8) lasts from 8 to 9 on field F8, with 2 ha
 * and 10 l. Different hours therefore give works on different fields, which live() sorts in a
 * known order.
 */
const ploughing = (hour: number, more: ActivityDraft = {}): ActivityDraft => ({
  activity_type: 'tilling',
  from_date: new Date(2026, 4, 4, hour),
  to_date: new Date(2026, 4, 4, hour + 1),
  land_areas: [{ land_area_id: `F${hour}`, covered_area: 2 }],
  fuel: { consumed: 10, unit: 'l' },
  ...more,
})
/**
 * Runs on the server as Jana without a client, so the id is there at once and needs no await.
 */
const add = (work: ActivityDraft) => asUser(jana.userId, () => ActivitiesApi.submitActivity.here(work)._id)
const merge = (...ids: string[]) => jana.call('Kelmora_Activities_MergeActivities', { ids })
/**
 * The id may be that of a part or of a whole. What is passed as known is the details of the
 * refusal that the person has read.
 */
const back = (id: string, known?: string, who = jana) =>
  who.call('Kelmora_Activities_ArchiveActivity', { id, returnFromArchive: true, known })
const live = () => Activities.find({ archived: null }, { sort: { from_date: 1 } }).fetch()
const write = (who: Client, { _id }: Activity, changes: ActivityDraft) =>
  who.call('Kelmora_Activities_SubmitActivity', { _id, ...changes, before: {} })
/**
 * Turns a refusal into a value that can be looked at. A call that goes through gives undefined, so
 * a test that expects a refusal fails on it.
 */
const refusal = (work: Promise<unknown>) =>
  work.then(
    () => undefined,
    (failure: { error: string; details: string }) => failure,
  )

let parts: string[]
// The whole gets a new id, which parts does not hold; tests read it from live().
beforeEach(async () => {
  Activities.remove({})
  parts = [add(ploughing(8)), add(ploughing(10))]
  await merge(...parts)
})

test('undoing a merge tells first what a colleague has written since, in figures, and who he was', async () => {
  // The whole has 20 l and 4 ha, twice the 10 l and 2 ha of a part. These are the earlier figures
  // that the refusals name.
  const [whole] = live()
  await write(tomas, whole!, { fuel: { consumed: 45, unit: 'l' }, note: 'Na kraji mokro' })
  const first = await refusal(back(parts[0]!))
  expect(first).toMatchObject({ error: 'incorect_rewritten' })
  for (const told of ['45,00 l (předtím 20,00 l)', 'Na kraji mokro', 'Zapsal: tomas '])
    expect(first!.details).toContain(told)
  // The refusal has changed nothing: the whole is still the one live work, with what Tomas wrote.
  expect(live()).toMatchObject([{ _id: whole!._id, fuel: { consumed: 45 } }])

  // what comes while somebody reads is asked about too
  await write(tomas, whole!, { land_areas: [{ land_area_id: 'F8', covered_area: 3.5 }] })
  // The first text no longer covers all that would be lost, as the hectares went from 4 to 3.5
  // after it was read. Consent to it is therefore refused with a new text.
  const second = await refusal(back(parts[0]!, first!.details))
  expect(second!.details).toContain('3,50 ha (předtím 4,00 ha)')
  await back(parts[0]!, second!.details)
  expect(live().map(({ _id }) => _id)).toEqual(parts)
  // The whole is archived, not deleted, and keeps the note.
  expect(Activities.findOne(whole!._id)).toMatchObject({ note: 'Na kraji mokro' })
})

test('what a colleague has written is told before the first of very many works comes back', async () => {
  await write(tomas, live()[0]!, { note: 'Na kraji mokro' })
  // These begin at 14 hours, after both parts, which is why the parts come first in live() at the
  // end.
  const archived = Array.from({ length: 30 }, () => add(ploughing(14)))
  // The parts of the merge stand last, so a check made work by work would have brought back thirty
  // before it asked.
  const all = [...archived, ...parts]
  await jana.call('Kelmora_Activities_ArchiveActivity', { id: archived })
  const takeBack = (known?: string) =>
    jana.call('Kelmora_Activities_ArchiveActivity', { id: all, returnFromArchive: true, known })
  const asked = await refusal(takeBack())
  expect(asked?.details).toContain('Na kraji mokro')
  expect(live()).toMatchObject([{ note: 'Na kraji mokro' }])
  await takeBack(asked!.details)
  expect(live().map(({ _id }) => _id)).toEqual([...parts, ...archived])
})

test.each<[string, () => Promise<unknown>]>([
  ['that nobody has changed', () => Promise.resolve()],
  [
    'whose change was taken back',
    async () => {
      // Two writings whose sum is no change: the note is empty again when the merge is undone.
      await write(tomas, live()[0]!, { note: 'omyl' })
      await write(tomas, live()[0]!, { note: '' })
    },
  ],
])('undoing a merge %s asks nothing, also twice', async (_, meanwhile) => {
  await meanwhile()
  await back(parts[1]!)
  // The part is live already, and asking for it again must neither fail nor change anything.
  await back(parts[1]!)
  expect(live().map(({ _id }) => _id)).toEqual(parts)
})

test('a merged work that comes back tells what was written into its parts meanwhile', async () => {
  const [whole] = live()
  await back(parts[0]!)
  // The second live work is the ploughing of 10 o'clock, with 10 l. Its 17 l are not in the whole,
  // which comes back with the 20 l it was made with.
  await write(tomas, live()[1]!, { fuel: { consumed: 17, unit: 'l' } })
  const asked = await refusal(back(whole!._id))
  expect(asked?.details).toContain('17,00 l (předtím 10,00 l)')
  await back(whole!._id, asked!.details)
  expect(live()).toMatchObject([{ _id: whole!._id, fuel: { consumed: 20 } }])
})

test('a merge on top of a first keeps what was written between them', async () => {
  await write(tomas, live()[0]!, { note: 'mezi' })
  const [first] = live()
  await merge(first!._id, add(ploughing(12)))
  // This undoes the second merge alone: the first whole is live again beside the ploughing of 12
  // o'clock, and still has its note. Undoing the first merge would lose that note, so it is asked
  // about.
  await back(first!._id)
  expect(live()).toMatchObject([{ note: 'mezi' }, {}])
  expect((await refusal(back(parts[0]!)))?.details).toContain('mezi')
})

test('what is in the record that comes back is not said to be lost', async () => {
  await back(parts[0]!)
  await write(tomas, live()[1]!, { note: 'mokro' })
  // The second merge makes a new whole, which takes the note over from its part. Whichever side
  // comes back then has the note itself, so neither step is refused.
  await merge(...parts)
  const [again] = live()
  await back(parts[0]!)
  await back(again!._id)
  expect(live()).toMatchObject([{ _id: again!._id, note: 'mokro' }])
})

test.each([0, 1])(
  'whoever may write down his own work alone undoes no merge with his colleagues’: his is %i',
  async at => {
    // The whole made before each test has no part of the driver's, so it gives way to one that
    // has.
    Activities.remove({})
    const his = add(ploughing(8, { driver_id: driver.userId }))
    const works = [add(ploughing(10)), his]
    // At 0 his work is the first of the merged ids, at 1 the last. The refusal must not depend on
    // which part is looked at first.
    await merge(...(at ? works : works.reverse()))
    await expect(back(his, undefined, driver)).rejects.toMatchObject({ reason: 'activities.merge.notYours' })
    expect(live()).toHaveLength(1)
  },
)
