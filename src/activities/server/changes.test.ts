/*
 * Checks changes of one and of many works through a real test server: a signed-in client calls the
 * methods by name, and the tests then read the stored work back or count in the collection
 * directly. One server and one client are started before the tests and serve them all, so data of
 * earlier tests stays in place. Tests therefore look only at ids they have made themselves, or at
 * works marked with a note of their own. Tests of portions use more than 20 works, since fewer may
 * be changed in a single transaction.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import '../../fields/server/index.ts'
import '../../machines/server/index.ts'
import '../../stores/server/index.ts'
import { type ChangedMeanwhile, type Failure, type Selector, Users } from '../../platform/data.ts'
import { asUser, transact } from '../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { Activities, type Activity, type ActivityDraft } from '../data/activities.ts'
import { lostWithWork } from '../data/confirming.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

/**
 * The one character is repeated to the 24 of an id. The id matters: sending the same one again
 * means the same command repeated, while a new one means more of the product.
 */
const product = (id: string, input_name: string, dose: number, dose_unit = 'kg/ha') => ({
  id: id.repeat(24),
  input_type: 'fertilizer',
  input_name,
  store_item_id: '0',
  dose,
  dose_unit,
})
/**
 * The 4 hectares are what the amounts below are reckoned from: 100 kg/ha makes 400 kg.
 */
const luh = [{ land_area_id: 'luh', covered_area: 4 }]
/**
 * Goes up with each saved work, so that no two of them share a day. Past the end of the month
 * `Date` rolls over into the next one.
 */
let day = 1
/**
 * The given draft may replace the type, but not the times, which are spread last. Month 3 is
 * April, as `Date` counts months from 0.
 */
async function saved(given: ActivityDraft): Promise<Activity> {
  const from_date = new Date(2026, 3, day++, 8)
  const times = { to_date: from_date, from_date }
  return jana.call<Activity>('Kelmora_Activities_SubmitActivity', { activity_type: 'fertilizing', ...given, ...times })
}
const submit = (given: object) => jana.call<Activity>('Kelmora_Activities_SubmitActivity', given)
const stored = (_id: string) => jana.call<Activity>('Orvana_Activities_GetById', _id)
/**
 * `others` is spread last, so a `torso` in it replaces the one given before. The table of
 * colleagues' changes below relies on that and passes an empty one.
 */
const update = (id: string, torso: object, others = {}) =>
  jana.call('Kelmora_Activities_UpdateActivity', { id, torso, ...others })
const moveOf = (_id: string) =>
  jana.call<{ amount: number; archived?: Date } | null>('Orvana_ItemMoves_GetItemMove', { _id })
const doses = ({ inputs = [] }: Activity) => inputs.map(({ input_name, dose }) => [input_name, dose])

// `test.each` takes the outermost array of a row for the argument list, so `areas` is `['luh']`,
// then `[['luh', '3']]` with hectares as text, then `[{ luh: 3 }]`.
test.each([[['luh']], [[['luh', '3']]], [[{ luh: 3 }]]])(
  'hectares of fields that are no pairs are refused: %j',
  async areas => {
    const { _id } = await saved({ land_areas: luh })
    await expect(update(_id, {}, { land_areas: areas })).rejects.toMatchObject({ error: 501 })
  },
)

