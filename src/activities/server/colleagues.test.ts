/*
 * Plays out, with several people of one company on a test server, what becomes of a work that two
 * of them have open at once. The tests make a work or a plan, save it from forms that still know
 * its earlier state, and then read what is stored. A save carries what the form knew, so a refusal
 * can tell what stands there now; merging that into the opened work and saving again is how
 * somebody agrees to it. The first half is about works already done, the second about plans that
 * one changes while another finishes them, mostly in both orders. People, cards and the day
 * counter are shared, and nothing is cleared between tests, so each test makes works of its own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import '../../eagri/server/index.ts'
import '../../fields/server/index.ts'
import '../../machines/server/index.ts'
import '../../stores/server/index.ts'
import { addTexts, type Collection, type Document, only } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { Activities, type Activity } from '../data/activities.ts'
import { seenInWork } from '../data/confirming.ts'
import { SAID } from '../data/meantOfPlan.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
const cards: Record<string, string> = {}
let [jana, petr, karel]: Client[] = []
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  // Both join the company that Jana got with her account. Petr may edit its works; Karel has no
  // such role and serves below only as a helper whose id is named.
  petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['companyUser', 'activities.edit'] } })
  karel = await server.person('karel@farma.cz', { companyId, roles: { [companyId]: ['companyUser'] } })
  const theme = { color: '#FFFFFF', dark: false }
  const store_id = await jana.call('Orvana_Stores_SubmitStore', { name: 'Sklad', theme })
  // Gives the id of the new card, which the tables below use as store_item_id.
  const card = (name: string, more: object) =>
    jana!.call<string>('Orvana_StoreItems_SubmitStoreItem', { store_id, name, ...more })
  cards.urea = await card('Močovina', { type: 'fertilizer', unit: 'kg' })
  cards.wheat = await card('Pšenice', { type: 'crop', unit: 't', crop_id: '105' })
  cards.diesel = await card('Nafta', { type: 'fuel', fuel: 'diesel', unit: 'l' })
})
afterAll(() => server.close())

const submit = 'Kelmora_Activities_SubmitActivity'
/**
 * Sent with store_item_id '0', an input is expected to come back with another store_item_id and an
 * item_move_id. Inputs are told apart by their id, which is why the second products below have one
 * made of b.
 */
const urea = {
  id: 'a'.repeat(24),
  input_type: 'fertilizer',
  input_name: 'Močovina',
  store_item_id: '0',
  dose: 100,
  dose_unit: 'kg/ha',
}
/**
 * Goes up with each work, because the new work is found again by its time alone: two on the same
 * day would both be found, and the wrong one might be taken.
 */
let day = 1
/**
 * Makes a finished work of 100 kg/ha on 4 ha that begins and ends at 8 o'clock, and gives it back
 * as the server tells it, with its _id and whatever was added in saving.
 */
async function fertilised(): Promise<Activity> {
  const from_date = new Date(2026, 3, day++, 8)
  const land_areas = [{ land_area_id: 'luh', covered_area: 4 }]
  const what = { activity_type: 'fertilizing', machine_id: 'zetor', note: 'ráno', land_areas, inputs: [urea] }
  await jana!.call(submit, { ...what, to_date: from_date, from_date })
  const [found] = await jana!.call<Activity[]>('Kelmora_Activities_Filter', { from: from_date, to: from_date })
  return found!
}
const stored = (_id: string) => jana!.call<Activity>('Orvana_Activities_GetById', _id)

/** As a form does it, and the button that finishes a plan: the changed fields, with what they were when it was opened. */
const edit = (who: Client, opened: Activity, changes: Partial<Activity>) => {
  // A field that the opened work lacks is sent as null, so that its absence is told too. For a
  // changed note of the work above this gives { note: 'ráno' }.
  const before = Object.fromEntries(Object.keys(changes).map(field => [field, opened[field as keyof Activity] ?? null]))
  return who.call<Activity>(submit, { _id: opened._id, ...changes, before, opened })
}
/**
 * The list is sent whole with the ids of its inputs kept, so that a new dose counts as a change to
 * the same product.
 */
const dosed = ({ inputs = [] }: Activity, dose: number) => ({ inputs: inputs.map(input => ({ ...input, dose })) })

