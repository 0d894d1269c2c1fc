/*
 * Checks who may see, finish and change a work that was given to somebody, mostly by calling the
 * server's methods as different people and then reading the collection. Jana plans the works,
 * Tomáš and Eva belong to her company with narrower roles, and the stranger has no part in it. One
 * server serves all tests and no work is cleared away between them. The first test expects the
 * whole list of Tomáš to hold one work, so it has to run before others give him more.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import '../../fields/server/index.ts'
import '../../machines/server/index.ts'
import '../../stores/server/index.ts'
import { Machines } from '../../machines/data/machines.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Activities, type Activity } from '../data/activities.ts'
import { finishedBy } from '../data/finishing.ts'
import { gone } from '../data/saving.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/**
 * Undefined until `beforeAll` has run, hence the `!` wherever they are used.
 */
let [jana, tomas, eva]: Client[] = []
let stranger: Client
let zetor = ''
beforeAll(async () => {
  server = await testServer()
  // Jana has to come first: the two colleagues are created with the id of her company.
  jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  const roles = ['companyUser', 'activities.view', 'activities.owner.view', 'activities.owner.edit']
  tomas = await server.person('tomas@farma.cz', { companyId, roles: { [companyId]: roles } })
  eva = await server.person('eva@farma.cz', { companyId, roles: { [companyId]: roles } })
  stranger = await server.person('cizi@jinde.cz')
  // The price is there to be withheld: the first test expects Tomáš to get the machine without it.
  zetor = asUser(jana.userId, () => Machines.insert({ name: 'Zetor', type: 'tractor', price: 2_150_000 } as never))
})
afterAll(() => server.close())

const submit = 'Kelmora_Activities_SubmitActivity'
const tomorrow = new Date(Date.now() + 86_400_000)
/**
 * `more` is spread last and so overrides any default, as the merging test does with `done` and
 * both dates.
 */
const plan = async (more: object): Promise<string> =>
  (
    await jana!.call<Activity>(submit, {
      activity_type: 'tilling',
      machine_id: zetor,
      done: false,
      from_date: tomorrow,
      to_date: tomorrow,
      ...more,
    })
  )._id

test('who was given a work sees it with its machine, but not with what that has cost, and finishes it', async () => {
  const _id = await plan({ assignees: [tomas!.userId] })
  // Must stay out of the list of Tomáš, and he must not be able to finish it.
  const others = await plan({ assignees: [jana!.userId] })
  const list = await tomas!.call<Activity[]>('Kelmora_Activities_Filter', {})
  expect(list.map(work => work._id)).toEqual([_id])
  const { machine } = await tomas!.call<Activity & { machine: object }>('Orvana_Activities_GetById', _id)
  expect(machine).toEqual({ _id: zetor, name: 'Zetor', type: 'tractor' })

  // No driver is sent, yet the work names Tomáš as its driver afterwards: finishing it fills that
  // in.
  await tomas!.call(submit, { _id, done: true, before: { done: false } })
  expect(await tomas!.call('Orvana_Activities_GetById', _id)).toMatchObject({ done: true, driver_id: tomas!.userId })
  await expect(tomas!.call(submit, { _id: others, done: true, before: { done: false } })).rejects.toBeDefined()
  // Read from the collection itself, to show that the refused call has changed nothing.
  expect(Activities.findOne(others)).toMatchObject({ done: false })
})

test('who finishes what a colleague was to drive has helped him', async () => {
  const _id = await plan({ assignees: [tomas!.userId], driver_id: jana!.userId })
  await tomas!.call(submit, { _id, done: true, before: { done: false } })
  expect(Activities.findOne(_id)).toMatchObject({ driver_id: jana!.userId, coworkers: [tomas!.userId] })
})

// People are given as functions because the table is built before `beforeAll` has created them.
test.each<[string, () => string[], () => string | undefined]>([
  ['to one person is his when the office ticks it off', () => [tomas!.userId!], () => tomas!.userId!],
  ['to several is done by none of them until somebody says so', () => [tomas!.userId!, eva!.userId!], () => undefined],
])('a work that was given %s, and he can still write down his hours', async (_, assignees, driver) => {
  const _id = await plan({ assignees: assignees() })
  await jana!.call(submit, { _id, done: true, before: { done: false } })
  // `toBe` tells null from undefined, and either means here that there is no driver.
  expect(Activities.findOne(_id)!.driver_id ?? undefined).toBe(driver())
  const to_date = new Date(tomorrow.getTime() + 3_600_000)
  // `before` still says that the work isn't done, though Jana has ticked it off meanwhile. His
  // hours are accepted all the same, and he becomes the driver even where several were assigned.
  await tomas!.call(submit, { _id, done: true, to_date, before: { done: false, to_date: tomorrow } })
  expect(Activities.findOne(_id)).toMatchObject({ driver_id: tomas!.userId, to_date })
})