const blank = { note: '' }
// In each row a colleague writes `theirs` first, then `mine` comes with the values that its sender
// had seen, `before`. `kept` is what must be stored after a refusal; undefined means that the two
// don't collide and `mine` goes through.
test.each<[what: string, theirs: object, mine: object, before: object, kept: object | undefined]>([
  ['a note', { torso: { note: 'mokro' } }, { torso: { note: 'hotovo' } }, blank, { note: 'mokro' }],
  ['the same note', { torso: { note: 'hotovo' } }, { torso: { note: 'hotovo' } }, blank, undefined],
  ['another field', { torso: { price: 5 } }, { torso: { note: 'hotovo' } }, blank, undefined],
  ['litres', { fuel: { consumed: 9 } }, { fuel: { consumed: 5 } }, { fuel: null }, { fuel: { consumed: 9 } }],
  [
    'the type, which leaves all else as it was',
    { type: { activityType: 'planting' } },
    { type: { activityType: 'tilling' }, torso: { note: 'hotovo' } },
    { activity_type: 'harvesting', ...blank },
    { activity_type: 'planting', note: '' },
  ],
  [
    'the yield',
    { torso: { activity_data: { yield: 7 } } },
    { torso: { activity_data: { yield: 8 } } },
    { 'activity_data.yield': 5 },
    { activity_data: { yield: 7 } },
  ],
  [
    'the quality beside the yield',
    { torso: { activity_data: { product_name: 'zrno' } } },
    { torso: { activity_data: { yield: 8 } } },
    { 'activity_data.yield': 5 },
    undefined,
  ],
  [
    'that a plan was carried out',
    { torso: { done: true } },
    { torso: { note: 'až uschne' } },
    { done: false, ...blank },
    { done: true, note: '' },
  ],
  [
    'one attribute',
    { torso: { custom_attributes: { a1: 'jejich' } } },
    { torso: { custom_attributes: { a1: 'moje' } } },
    { custom_attributes: { a1: null } },
    { custom_attributes: { a1: 'jejich' } },
  ],
])('a change of many works undoes nothing that was written since: %s', async (_, theirs, mine, before, kept) => {
  const data = { yield: 5, yield_unit: 't', store_item_id: '-1' }
  // The work is a plan only in the row whose `before` speaks of `done`; the others start as
  // carried out.
  const done = !('done' in before)
  const { _id } = await saved({ activity_type: 'harvesting', land_areas: luh, activity_data: data, done })
  // Sent without `before`, so it is compared with nothing and goes through.
  await update(_id, {}, theirs)
  const change = update(_id, {}, { ...mine, before })
  if (!kept) return void (await change)
  // A plan that was carried out meanwhile is refused by `mustBeOpen` before anything is compared,
  // hence the other error.
  await expect(change).rejects.toMatchObject({ error: done ? 'common.changedMeanwhile' : 'activity.carried_out' })
  // Reading the work again shows that the refused call was rolled back as a whole. In the row with
  // the type, the note must still be empty although it was sent along with it.
  expect(await stored(_id)).toMatchObject(kept)
})

test('a harvest stays on the card that it has, though a form presets a new one', async () => {
  const harvest = (card: string) => ({ yield: 5, yield_unit: 't', store_item_id: card })
  const { _id } = await saved({ activity_type: 'harvesting', land_areas: luh, activity_data: harvest('-1') })
  // The '0' asks for a new card. As the harvest has one already, `withData` puts the stored '-1'
  // back in its place.
  await update(_id, { activity_data: harvest('0') })
  expect((await stored(_id)).activity_data).toMatchObject({ store_item_id: '-1' })
})

test('a type that has no place for the fertiliser gives it back to the store', async () => {
  const { _id, inputs } = await saved({ land_areas: luh, inputs: [product('a', 'Močovina', 100)] })
  const move = inputs![0]!.item_move_id!
  // 100 kg/ha on 4 hectares.
  expect(await moveOf(move)).toMatchObject({ amount: 400 })
  // Hectares are sent along for a field that the new type has no place for. They must not bring
  // the field back.
  await update(_id, { activity_type: 'stalling', note: 'omyl' }, { land_areas: [['luh', 3]] })
  const stalling = await stored(_id)
  expect([stalling.note, stalling.inputs ?? [], stalling.land_areas ?? []]).toEqual(['omyl', [], []])
  // The store may either delete the move or archive it; both give the amount back.
  const left = await moveOf(move)
  expect(!left || !!left.archived).toBe(true)
})