// Both saves start from the same opened work, so the second knows nothing of the first. They touch
// different fields, and hence neither may be refused or undo the other.
test.each([
  ['the dose first', true],
  ['the note first', false],
])('two who have the same work open keep the changes of both: %s', async (_, doseFirst) => {
  const work = await fertilised()
  const dose = () => edit(jana!, work, dosed(work, 150))
  const note = () => edit(petr!, work, { note: 'večer', land_areas: [{ land_area_id: 'luh', covered_area: 3 }] })
  for (const save of doseFirst ? [dose, note] : [note, dose]) await save()
  const now = await stored(work._id)
  expect(now).toMatchObject({ note: 'večer', covered_area: 3, inputs: [{ dose: 150 }] })
  // The move in the store has to follow both changes: 150 kg/ha on 3 ha are 450 kg. With the dose
  // alone it would be 600, with the hectares alone 300.
  const move = await jana!.call('Orvana_ItemMoves_GetItemMove', { _id: now.inputs![0]!.item_move_id })
  expect(move).toMatchObject({ amount: 450 })
})

test('the second who changes the same is told of the first, and wins once he has seen it', async () => {
  const work = await fertilised()
  await edit(jana!, work, dosed(work, 150))
  // The caught failure becomes the value, so a save that wrongly went through would give a work
  // without an error and fail the next check.
  const refusal = await edit(petr!, work, dosed(work, 80)).catch((failure: unknown) => failure)
  expect(refusal).toMatchObject({ error: 'common.changedMeanwhile', details: { who: 'jana', fields: ['inputs'] } })
  expect((await stored(work._id)).inputs).toMatchObject([{ dose: 150 }])
  const { now } = (refusal as { details: { now: Partial<Activity> } }).details
  // With the refusal's values merged in, the form says that it knew of 150, which is what is
  // stored; now 80 is a deliberate choice and is taken.
  await edit(petr!, { ...work, ...now }, dosed(work, 80))
  expect((await stored(work._id)).inputs).toMatchObject([{ dose: 80 }])
})

test.each([
  ['had none yet', undefined],
  ['had another amount', { consumed: 32.37, unit: 'l', store_item_id: '-1' }],
])('diesel that a colleague has told meanwhile is not overwritten where the work %s', async (_, fuel) => {
  const work = await fertilised()
  if (fuel) await edit(jana!, work, { fuel })
  // Both people send this same state, the one before either has told an amount. Null says that
  // there was none, which differs from not saying what was known.
  const before = { consumed: fuel?.consumed ?? null, unit: fuel?.unit ?? null }
  const tell = (who: Client, consumed: number, known: object) =>
    who.call('Kelmora_Activities_SubmitFuel', { _id: work._id, consumed, unit: 'l', before: known })
  await tell(jana!, 77, before)
  const refusal = await tell(petr!, 33, before).catch((failure: unknown) => failure)
  expect(refusal).toMatchObject({ error: 'common.changedMeanwhile', details: { now: { consumed: 77 } } })
  expect((await stored(work._id)).fuel).toMatchObject({ consumed: 77 })
  // The only difference to the refused call is that 77 is now named as known.
  await tell(petr!, 33, { ...before, ...(refusal as { details: { now: object } }).details.now })
  expect((await stored(work._id)).fuel).toMatchObject({ consumed: 33 })
})

test('a harvest that a colleague has made of the work meanwhile stays one until whoever chose another kind knows of it', async () => {
  const work = await fertilised()
  const activity_data = { yield: 4.5, yield_unit: 't/ha', store_item_id: '-1' }
  await edit(jana!, work, { activity_type: 'harvesting', inputs: [], activity_data })
  // The argument is the kind that Petr believes the work to have; what he wants is cutting both
  // times.
  const cut = (activity_type: string) =>
    petr!.call('Kelmora_Activities_ChangeActivityType', {
      id: work._id,
      activityType: 'cutting',
      before: { activity_type },
    })
  const now = { activity_type: 'harvesting' }
  await expect(cut('fertilizing')).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
    details: { who: 'jana', now },
  })
  // The refusal must come before anything is written, or the yield of the harvest would be lost
  // with its kind.
  expect(await stored(work._id)).toMatchObject({ ...now, activity_data })
  await cut('harvesting')
  expect(await stored(work._id)).toMatchObject({ activity_type: 'cutting' })
})