// The last two columns hold only the fields that finishing adds, for the office and for Petr, so
// an empty object means that nothing is added. In the fourth row Ota stays the driver, and Petr
// joins Eva among the helpers only if he sends it himself.
test.each<[what: string, stored: object, typed: object, office: object, himself: object]>([
  ['was planned for him', { assignees: ['petr'] }, {}, { driver_id: 'petr' }, { driver_id: 'petr' }],
  ['was planned for two', { assignees: ['petr', 'ota'] }, {}, {}, { driver_id: 'petr' }],
  ['was planned for a colleague', { assignees: ['ota'] }, {}, { driver_id: 'ota' }, { driver_id: 'ota' }],
  [
    'was planned for him, and driven and helped with by colleagues',
    { assignees: ['petr'] },
    { driver_id: 'ota', coworkers: ['eva'] },
    {},
    { coworkers: ['eva', 'petr'] },
  ],
  ['names him as its driver', { assignees: ['petr'], driver_id: 'petr' }, {}, {}, {}],
  ['names him as a helper', { assignees: ['petr'], coworkers: ['petr'] }, {}, {}, {}],
  ['is not finished', { assignees: ['petr'] }, { done: false }, {}, {}],
  ['was done before', { assignees: ['petr'], done: true }, {}, {}, { driver_id: 'petr' }],
])('who has done a work that %s', (_, stored, typed, byOffice, byHimself) => {
  const work = { _id: 'work', activity_type: 'tilling', done: false, from_date: tomorrow, ...stored } as Activity
  const given = { done: true, ...typed }
  // Rights come from the user in `asUser`, while the first argument is just the id that is
  // compared with the names in the rows.
  expect(asUser(jana!.userId, () => finishedBy('jana', work, given))).toEqual(byOffice)
  expect(asUser(tomas!.userId, () => finishedBy('petr', work, given))).toEqual(byHimself)
})

test('who may change the work of all puts right what was done without having been there', () => {
  // Jana is assigned and the work is done already, as for Petr in the last row above. He becomes
  // the driver there, she doesn't here: the wider rights make the difference.
  const work = { _id: 'work', activity_type: 'tilling', done: true, assignees: ['jana'] } as unknown as Activity
  expect(asUser(jana!.userId, () => finishedBy('jana', work, { note: 'u lesa' }))).toEqual({})
})

test.each<[string, (id: string) => Promise<unknown>, string, isDone: boolean]>([
  [
    'was given to a colleague',
    _id => jana!.call(submit, { _id, driver_id: eva!.userId, assignees: [], before: {} }),
    'activities.withOthers.told',
    false,
  ],
  [
    'was given to a colleague who has done it',
    _id => jana!.call(submit, { _id, driver_id: eva!.userId, assignees: [], done: true, before: {} }),
    'activities.withOthers.told',
    true,
  ],
  ['was deleted', id => jana!.call('Kelmora_Activities_RemoveActivity', { id }), gone().reason!, false],
])('who writes in his work after it %s is told so', async (_, change, reason, isDone) => {
  const _id = await plan({ driver_id: tomas!.userId })
  await change(_id)
  await expect(tomas!.call(submit, { _id, note: 'hotovo', before: { note: null } })).rejects.toMatchObject({ reason })
  expect(await tomas!.call('Orvana_Activities_IsDoneByOthers', _id)).toBe(isDone)
  // A stranger gets the same reason as for a deleted work, and false even where the work is done,
  // so the answers don't tell him that it exists.
  await expect(stranger.call(submit, { _id, note: '?', before: {} })).rejects.toMatchObject({ reason: gone().reason })
  expect(await stranger.call('Orvana_Activities_IsDoneByOthers', _id)).toBe(false)
})

test('who has done a part of a merged work still finds it', async () => {
  const done = (day: number, driver_id: string | null | undefined) => {
    // Months count from zero, so 2 is March.
    const date = new Date(2026, 2, day)
    return plan({ done: true, from_date: date, to_date: date, driver_id })
  }
  const ids = [await done(2, jana!.userId), await done(3, tomas!.userId)]
  await jana!.call('Kelmora_Activities_MergeActivities', { ids })
  const period = { from: new Date(2026, 2, 1), to: new Date(2026, 2, 5) }
  // Arrays must match in length too: just the merged work may come back, although only its second
  // part was driven by Tomáš.
  expect(await tomas!.call('Kelmora_Activities_Filter', period)).toMatchObject([{ merged_from: ids }])
})