// Columns: what is added, the doses after it came once or twice, and the doses after it came with
// a corrected dose. For the row in plain kg, 200 kg on 4 hectares are 50 kg/ha, so 100 becomes
// 150; corrected to 20 kg they are 5 kg/ha, which gives 105.
test.each([
  [
    'of a new product',
    product('b', 'Ledek', 30),
    [
      ['Močovina', 100],
      ['Ledek', 30],
    ],
    [
      ['Močovina', 100],
      ['Ledek', 50],
    ],
  ],
  ['of one that is there', product('b', 'Močovina', 30), [['Močovina', 130]], [['Močovina', 150]]],
  ['in all', product('b', 'Močovina', 200, 'kg'), [['Močovina', 150]], [['Močovina', 105]]],
])('a bulk command that comes again adds nothing twice: %s', async (_, added, once, corrected) => {
  const { _id } = await saved({ land_areas: luh, inputs: [{ ...product('a', 'Močovina', 100), store_item_id: '-1' }] })
  // The id of the added product stays the same in each call. By it the earlier addition is
  // recognised and replaced instead of added to.
  const add = (dose: number) => update(_id, { inputs: [{ ...added, dose, store_item_id: '-1' }] })
  for (let time = 0; time < 2; time++) {
    await add(added.dose)
    expect(doses(await stored(_id))).toEqual(once)
  }
  // with what was mended in the form after the failure
  await add(added.dose_unit === 'kg' ? 20 : 50)
  // The correction counts from the 100 that were there at first, not from the sum: 100 + 50 is
  // 150, while adding to the earlier 130 would give 180.
  expect(doses(await stored(_id))).toEqual(corrected)
})

// With no organism named, the 0.2 joins the 0.8 to a dose of 1 and the stored rust and rule stay.
// With another organism named, the two remain separate inputs, each with its own protection.
test.each<[string, object, [number, object][]]>([
  [
    'that says nothing more of it',
    { targetOrganism: null, is_efficient: true, selected_rules: [] },
    [[1, { targetOrganism: 'rez pšeničná', selected_rules: ['okraj'] }]],
  ],
  [
    'against something else',
    { targetOrganism: 'padlí travní', is_efficient: true, selected_rules: [] },
    [
      [0.8, { targetOrganism: 'rez pšeničná', selected_rules: ['okraj'] }],
      [0.2, { targetOrganism: 'padlí travní' }],
    ],
  ],
])('more of a product takes nothing from what was said of it: some %s', async (_, said, expected) => {
  const spray = (id: string, dose: number, protection: object) => ({
    ...product(id, 'Azoxystrobin', dose, 'l/ha'),
    input_type: 'protection',
    store_item_id: '-1',
    protection,
  })
  const rust = { targetOrganism: 'rez pšeničná', is_efficient: true, selected_rules: ['okraj'] }
  const { _id } = await saved({ activity_type: 'spraying', land_areas: luh, inputs: [spray('a', 0.8, rust)] })
  await update(_id, { inputs: [spray('b', 0.2, said)] })
  // `toMatchObject` compares the length of arrays too, so a product that was wrongly split or
  // joined fails here.
  expect((await stored(_id)).inputs).toMatchObject(expected.map(([dose, protection]) => ({ dose, protection })))
})

test('inputs of many works are added once, and not to work on no land', async () => {
  const land = await saved({ land_areas: luh })
  const none = await saved({})
  const add = (...ids: string[]) =>
    jana.call('Kelmora_Activities_UpdateInputs', { ids, inputs: [product('c', 'Síran', 50)] })
  await add(land._id)
  // The same call with the same product id, as after a lost answer. The dose must stay 50.
  await add(land._id)
  expect(doses(await stored(land._id))).toEqual([['Síran', 50]])
  // Two works with few products are changed in one transaction, so the refusal for the work
  // without land would take back the change of the other as well.
  await expect(add(land._id, none._id)).rejects.toMatchObject({ error: 'incorect_form' })
  expect(doses(await stored(none._id))).toEqual([])
})