test('of diesel that both have told the second reads both amounts', async () => {
  // The text is set to bare placeholders, so that the check can see which amount goes where: the
  // stored one first, then the typed one, each with its own unit.
  addTexts('cs', { 'activities.form.differs': '{{stored}} × {{typed}}' })
  const work = await fertilised()
  await edit(jana!, work, { fuel: { consumed: 20, unit: 'l' } })
  const refusal = edit(petr!, work, { fuel: { consumed: 3, unit: 'l/ha' } })
  await expect(refusal).rejects.toMatchObject({ details: { what: '20 l × 3 l/ha' } })
})

// Petr sends just the end, 10 o'clock, and the same save comes again after Jana has moved the work
// by a day. The refusal has to name the beginning as well, though he didn't send it: an end of 10
// o'clock on the old day would lie before the new beginning.
test('a phone may have waited with one end of a work alone, and is told when the whole of it is by now', async () => {
  const work = await fertilised()
  const hour = (hours: number) => new Date(+work.from_date + hours * 3_600_000)
  const end = () => edit(petr!, work, { to_date: hour(2) })
  await end()
  const moved = { from_date: hour(24), to_date: hour(26) }
  await edit(jana!, await stored(work._id), moved)
  await expect(end()).rejects.toMatchObject({ error: 'common.changedMeanwhile', details: { now: moved } })
})

test('what the stores have written into the work is nobody’s change, and a save may come twice', async () => {
  const work = await fertilised()
  const added = { ...urea, id: 'b'.repeat(24), input_name: 'Ledek', dose: 50 }
  const changes = { inputs: [...work.inputs!, added], fuel: { consumed: 5, unit: 'l/ha', store_item_id: '0' } }
  await edit(jana!, work, changes)
  // The repeated save still names the state before the first one. It passes because what is stored
  // is already what it asks for, apart from the moves and cards that the stores have filled in.
  await edit(jana!, work, changes)
  const now = await stored(work._id)
  expect([...now.inputs!, now.fuel!].every(part => part.item_move_id && part.store_item_id !== '0')).toBe(true)
  // the form that is still open knows nothing of the moves
  await edit(jana!, { ...work, ...changes }, { fuel: { ...changes.fuel, consumed: 6 } })
  // The same move is kept, so the new amount corrects it and doesn't take the diesel from the
  // store a second time.
  expect((await stored(work._id)).fuel).toMatchObject({ consumed: 6, item_move_id: now.fuel!.item_move_id })
})

test.each([
  ['fertiliser', 'fertilizer', EagriFertilizersNitro, 'NAZ', {}],
  ['crop', 'crop', EagriCrops, 'lpi:NAZEV', { 'lpi:ID': 'naše' }],
] as const)(
  'a %s that is renamed while a form is open is nobody’s change',
  async (_, input_type, register, name, given) => {
    // The two registers have different types, whose union can't be inserted into; the cast reduces
    // both to what the test needs.
    const entry = register as Collection<Document, never>
    const own = { ...given, [name]: 'Naše', user_id: jana!.userId }
    const input_id = asUser(jana!.userId, () => entry.insert(own as never))
    const { _id } = await fertilised()
    const inputs = [{ ...urea, input_type, input_id, input_name: 'Naše', store_item_id: '-1' }]
    // Written past the hooks, so that the work holds exactly this input with its link to the
    // register entry.
    Activities.direct.update(_id, { $set: { inputs } })
    // Read before the renaming: the form that saves below still has the old name in its inputs and
    // sends it along with the new dose. The name must neither cause a refusal nor be put back.
    const work = await stored(_id)
    entry.update(input_id, { $set: { [name]: 'Naše z Lhoty' } })
    Activities.direct.update(_id, { $set: { inputs: [{ ...inputs[0]!, input_name: 'Naše z Lhoty' }] } })
    await edit(jana!, work, dosed(work, 150))
    expect((await stored(_id)).inputs).toMatchObject([{ dose: 150, input_name: 'Naše z Lhoty' }])
  },
)

const PLANNED = new Date(2026, 4, 4, 7)
/**
 * Makes a plan for 4 May from 7 to 15 o'clock, with 100 kg/ha on 4 ha unless told otherwise. The
 * hours come last in the call, so they can't be changed through the argument.
 */
async function planned(more: Partial<Activity> = {}): Promise<Activity> {
  const land_areas = [{ land_area_id: 'luh', covered_area: 4 }]
  const inputs = [{ ...urea, store_item_id: '-1' }]
  const plan = { activity_type: 'fertilizing', done: false, land_areas, inputs, ...more }
  return jana!.call<Activity>(submit, { ...plan, from_date: PLANNED, to_date: new Date(2026, 4, 4, 15) })
}
/**
 * Two fields of 4 ha each, twice the land of the usual plan.
 */
const more = { land_areas: ['luh', 'niva'].map(land_area_id => ({ land_area_id, covered_area: 4 })) }
/**
 * Hours within those of the plan but unlike them at both ends, so that they count as told by
 * whoever did the work.
 */
const [began, ended] = [new Date(2026, 4, 4, 8), new Date(2026, 4, 4, 11)]
const done = { done: true, from_date: began, to_date: ended }
/**
 * Midnight, and an hour before the plan begins: two times that a form may send though nobody has
 * told when the work was done.
 */
const [day4, dawn] = [new Date(2026, 4, 4), new Date(2026, 4, 4, 5)]
const moved = { done: false, from_date: new Date(2026, 4, 6, 7), to_date: new Date(2026, 4, 6, 15) }

/**
 * Replaces the whole list by one input, the urea with the given differences.
 */
const used = (input: object) => ({ inputs: [{ ...urea, store_item_id: '-1', ...input }] }) as Partial<Activity>
// The last column is either the fields that the refusal names or, as an object, what the finished
// work holds. A product that appears meanwhile has to be seen first; a machine, a note or another
// day doesn't stand in the way.
test.each<[string, Partial<Activity>, change: Partial<Activity>, work: Partial<Activity> | string[]]>([
  ['has got its product', { inputs: [] }, used({}), ['inputs']],
  ['has got its machine', {}, { machine_id: 'zetor' }, { machine_id: 'zetor' }],
  ['has only got a note', {}, { note: 'až po dešti' }, {}],
  ['was put off', {}, moved, {}],
])('of a plan that %s meanwhile what somebody saw when he finished it is done', async (_, seen, change, work) => {
  const plan = await planned(seen)
  await edit(jana!, plan, change)
  // Sends just that it is done and when. What he saw of the products reaches the server through
  // the opened plan.
  const finishing = edit(petr!, plan, done)
  if (!Array.isArray(work))
    return expect(await finishing).toMatchObject({ ...done, ...work, inputs: [{ dose: 100 }], covered_area: 4 })
  const refusal = await finishing.catch((failure: unknown) => failure as { details: { now: Partial<Activity> } })
  expect(refusal).toMatchObject({ error: 'common.changedMeanwhile', details: { who: 'jana', fields: work } })
  expect(await stored(plan._id)).toMatchObject({ done: false })
  // now he knows of it, and takes it over
  const { now } = (refusal as { details: { now: Partial<Activity> } }).details
  // The product that he was told of is now part of what he saw, so the same save passes and the
  // work holds it.
  expect(await edit(petr!, { ...plan, ...now }, done)).toMatchObject({ ...done, ...now })
})

/** What the works of a plan say by now, and what they have taken from the stores. */
const outcomeOf = ({ _id }: Activity) =>
  Activities.find({ $or: [{ _id }, { divided_from: _id }], archived: null })
    .map(work => ({
      ...only(work, [...SAID, 'done', 'from_date', 'to_date', 'note', 'price', 'water', 'implements']),
      ...only(work, ['driver_id', 'coworkers']),
      inputs: work.inputs?.map(input => ({ ...input, item_move_id: null })),
      fuel: { ...work.fuel, item_move_id: null },
      activity_data: { ...work.activity_data, item_move_id: null },
      land: work.land_areas!.map(area => [area.land_area_id, area.covered_area]),
      land_areas: null,
      moves: ItemMoves.find({ activity_id: work._id, archived: null }).map(({ store_item_id, amount }) => [
        store_item_id,
        amount,
      ]),
    }))
    .sort((one, other) => one.land.length - other.land.length)

/**
 * Spread over an existing input it replaces id and name and keeps the dose and unit, which makes
 * another product of it.
 */