test("two people's values of the farm's own attributes both stay, and null takes one out", async () => {
  const { _id } = await saved({ custom_attributes: { dozor: 'Petr' } })
  await update(_id, { custom_attributes: { pocasi: 'déšť' } })
  await update(_id, { custom_attributes: { smena: 2 } })
  await update(_id, { custom_attributes: { pocasi: null } })
  // The second and the third call name one attribute each and leave the rest alone; the last one
  // removes its own by null.
  expect((await stored(_id)).custom_attributes).toEqual({ dozor: 'Petr', smena: 2 })

  // a form says what it has changed of them, an older one sends them all
  const save = (custom_attributes: object, before: object) =>
    jana.call<Activity>('Kelmora_Activities_SubmitActivity', {
      _id,
      custom_attributes,
      before: { custom_attributes: before },
    })
  // A null in `before` says that the attribute wasn't there when the form was opened.
  await save({ pocasi: 'slunce' }, { pocasi: null })
  // Sends an unchanged value too. What neither side names, here `pocasi`, stays as it is.
  await save({ dozor: 'Eva', smena: 2 }, { dozor: 'Petr', smena: 2 })
  // Named in `before` but missing from what is sent: this is how a form removes an attribute.
  await save({}, { smena: 2 })
  expect((await stored(_id)).custom_attributes).toEqual({ dozor: 'Eva', pocasi: 'slunce' })
  // The sender still believes in the old value, which the save above has replaced. The whole field
  // is reported as changed, with the present value under `now`.
  await expect(save({ dozor: 'Jan', tlak: 3 }, { dozor: 'Petr', tlak: null })).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
    details: { fields: ['custom_attributes'], now: { custom_attributes: { dozor: 'Eva' } } },
  })
})

// Driver and day move with the plan only where the assignee was the old driver and the deadline
// was the old day. Another assignee with a deadline of its own keeps both.
test('a plan that gets another driver and day is his by then, unless somebody else was to see to it', async () => {
  const { companyId = '' } = Users.findOne(jana.userId)!
  const names = ['petr', 'karel', 'eva']
  // All belong to the caller's company, so that they can be drivers and assignees of its works.
  const people = await Promise.all(names.map(name => server.person(`${name}@plan.cz`, { companyId })))
  const [petr, karel, eva] = people.map(({ userId }) => userId!) as [string, string, string]
  const [first, other] = [new Date(2027, 3, 15, 8), new Date(2027, 3, 28, 8)]
  const moved = async (assignees: string[], deadline: Date) => {
    const plan = { activity_type: 'tilling', done: false, driver_id: petr, from_date: first, to_date: first }
    const { _id } = await jana.call<Activity>('Kelmora_Activities_SubmitActivity', { ...plan, assignees, deadline })
    await update(_id, { driver_id: karel, from_date: other, to_date: other })
    const after = await stored(_id)
    return [after.assignees, after.deadline]
  }
  expect(await moved([petr], first)).toEqual([[karel], other])
  expect(await moved([eva], new Date(2027, 3, 20))).toEqual([[eva], new Date(2027, 3, 20)])
})

test('a type that is changed and changed back keeps spray, field and harvest', async () => {
  const { _id } = await saved({ land_areas: luh, inputs: [product('a', 'Močovina', 100)] })
  // The new type takes neither product nor field. They are put aside with the work, and `keptFor`
  // finds them when the old type returns.
  await update(_id, { activity_type: 'stalling' })
  await update(_id, { activity_type: 'fertilizing' })
  const after = await stored(_id)
  expect([doses(after), after.land_areas, after.covered_area]).toMatchObject([[['Močovina', 100]], luh, 4])

  const activity_data = { yield: 8, yield_unit: 't/ha', store_item_id: '-1', product_quality: { moisture: 14 } }
  const harvest = await saved({ activity_type: 'harvesting', land_areas: luh, activity_data })
  await update(harvest._id, { activity_type: 'tilling' })
  await update(harvest._id, { activity_type: 'harvesting' })
  // Sends one value of the quality alone. The yield, the unit and the moisture that came back with
  // the type must survive it.
  await update(harvest._id, { activity_data: { product_quality: { go_test: 12 } } })
  const product_quality = { moisture: 14, go_test: 12 }
  expect((await stored(harvest._id)).activity_data).toMatchObject({ ...activity_data, product_quality })
})