const azoxystrobin = { id: 'b'.repeat(24), input_name: 'Azoxystrobin' }
const water = { amount: 300, unit: 'l/ha' }
const harvest = { yield: 5, yield_unit: 't/ha', store_item_id: '-1' }
/** What the office makes of a plan as its form has that. */
const how: Record<string, (plan: Activity) => Partial<Activity>> = {
  // Each gets the plan as the form has it and gives back whole fields, since a save replaces a
  // list or an object as one.
  nothing: () => ({}),
  'another product': ({ inputs }) => ({ inputs: [{ ...inputs![0]!, ...azoxystrobin }] }),
  'one more product': ({ inputs }) => ({ inputs: [...inputs!, { ...inputs![0]!, ...azoxystrobin }] }),
  'another dose and water': plan => ({ ...dosed(plan, 150), water }),
  'another kind and machine': () => ({ activity_type: 'planting', inputs: [], machine_id: 'fendt', activity_data: {} }),
  'another machine with its implement': () => ({ machine_id: 'fendt', implements: ['radličky'] }),
  'another yield': ({ activity_data }) => ({ activity_data: { ...activity_data, yield: 7 } }),
  'other people': () => ({ driver_id: jana!.userId!, coworkers: [karel!.userId!] }),
  'other diesel': ({ fuel }) => ({ fuel: { ...fuel, consumed: 9 } }),
  'one more field': () => more,
  'fewer hectares': () => ({ land_areas: [{ land_area_id: 'luh', covered_area: 3 }] }),
  'another day': () => moved,
}
/**
 * What the office may add without changing what was to be done. It has to reach the work even when
 * it is heard after the finishing.
 */
const aside: Record<string, (cards: Record<string, string>) => Partial<Activity>> = {
  nothing: () => ({}),
  'the store': ({ urea: store_item_id }) => used({ store_item_id }),
  'where the crop goes': ({ wheat }) => ({ activity_data: { ...harvest, store_item_id: wheat! } }),
  'the tank': ({ diesel }) => ({ fuel: { consumed: 5, unit: 'l', store_item_id: diesel! } }),
  'a reason': () => used({ protection: { reason: 'padlí' } }),
  'a price and a note': () => ({ price: 800, note: 'až po dešti' }),
}
/**
 * What Petr tells as he finishes the plan. These are functions because the ids of people, and the
 * constant for a mere tick further down, don't exist yet when this table is built.
 */
const says: Record<string, () => Partial<Activity>> = {
  nothing: () => ({}),
  'no hours': () => ticked,
  'his dose': () => used({ dose: 90 }),
  'his diesel': () => ({ fuel: { consumed: 7, unit: 'l', store_item_id: '-1' } }),
  'his yield': () => ({ activity_data: { ...harvest, yield: 6 } }),
  'his kind of work and machine': () => ({ activity_type: 'cutting', activity_data: {}, machine_id: 'deutz' }),
  'his people': () => ({ driver_id: petr!.userId!, coworkers: [jana!.userId!] }),
}
// Runs every change of the office with each of its additions and each way of finishing, 42 pairs
// for one change, less those skipped. Each pair is played in both orders on a new plan, and the
// outcomes must be equal.
test.each(Object.keys(how))(
  'a plan that the office gives %s was done as whoever did it says and saw, whichever of them is heard first',
  async change => {
    for (const [added, saysAside] of Object.entries(aside))
      for (const [told, hisOwn] of Object.entries(says)) {
        // Has a yield, a machine, an implement, water, diesel and a price, besides the urea that
        // every plan gets here, so that each row of the tables finds something to change.
        const seen = {
          activity_type: 'harvesting',
          activity_data: harvest,
          machine_id: 'zetor',
          implements: ['disky'],
          water: { amount: 200, unit: 'l/ha' },
          fuel: { consumed: 5, unit: 'l', store_item_id: '-1' },
          price: 500,
        }
        const [first, his] = [saysAside(cards), hisOwn()]
        // A trial on bare values, to know before saving what the change leaves of the product and
        // the yield.
        const now = { inputs: [urea], activity_data: harvest, ...how[change]!({ ...seen, inputs: [urea] } as never) }
        // of what is no more in the plan nothing else is known either
        if (first.inputs && !now.inputs.some(({ id }) => id === urea.id)) continue
        // Planting has no yield, so the store for the crop would have nothing to belong to.
        if (first.activity_data && !now.activity_data.yield) continue
        const outcomes = []
        for (const isOfficeFirst of [true, false]) {
          const plan = await planned(seen)
          // Uses the plan as it was first opened in either order, so Petr's save doesn't know what
          // the office has done.
          const finishing = () => edit(petr!, plan, { ...done, ...his })
          if (!isOfficeFirst) await finishing()
          // The change is worked out on top of the addition, or it would undo it: other diesel
          // after the tank gives 9 l from that tank, whereas from the bare plan it would bring
          // back '-1'.
          const changes = { ...first, ...how[change]!({ ...plan, ...first }) }
          // who is told that the plan is done says once more what holds for the work all the same
          await edit(jana!, plan, changes).catch((refusal: { error: string }) => {
            // Any other refusal fails here, so an unexpected conflict can't pass for the plan
            // being done.
            expect(refusal.error).toBe('activity.carried_out')
            return edit(jana!, plan, first)
          })
          if (isOfficeFirst) await finishing()
          // Equal outcomes could both be wrong, so kind, machine and implements are also compared
          // with what he said or, failing that, saw.
          expect(await stored(plan._id)).toMatchObject({
            ...only({ ...seen, ...done, ...his }, ['activity_type', 'machine_id', 'implements']),
          })
          outcomes.push(outcomeOf(plan))
        }
        // The two names are there so that a failure shows which pair it was.
        expect([added, told, outcomes[0]]).toEqual([added, told, outcomes[1]])
      }
  },
)

test('whoever has done all fields of a plan has done them, though the office takes one off, whoever is heard first', async () => {
  for (const isOfficeFirst of [true, false]) {
    const plan = await planned(more)
    // Heard second, the office may be refused, and that is all right: what counts is the land in
    // the stored work.
    const office = () => edit(jana!, plan, { land_areas: more.land_areas.slice(0, 1) }).catch(() => undefined)
    const saves = [office, () => edit(petr!, plan, done)]
    for (const save of isOfficeFirst ? saves : saves.reverse()) await save()
    expect(await stored(plan._id)).toMatchObject({ ...done, ...more })
  }
})

// His lines come first and the office's new ones after them, while a line that both took from the
// plan stands once. In the last row he has replaced the plan's note and the office has emptied it,
// so his stays.
test.each<[string, seen: string, his: Partial<Activity>[], office: string, note: string]>([
  ['as he finishes it', '', [{ ...done, note: 'kameny' }], 'do 25 cm', 'kameny\ndo 25 cm'],
  ['once it is done', '', [done, { note: 'kameny' }], 'do 25 cm', 'kameny\ndo 25 cm'],
  ['and corrects it', '', [{ ...done, note: 'kámen' }, { note: 'kameny' }], 'do 25 cm', 'kameny\ndo 25 cm'],
  ['below that of the plan', 'zdola', [{ ...done, note: 'zdola\nmokro' }], 'zdola\n25 cm', 'zdola\nmokro\n25 cm'],
  ['in place of that of the plan', 'zdola', [{ ...done, note: 'mokro' }], '', 'mokro'],
])(
  'whoever has done a plan writes a note %s, and the office another: both stand, in whatever order',
  async (...row) => {
    const [, seen, his, note, both] = row
    // Puts the office's save before, between and after his: two orders where he saves once, three
    // where he saves twice.
    for (const officeAt of [...his.keys(), his.length]) {
      const plan = await planned({ note: seen, ...more })
      // His form knows his own earlier saves but not the office's, so a later correction starts
      // from the note that he wrote himself.
      const saves = his.map((values, i) => () => edit(petr!, Object.assign({}, plan, ...his.slice(0, i)), values))
      // a field that is taken off before is done all the same
      const office = officeAt ? { note, price: 500 } : { note, price: 500, land_areas: more.land_areas.slice(0, 1) }
      saves.splice(officeAt, 0, () => edit(jana!, plan, office))
      for (const save of saves) await save()
      expect(await stored(plan._id)).toMatchObject({ ...done, ...more, note: both })
    }
  },
)