test('litres for many works add up to what was shared, and none goes to an archived one', async () => {
  const works = []
  // 21 works, as one is archived below and 20 are left to share. The uneven hectares, 1.37 to
  // 21.37, make shares that don't come out in whole hundredths.
  for (let i = 0; i < 21; i++)
    works.push(await saved({ activity_type: 'tilling', land_areas: [{ land_area_id: 'luh', covered_area: 1.37 + i }] }))
  const ids = works.map(work => work._id)
  const last = ids.pop()!
  await jana.call('Kelmora_Activities_ArchiveActivity', { id: last })
  const asked = { ids: [...ids, last], consumed: 1 }
  const shares = await jana.call<Record<string, number>>(
    'Kelmora_Activities_GetActivitiesFuelAreaRelativeConsumptions',
    asked,
  )
  // An archived work can't take its part, so its share must be 0 and not be lost to the others.
  expect(shares[last]).toBe(0)
  await jana.call('Kelmora_Activities_SubmitActivitiesFuelAreaRelative', { ids, consumed: 1000, unit: 'L_BULK_ALL' })
  const litres = await Promise.all(ids.map(async id => (await stored(id)).fuel!.consumed!))
  // Added up in hundredths of a litre, as whole numbers: 1000 litres are 100,000 of them. Shares
  // rounded each by itself could miss that sum.
  expect(Math.round(litres.reduce((sum, part) => sum + Math.round(part * 100), 0))).toBe(100_000)
})

test('what is shared among works goes by the hectares that they get with it', async () => {
  const works = []
  for (const [land_area_id, covered_area] of [
    ['a', 6],
    ['b', 4],
  ] as const)
    // prettier-ignore
    works.push(await saved({ land_areas: [{ land_area_id, covered_area }] }))
  const ids = works.map(work => work._id)
  // The first work is to count with 1 hectare instead of its 6.
  const land_areas = [['a', 1]]
  const asked = { ids, consumed: 1, land_areas }
  const shares = await jana.call<Record<string, number>>(
    'Kelmora_Activities_GetActivitiesFuelAreaRelativeConsumptions',
    asked,
  )
  // 1 of 5 hectares and 4 of 5. With the stored 6 and 4 it would be 0.6 and 0.4.
  expect(ids.map(id => shares[id])).toEqual([0.2, 0.8])
  // more of what is there already, too
  const urea = (id: string, dose: number, unit: string) => ({
    inputs: [{ ...product(id, 'Močovina', dose, unit), store_item_id: '-1' }],
  })
  await update(ids[0]!, urea('a', 100, 'kg/ha'))
  await update(ids[0]!, urea('b', 50, 'kg'), { land_areas })
  // 50 kg on the 1 hectare that came with the same call are 50 kg/ha, added to 100. On the earlier
  // 6 hectares they would be little more than 8.
  expect(doses(await stored(ids[0]!))).toEqual([['Močovina', 150]])
})