test('whoever has done all fields of a plan is asked about its price alone, whatever the office has made of its land', async () => {
  const plan = await planned(more)
  await edit(jana!, plan, { price: 800, land_areas: more.land_areas.slice(0, 1) })
  // the form that shows what was refused tells the land that he saw once more
  const finishing = edit(petr!, plan, { ...done, price: 700, ...more })
  await expect(finishing).rejects.toMatchObject({ error: 'common.changedMeanwhile', details: { fields: ['price'] } })
  // Only the price is taken over from the refusal. He leaves out his own 700, so the 800 of the
  // office stands, and the land is still the 8 ha that he did.
  expect(await edit(petr!, { ...plan, price: 800 }, { ...done, ...more })).toMatchObject({
    ...done,
    ...more,
    price: 800,
  })
})

/**
 * The id of a move isn't known beforehand; that there is one shows that something was booked.
 */
const booked = { item_move_id: expect.any(String) as string }
// The price goes with the land: 800 for 8 ha leaves 400 for the 4 ha that he saw and did. In the
// rows with a store or a tank he still sends '-1' from his older form, which must not undo the
// office's choice.
test.each<[string, seen: object, office: object, his: object, work: object]>([
  ['the price', {}, { price: 500 }, used({ dose: 90 }), { price: 500, ...used({ dose: 90 }) }],
  ['the price of more land', { price: 500 }, { price: 800, ...more }, {}, { price: 400 }],
  ['the store', {}, used({ store_item_id: '0' }), used({ dose: 90 }), { inputs: [{ dose: 90, ...booked }] }],
  [
    'the tank',
    { fuel: { unit: 'l', store_item_id: '-1' } },
    { fuel: { unit: 'l', store_item_id: '0' } },
    { fuel: { unit: 'l', store_item_id: '-1', consumed: 9 } },
    { fuel: { consumed: 9, ...booked } },
  ],
  ['the dose', used({ dose: undefined }), used({ dose: 150 }), {}, used({ dose: 150 })],
  ['the diesel', {}, { fuel: { consumed: 9, unit: 'l' } }, {}, { fuel: { consumed: 9, unit: 'l' } }],
  [
    'a reason',
    {},
    used({ protection: { reason: 'padlí' } }),
    used({ dose: 90 }),
    used({ dose: 90, protection: { reason: 'padlí' } }),
  ],
])('what the office alone has said of a plan stands in its work, whoever is heard first: %s', async (...row) => {
  const [, seen, office, his, work] = row
  for (const isOfficeFirst of [true, false]) {
    const plan = await planned(seen)
    const saves = [() => edit(jana!, plan, office), () => edit(petr!, plan, { ...done, ...his })]
    for (const save of isOfficeFirst ? saves : saves.reverse()) await save()
    expect(await stored(plan._id)).toMatchObject({ ...done, ...work })
  }
})

// The office's form was opened before the plan was done. A dose equal to the one that was used
// changes nothing, and a note doesn't touch what was done, so neither is refused.
test.each<[string, (plan: Activity) => Partial<Activity>]>([
  ['the dose that it had', plan => dosed(plan, 100)],
  ['a note', () => ({ note: 'až po dešti' })],
])('a plan gets %s once somebody has finished it, and nobody is asked', async (_, change) => {
  const plan = await planned()
  await edit(petr!, plan, done)
  expect(await edit(jana!, plan, change(plan))).toMatchObject({ ...done, inputs: [{ dose: 100 }] })
})

const told = {
  ...done,
  machine_id: 'zetor',
  fuel: { consumed: 2, unit: 'l/ha' },
  ...dosed({ inputs: [urea] } as never, 90),
}
/**
 * Exactly the hours of the plan, as they stand when somebody confirms it without telling any.
 */
const ticked = { done: true, from_date: PLANNED, to_date: new Date(2026, 4, 4, 15) }
// Jana saves first, Petr second from the same plan; the last column has the fields of his refusal,
// if there is one. A single moment at midnight or before the plan begins counts as no hours told,
// but 8 o'clock lies within the plan and contradicts her times.
test.each<[string, theirs: Partial<Activity>, mine: Partial<Activity>, fields?: string[]]>([
  ['has only ticked it off', told, ticked],
  ['has ticked it off and named no hours', told, { ...ticked, from_date: day4, to_date: day4 }],
  ['has ticked it off ahead of its hour', told, { ...ticked, from_date: dawn, to_date: dawn }],
  ['has told when it began', told, { ...ticked, from_date: began, to_date: began }, ['done', 'from_date', 'to_date']],
  ['has ticked it off, and the form has proposed a tank', told, { ...ticked, fuel: { store_item_id: '-1' } }],
  ['has ticked it off, and stands in the form as its driver', told, { ...ticked, driver_id: 'petr' }],
  ['has ticked it off, and names both as his helpers', told, { ...ticked, driver_id: 'petr', coworkers: ['both'] }],
  ['has told it all, after a colleague who has ticked it off', ticked, told],
  ['has told another time', told, { ...done, to_date: new Date(2026, 4, 4, 10) }, ['done', 'from_date', 'to_date']],
  ['has told another machine', told, { ...ticked, machine_id: 'fendt' }, ['machine_id']],
])('of a plan that two have finished what one has told stands where the other %s', async (_, theirs, mine, fields) => {
  // Taken out so that the new plan has neither machine nor product, and what the work holds of
  // them can only come from those who finished it.
  const { machine_id: __, inputs: ___, ...bare } = await planned()
  const assignees = [jana, petr].map(who => who!.userId)
  const plan = await jana!.call<Activity>(submit, { ...bare, _id: undefined, inputs: [], assignees })
  // The names in the table become ids here; 'both' stands for Jana and Karel.
  if (mine.driver_id) mine = { ...mine, driver_id: petr!.userId! }
  if (mine.coworkers) mine = { ...mine, coworkers: [jana!.userId!, karel!.userId!] }
  await edit(jana!, plan, theirs)
  const finishing = edit(petr!, plan, mine)
  if (fields) await expect(finishing).rejects.toMatchObject({ error: 'common.changedMeanwhile', details: { fields } })
  else await finishing
  const { fuel, inputs, ...others } = told
  const now = await stored(plan._id)
  // Holds in the refused rows too, where nothing of the second save may be stored. Jana stays the
  // driver even where she only ticked it off and Petr told the rest.
  expect(now).toMatchObject({ ...others, fuel, inputs: [{ dose: inputs![0]!.dose }], driver_id: jana!.userId })
  // Petr, who names himself as driver, becomes a helper because Jana already drives. Of the
  // helpers he names just Karel is added, as she would otherwise be in the work twice.
  const helpers = [...(mine.coworkers ? [karel!.userId] : []), ...(mine.driver_id ? [petr!.userId] : [])]
  expect(now.coworkers ?? []).toEqual(helpers)
})

// Without a list of fields the confirming goes through: a note and a price aren't part of what
// somebody vouches for.
test.each<[string, Partial<Activity>, string[] | undefined]>([
  ['the dose', dosed({ inputs: [urea] } as never, 160), ['inputs']],
  ['the hectares', { land_areas: [{ land_area_id: 'luh', covered_area: 3 }] }, ['land_areas']],
  ['who drove, and the diesel', { driver_id: 'petr', fuel: { consumed: 9, unit: 'l' } }, ['driver_id', 'fuel']],
  ['a note and the price', { note: 'večer', price: 500 }, undefined],
])(
  'whoever confirms a work doesn’t vouch for what he hasn’t seen: a colleague has changed %s',
  async (_, theirs, fields) => {
    const work = await fertilised()
    if (theirs.driver_id) theirs = { ...theirs, driver_id: petr!.userId! }
    await edit(petr!, work, theirs)
    // Sends along what the given state of the work showed, so the same call serves for the
    // outdated and the current one.
    const confirm = (seen: Activity) =>
      jana!.call('Kelmora_Activities_ChangeUserConfirmation', { ids: work._id, value: true, before: seenInWork(seen) })
    const confirming = confirm(work)
    if (fields) {
      await expect(confirming).rejects.toMatchObject({
        error: 'common.changedMeanwhile',
        details: { who: 'petr', fields },
      })
      expect((await stored(work._id)).user_confirmed).toBeFalsy()
      // Read again, the work shows the colleague's change, and confirming it now covers that too.
      await confirm(await stored(work._id))
    } else await confirming
    expect(await stored(work._id)).toMatchObject({ user_confirmed: true })
  },
)