// Each row has a method, its arguments and a selector for works that are in the expected state
// afterwards. For the shared fuel, 300 litres over 150 works of equal size make 2 each.
test.each<[what: string, name: string, given: (ids: string[]) => object, Selector]>([
  [
    'get fuel',
    'SubmitActivitiesFuel',
    ids => ({ ids, consumed: 7, unit: 'l/ha' }),
    { archived: null, 'fuel.consumed': 7 },
  ],
  [
    'share fuel',
    'SubmitActivitiesFuelAreaRelative',
    ids => ({ ids, consumed: 300, unit: 'L_BULK_ALL' }),
    { 'fuel.consumed': 2 },
  ],
  ['are confirmed', 'ChangeUserConfirmation', ids => ({ ids, value: true }), { user_confirmed: true }],
  [
    'become another kind',
    'ChangeActivitiesType',
    ids => ({ ids, activityType: 'tilling' }),
    { activity_type: 'tilling' },
  ],
  [
    'get an input',
    'UpdateInputs',
    ids => ({ ids, inputs: [product('d', 'Síran', 50)] }),
    { 'inputs.input_name': 'Síran' },
  ],
  ['are archived', 'ArchiveActivity', id => ({ id }), { archived: { $ne: null } }],
  ['come back', 'ArchiveActivity', id => ({ id, returnFromArchive: true }), { archived: null }],
  ['are deleted', 'RemoveActivity', id => ({ id }), { _id: { $exists: true } }],
])(
  'works that %s by the hundred let others in between, and one that is not there leaves all as they were, or goes unnoticed',
  async (what, name, given, changed) => {
    const from_date = new Date(2025, 5, 5, 8)
    // The note carries the name of the row, by which `count` tells these works from those of other
    // rows and tests.
    const work = { activity_type: 'fertilizing', from_date, to_date: from_date, land_areas: luh, note: what }
    const archived = what === 'come back' ? new Date() : null
    // 150 are well above the number changed in one transaction. Those that are to come back start
    // as archived.
    const ids = asUser(jana.userId, () =>
      transact(() => Array.from({ length: 150 }, () => Activities.direct.insert({ ...work, archived }))),
    )
    const count = () => Activities.find({ $and: [{ note: what }, changed] }).count()
    const before = count()
    // The different counts that others could see while the call was running.
    const seen = new Set<number>()
    const change = (ids: string[]) =>
      turnsDuring(
        () => jana.call(`Kelmora_Activities_${name}`, given(ids)),
        () => seen.add(count()),
      )
    // Archiving and deleting skip an id that isn't there, since it may have been put aside
    // already. The other methods refuse the whole call.
    const isPutAside = name === 'ArchiveActivity' || name === 'RemoveActivity'
    if (!isPutAside) {
      await expect(change([...ids, 'gone'])).rejects.toMatchObject({ error: 'activity.not_saved' })
      // Not one turn in between saw a changed work: the missing one was found while all were still
      // being judged.
      expect([...seen]).toEqual([before])
    }
    await change(isPutAside ? [...ids, 'gone'] : ids)
    // After deleting, the selector finds none; in the other rows it must find all 150.
    expect(count()).toBe(what === 'are deleted' ? 0 : ids.length)
    // More than three different counts prove that the works were changed in several transactions
    // with turns between them.
    expect(seen.size).toBeGreaterThan(3)
  },
)

test.each(['ArchiveActivity', 'RemoveActivity'])('%s leaves a plan that somebody has carried out since', async name => {
  const from_date = new Date(2027, 3, 15, 8)
  const plan = { activity_type: 'tilling', done: false, from_date, to_date: from_date }
  const [one, other] = [await submit(plan), await submit(plan)]
  const plans = [one._id, other._id]
  // Carries out the first plan behind the back of the client, which still names it among `plans`.
  asUser(jana.userId, () => Activities.update(one._id, { $set: { done: true } }))
  // a phone without a signal had taken it for a plan
  const asked = jana.call(`Kelmora_Activities_${name}`, { id: one._id, plans })
  await expect(asked).rejects.toMatchObject({ reason: 'activities.list.doneMeanwhile' })
  const both = jana.call(`Kelmora_Activities_${name}`, { id: plans, plans })
  // The reason differs when several were chosen, since only some of them may be done.
  await expect(both).rejects.toMatchObject({ reason: 'activities.list.someDoneMeanwhile' })
  // The refusal of the pair must have left the open plan alone as well.
  expect(Activities.find({ _id: { $in: plans }, archived: null }).count()).toBe(2)
  // The first work is no longer named as a plan, so the caller knows that it is done, and both may
  // go.
  await jana.call(`Kelmora_Activities_${name}`, { id: plans, plans: [other._id] })
  expect(Activities.find({ _id: { $in: plans }, archived: null }).count()).toBe(0)
})

// The last column lists the fields of which the refusal must tell. The price is not among what
// `lostWithWork` guards, so a change of it refuses nothing.
test.each<[string, object, string[]]>([
  ['a field', { torso: { land_areas: [...luh, { land_area_id: 'niva', covered_area: 2 }] } }, ['land_areas']],
  ['a note', { torso: { note: 'mokro' } }, ['note']],
  ['the diesel', { fuel: { consumed: 9 } }, ['fuel']],
  ['what the office reckons with', { torso: { price: 5 } }, []],
])(
  'works of which a colleague has changed %s since are deleted once somebody knows of that',
  async (_, change, told) => {
    for (const name of ['ArchiveActivity', 'RemoveActivity']) {
      const works = [
        await saved({ land_areas: luh, inputs: [product('a', 'Ledek', 100)] }),
        await saved({ land_areas: luh }),
      ]
      const id = works.map(work => work._id)
      const { torso = {}, ...others } = change as { torso?: object }
      // Changes the first work only; the second one shows that an untouched work isn't reported.
      await update(id[0]!, torso, others)
      const putAside = (before: Record<string, object>) => jana.call(`Kelmora_Activities_${name}`, { id, before })
      const left = () => Activities.find({ _id: { $in: id }, archived: null }).count()
      // Taken from the works as they were saved, before the colleague's change, like a list that
      // hasn't been refreshed.
      const before = Object.fromEntries(works.map(work => [work._id, lostWithWork(work)]))
      const refusal = await putAside(before).then(
        () => undefined,
        (failure: unknown) => failure as Failure,
      )
      const { fields = [] } = (refusal?.details ?? {}) as Partial<ChangedMeanwhile>
      // Fields are reported as id and name, joined by a dot. After a refusal both works are left;
      // where nothing is told, `told.length && 2` is 0, as both went at the first call.
      expect([fields, left()]).toEqual([told.map(field => `${id[0]}.${field}`), told.length && 2])
      // Asks again with the present state of the changed work, as somebody would who has been
      // shown the change.
      if (told.length) await putAside({ ...before, [id[0]!]: lostWithWork(Activities.findOne(id[0]!)!) })
      expect(left()).toBe(0)
    }
  },
)

test('a page of works whose land was drawn is deleted at once', async () => {
  const polygon = { type: 'Polygon', coordinates: [Array.from({ length: 1000 }, () => [15.123456, 49.123456])] }
  // The `_id` is taken off so that each of the 50 copies gets its own. Every copy has an outline
  // of 1000 points.
  const { _id: __, ...work } = await saved({ land_areas: [{ ...luh[0]!, polygon }] })
  const id = Array.from({ length: 50 }, () => asUser(jana.userId, () => Activities.direct.insert(work)))
  const works = Activities.find({ _id: { $in: id } }).fetch()
  await jana.call('Kelmora_Activities_RemoveActivity', {
    id,
    before: Object.fromEntries(works.map(each => [each._id, lostWithWork(each)])),
  })
  // The first number shows that the works were there at all; without it an empty selection would
  // pass.
  expect([works.length, Activities.find({ _id: { $in: id } }).count()]).toEqual([50, 0])
})

test.each(['ArchiveActivity', 'RemoveActivity'])('%s stops where a colleague loses his right', async name => {
  const { companyId = '' } = Users.findOne(jana.userId)!
  // This one right is enough to edit works, and it is the one taken away below.
  const roles = { [companyId]: ['companyUser', 'activities.edit'] }
  const petr = await server.person(`${name}@farma.cz`, { companyId, roles })
  const from_date = new Date(2025, 6, 6, 8)
  const work = { activity_type: 'tilling', from_date, to_date: from_date, note: name, archived: null }
  const id = asUser(jana.userId, () =>
    transact(() => Array.from({ length: 150 }, () => Activities.direct.insert(work))),
  )
  const left = () => Activities.find({ note: name, archived: null }).count()
  // Waits until the first portion is stored. Taken away sooner, the right would be missing with
  // nothing changed yet, and the last check would fail.
  const dismiss = () => left() < id.length && Users.update(petr.userId, { $set: { roles: { [companyId]: [] } } })
  const change = () => petr.call(`Kelmora_Activities_${name}`, { id })
  // The rights are looked up anew at the start of each portion, so the call ends at the next one.
  await expect(turnsDuring(change, dismiss)).rejects.toMatchObject({ error: 601 })
  // Finished portions stay changed and the rest are untouched: the call as a whole isn't taken
  // back.
  expect(left()).toBeGreaterThan(0)
  expect(left()).toBeLessThan(id.length)
})
