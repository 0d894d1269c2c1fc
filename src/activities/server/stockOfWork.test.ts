/*
 * Books works, cards and moves through the server's own calls and checks what is left on the store
 * cards afterwards. Cards are made first, then works or bookings are sent one after another, as
 * their order of arrival is often what is tested. One server, one user and one store serve the
 * whole run, and nothing is cleared between tests. So tests keep apart by fresh cards and
 * machines, by fields named after the case, or by comparing the stock before and after. The
 * imports without names are needed for their side effects.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import '../../stores/server/index.ts'
import { addDays, dayOf } from '../../core/data/dates.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { randomId } from '../../platform/data.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import type { CropCards, Filling } from '../data/questions.ts'
import type { StoreItem } from '../../stores/data/storeItems.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let store_id: string
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  store_id = await jana.call('Orvana_Stores_SubmitStore', { name: 'Sklad', theme: { color: '#FFFFFF', dark: false } })
})
afterAll(() => server.close())

/**
 * The given fields are spread last, so a test can replace the defaults. What comes back is the id
 * of the card, which the tests use as store_item_id.
 */
const addCard = (card: object) =>
  jana.call<string>('Orvana_StoreItems_SubmitStoreItem', { store_id, name: 'Karta', type: 'crop', unit: 't', ...card })
/**
 * Direction 1 brings goods in and -1 takes them out. Without more, 5 units are booked for now.
 */
const book = (store_item_id: string, direction: 1 | -1, more: object) =>
  jana.call('Orvana_ItemMoves_SubmitItemMove', { store_item_id, direction, amount: 5, date: new Date(), ...more })
/**
 * Spreading is shallow: a test that gives land_areas replaces the whole list. Without it a work
 * covers 2 ha of the field "pole", so rates per hectare are doubled in the stock.
 */
const work = (activity: object) =>
  jana.call('Kelmora_Activities_SubmitActivity', {
    from_date: new Date(),
    to_date: new Date(),
    done: true,
    land_areas: [{ land_area_id: 'pole', covered_area: 2 }],
    ...activity,
  })

test('seed is what was bought, has been sown before or is called so, and a harvest goes to any other card', async () => {
  const [grain, bought, sown, units, named] = [
    await addCard({ crop_id: '105', opening_amount: 40 }),
    await addCard({ crop_id: '105' }),
    await addCard({ crop_id: '96', opening_amount: 3, opening_date: new Date() }),
    await addCard({ crop_id: '260', unit: 'VJ' }),
    await addCard({ crop_id: '5', name: 'Osivo ječmene', opening_amount: 3 }),
  ]
  // This harvest is what keeps the grain card out of both seed lists below; an opening amount
  // alone wouldn't.
  await book(grain, 1, { type: 'harvest' })
  await book(grain, -1, { type: 'use' })
  await book(bought, 1, { type: 'buy' })
  // the stock was counted later than it was sown from
  const before = new Date(Date.now() - 9 * 86_400_000)
  // The sowing is dated nine days back, while the card was opened just now. The card has to count
  // as sown although the work lies before its opening date.
  const seed = { id: 'a', input_type: 'crop', input_id: '96', dose: 200, dose_unit: 'kg/ha', store_item_id: sown }
  await work({ activity_type: 'planting', from_date: before, to_date: before, inputs: [seed] })
  const cards = () => jana.call<CropCards>('Orvana_Activities_GetCropCards')
  // The answer has other fields besides these, hence toMatchObject. The two lists must still agree
  // in length and order.
  expect(await cards()).toMatchObject({ seed: [bought, sown, units, named], seedAlone: [bought, sown, units, named] })
  // Harvest on a card that was sown from takes it off seedAlone, which leaves out cards that take
  // a harvest.
  await book(sown, 1, { type: 'harvest' })
  expect((await cards()).seedAlone).toEqual([bought, units, named])

  // a harvest for which no card was chosen isn't poured on the seed either
  await jana.call('Orvana_StoreItems_DeleteStoreItem', { _id: grain })
  // With the grain card deleted, the bought seed is the one card left for crop 105. Store "0" asks
  // for a new card, so 6 t/ha on 2 ha gives 12 t under the crop's name, and the seed keeps its 5
  // t.
  const activity_data = { yield: 6, yield_unit: 't/ha', store_item_id: '0', crop_id: '105', crop_name: 'Pšenice' }
  await work({ activity_type: 'harvesting', activity_data })
  const ofWheat = (await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})).filter(
    ({ crop_id }) => crop_id === '105',
  )
  expect(ofWheat.map(({ name, current_amount }) => [name, current_amount])).toEqual([
    ['Karta', 5],
    ['Pšenice', 12],
  ])
})

test('a machine that was filled up from the tank around the day of a work is known', async () => {
  const tank = await addCard({ type: 'fuel', fuel: 'diesel', unit: 'l' })
  const [zetor, fendt] = asUser(jana.userId, () =>
    ['Zetor', 'Fendt'].map(name => Machines.insert({ name } as never)),
  ) as [string, string]
  // There is no zone in the string, so it is read as local time, for the bookings and the expected
  // days alike.
  const at = (day: string) => new Date(`2026-${day}T10:00:00`)
  for (const day of ['06-01', '08-03', '08-20']) await book(tank, -1, { machine_id: zetor, date: at(day) })
  // Fuel that goes into the tank is no filling. Were the direction ignored, 08-09 would be the
  // nearest day to 08-10 below.
  await book(tank, 1, { machine_id: zetor, date: at('08-09') })
  // what a work took from the tank is no filling
  const fuel = { consumed: 20, unit: 'l', store_item_id: tank }
  // The move booked for this work carries its activity_id, and fillings are looked up with none.
  // That is why the Fendt has no filling even on the very day.
  await work({ activity_type: 'tilling', machine_id: fendt, from_date: at('08-10'), to_date: at('08-10'), fuel })
  const near = (machine_id: string, day: string) =>
    jana.call('Orvana_Activities_GetFillingNear', { machine_id, day: at(day) })
  // 08-03 is 7 days away and 08-20 is 10, so the nearer one is given.
  expect(await near(zetor, '08-10')).toEqual(at('08-03'))
  // A filling after the day counts as well: 08-03 is 14 days later, 06-01 already 49 days earlier.
  expect(await near(zetor, '07-20')).toEqual(at('08-03'))
  // The last filling was 126 days before, which is too far to be near.
  expect(await near(zetor, '12-24')).toBeUndefined()
  expect(await near(fendt, '08-10')).toBeUndefined()
})

// Old fillings are kept just for machines whose older works took their fuel from no store; for the
// others the recent ones are enough.
test('a phone keeps the fillings near its latest works, however long ago these were done', async () => {
  const tank = await addCard({ type: 'fuel', fuel: 'diesel', unit: 'l' })
  const [tractor, other] = asUser(jana.userId, () =>
    ['Zetor', 'Fendt'].map(name => Machines.insert({ name } as never)),
  ) as [string, string]
  const daysAgo = (days: number) => addDays(new Date(), -days)
  // The filling 305 days ago lies 5 days before the tractor's work and is kept. The one 500 days
  // ago is near no work.
  for (const days of [500, 305]) await book(tank, -1, { machine_id: tractor, date: daysAgo(days) })
  // The other machine was filled up on the same old day, but has no work then, so just its filling
  // of 5 days ago remains.
  for (const days of [305, 5]) await book(tank, -1, { machine_id: other, date: daysAgo(days) })
  const fuel = { consumed: 20, unit: 'l', store_item_id: '-1' }
  const day = { from_date: daysAgo(300), to_date: daysAgo(300) }
  await work({ activity_type: 'tilling', machine_id: tractor, ...day, fuel })
  // The limit of 150 counts the works that are looked through, not the fillings that come back.
  const kept = await jana.call<Filling[]>('Orvana_Activities_GetLatestFillings', 150)
  // Days are compared instead of moments, because daysAgo reads the clock anew at each call.
  const daysOf = (id: string) => kept.flatMap(({ machine_id, date }) => (machine_id === id ? dayOf(date) : []))
  expect([tractor, other].map(daysOf)).toEqual([[dayOf(daysAgo(305))], [dayOf(daysAgo(5))]])
})

test('a crop that one work has taken into a store is known to the work that carries it, and the other way round', async () => {
  const barley = await addCard({ crop_id: '5' })
  // Same crop as the barley card, but the name marks it as straw, and straw cards are left out of
  // the search.
  const straw = await addCard({ crop_id: '5', name: 'Sláma ječná' })
  const at = (day: string) => new Date(`2026-${day}T10:00:00`)
  // A carting tells an amount and a harvest a yield, here both in whole tonnes. The last argument
  // overrides the fields of the work itself, not of its activity_data.
  const store = (activity_type: string, field: string, day: string, store_item_id: string, more: object = {}) =>
    work({
      activity_type,
      from_date: at(day),
      to_date: at(day),
      land_areas: [{ land_area_id: field, covered_area: 8 }],
      activity_data:
        activity_type === 'moving'
          ? { amount: 52.4, unit: 't', store_item_id }
          : { yield: 52.4, yield_unit: 't', store_item_id },
      ...more,
    })
  await store('harvesting', 'horka', '07-20', barley)
  // Store "-1" means that nothing is stored, so this harvest can't be the one that is found.
  await store('harvesting', 'luka', '07-20', '-1')
  await store('harvesting', 'plan', '07-20', barley, { planned: true, done: false })
  await store('moving', 'dolina', '07-22', barley)
  await store('moving', 'slama', '07-22', straw)
  const stored = (activity_type: string, fieldIds: string[], day = '07-20') =>
    jana.call('Orvana_Activities_GetStoredCrop', { activity_type, fieldIds, day: at(day) })
  // One matching field is enough: luka has nothing in store, but horka has. The day in the answer
  // is that of the harvest, not the one asked for.
  expect(await stored('moving', ['luka', 'horka'], '07-24')).toEqual({ day: at('07-20'), card: barley })
  // A harvest asked about on 07-20 finds the carting of 07-22, so the other work may also be the
  // later one.
  expect(await stored('harvesting', ['dolina'])).toEqual({ day: at('07-22'), card: barley })
  // In turn: a harvest doesn't find its own kind, 10-01 is 73 days off, luka was stored nowhere,
  // plan isn't done, slama went to a straw card, and tilling brings no crop. Where the day is left
  // out, the default of 07-20 applies.
  for (const [type, field, day] of [
    ['harvesting', 'horka'],
    ['moving', 'horka', '10-01'],
    ['moving', 'luka'],
    ['moving', 'plan'],
    ['harvesting', 'slama'],
    ['tilling', 'horka'],
  ] as const)
    expect([type, field, await stored(type, [field], day)]).toEqual([type, field, undefined])
})

// Both forms propose the usual store, so the same crop could be booked twice. A store that was
// merely filled in gives way to what is there already; one that somebody has chosen is respected.
describe('of two works that were written down without a signal, the later one to arrive', () => {
  const day = new Date('2026-08-02T10:00:00')
  const filledIn = { store_filled_in: true }
  // False differs from a missing mark: false is a store chosen without a signal, and no mark at
  // all is a plain choice.
  const untold = { store_filled_in: false }
  // Harvest and carting tell the same crop in two ways: 6 t/ha on 14.6 ha is 87.6 t, just what the
  // carting brings. The data come last and can replace even the store.
  const works = (field: string, card: string) => {
    const land = { from_date: day, to_date: day, land_areas: [{ land_area_id: field, covered_area: 14.6 }] }
    return (activity_type: string, data: object = filledIn) => ({
      ...land,
      activity_type,
      activity_data: {
        ...(activity_type === 'moving' ? { amount: 87.6, unit: 't' } : { yield: 6, yield_unit: 't/ha' }),
        store_item_id: card,
        ...data,
      },
    })
  }
  const amountOn = async (card: string) =>
    (await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})).find(({ _id }) => _id === card)!
      .current_amount

  // Read the amounts as sums: 87.6 is the crop booked once, 175.2 twice, 100 is 87.6 + 12.4, and
  // 90 is 87.6 + 2.4. The name "karta" differs from the card's "Karta" in its first letter alone
  // and is still the same goods.
  test.each([
    ['brings nothing more, after the harvest', ['harvesting'], ['moving'], 87.6],
    ['brings nothing more, after the carting', ['moving'], ['harvesting'], 87.6],
    ['brings it where somebody has chosen the store', ['harvesting'], ['moving', {}], 175.2],
    ['brings it alone where somebody without a signal has chosen the store', ['harvesting'], ['moving', untold], 87.6],
    ['brings nothing more after such a choice', ['moving', untold], ['harvesting'], 87.6],
    ['leaves a store that a colleague has chosen too', ['harvesting', {}], ['moving', untold], 175.2],
    ['leaves the rest of the harvest where it is', ['harvesting'], ['moving', { ...untold, amount: 12.4 }], 100],
    [
      'brings what has a name of its own',
      ['harvesting'],
      ['moving', { ...filledIn, product_name: 'Zadina', amount: 2.4 }],
      90,
    ],
    ['brings hay by the name of its card', ['harvesting'], ['moving', { ...filledIn, product_name: 'karta' }], 87.6],
    ['brings more of the same harvest', ['harvesting'], ['harvesting'], 175.2],
    ['brings what the other has left out', ['harvesting', { store_item_id: '-1' }], ['moving'], 87.6],
    ['brings it where the other is only planned', ['harvesting', {}, { done: false }], ['moving'], 87.6],
  ] as const)('%s', async (name, [first, firstData, more], [second, secondData], amount) => {
    const card = await addCard({ crop_id: '105' })
    // The title of the case serves as the field, so works of other cases can't be taken for the
    // other half of this one.
    const of = works(name, card)
    // The third entry of a tuple is spread over the work itself, which is how a harvest becomes a
    // plan with done: false.
    await work({ ...of(first, firstData), ...more })
    await work(of(second, secondData))
    expect(await amountOn(card)).toBe(amount)
  })

  test('brings the rest of a harvest where somebody without a signal has chosen the store for each load', async () => {
    const card = await addCard({ crop_id: '105' })
    const of = works('loads', card)
    await work(of('harvesting'))
    // The loads add up to the harvest: 30 + 30 + 27.6 = 87.6. By then the chosen loads hold the
    // stock, and the harvest that was filled in mustn't count on top.
    for (const amount of [30, 30, 27.6]) await work(of('moving', { ...untold, amount }))
    expect(await amountOn(card)).toBe(87.6)
  })

  test('brings nothing where both forms have asked for a new card', async () => {
    const of = works('new card', '0')
    const oats = { ...filledIn, crop_id: '7', crop_name: 'Oves' }
    await work(of('moving', oats))
    await work(of('harvesting', oats))
    const cards = await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
    // Each card of crop 7 gives one entry, so a second card would fail this even if it were empty.
    // Tests that make cards of crop 7 have to come after this one.
    expect(cards.flatMap(card => (card.crop_id === '7' ? card.current_amount : []))).toEqual([87.6])
  })

  // Grass and hay have different names and ask for new cards, so no shared card tells that they
  // are one crop.
  const grass = { yield: 21.2, yield_unit: 't', store_item_id: '0', crop_id: '9', crop_name: 'Travní směs do sucha' }
  const hay = { amount: 21.2, unit: 't', store_item_id: '0', product_name: 'Seno' }
  // The stored number is what the stock grows by. With 9 t of hay both stay: 21.2 + 9 = 30.2. For
  // crop 321, 20.4 t of hay passes for the whole harvest. In the last row 10 + 21.2 + 21.2 makes
  // 52.4.
  test.each<[string, first: object, second: object, stored: number, before?: object]>([
    ['brings no more, though it names the only harvest otherwise', grass, hay, 21.2],
    ['brings no more as the harvest either', hay, grass, 21.2],
    ['brings its goods where somebody without a signal has chosen the store', grass, { ...hay, ...untold }, 21.2],
    ['brings no more after such a choice either', { ...hay, ...untold }, grass, 21.2],
    ['brings what is less than the harvest, as straw', grass, { ...hay, amount: 9 }, 30.2],
    [
      'brings no more where it was weighed, and the harvest estimated',
      { ...grass, crop_id: '321' },
      { ...hay, amount: 20.4 },
      21.2,
    ],
    ['brings its own where something else was harvested there', grass, hay, 52.4, { ...grass, yield: 10 }],
  ])('%s', async (name, first, second, stored, before) => {
    // The kind of work follows from whether a yield is told. From works just the day and the field
    // are used, as activity_data is replaced as a whole.
    const store = (activity_data: object) => {
      const activity_type = 'yield' in activity_data ? 'harvesting' : 'moving'
      return work({ ...works(name, '0')(activity_type), activity_data: { ...filledIn, ...activity_data } })
    }
    const amount = async () =>
      (await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})).reduce(
        (sum, card) => sum + (['Travní směs do sucha', 'Seno'].includes(card.name!) ? card.current_amount! : 0),
        0,
      )
    // Cards called after the grass and the hay outlive a case, so just the growth since here is
    // compared.
    const had = await amount()
    for (const data of [...(before ? [before] : []), first, second]) await store(data)
    expect((await amount()) - had).toBeCloseTo(stored)
  })

  const typed = (product_name: string) => ({ ...filledIn, store_item_id: '0', product_name })
  // The harvest is 10 t throughout. In the first row whichever comes first stays, 9.2 or 10; a
  // chosen card holds its 9.2 in either order; straw is added to the grain, 9.2 + 10 = 19.2.
  test.each<[string, crop_id: string, carted: object, afterCarting: number, afterHarvest: number]>([
    ['hay once that one has typed a name for', '321', { ...typed('Otava'), amount: 9.2 }, 9.2, 10],
    ['hay once that one has chosen a card for', '321', { ...untold, amount: 9.2 }, 9.2, 9.2],
    ['grain once that one has typed a name for', '7', { ...typed('Zrno'), amount: 10 }, 10, 10],
    ['straw beside the grain', '7', { ...typed('Sláma'), amount: 9.2 }, 19.2, 19.2],
  ])('brings %s, while the other has its card, whichever is heard first', async (name, crop_id, data, ...stored) => {
    // A typed name opens a card whose id the test doesn't know, so the sum runs over the whole
    // store.
    const amount = async () =>
      (await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})).reduce(
        (sum, card) => sum + (card.current_amount ?? 0),
        0,
      )
    for (const [i, first] of ['moving', 'harvesting'].entries()) {
      // Both orders run in one test, so the order is part of the field's name; otherwise the
      // second round would meet the works of the first.
      const field = `${name}, ${first}`
      const [own, chosen] = [await addCard({ crop_id }), await addCard({ name: field })]
      // The chosen card goes in here, but typed data replace it with "0", a new card under the
      // typed name.
      const carted = works(field, chosen)('moving', data)
      const harvested = works(field, own)('harvesting', { ...filledIn, yield: 10, yield_unit: 't' })
      const had = await amount()
      // Round 0 sends the carting first and is held against afterCarting, round 1 the harvest
      // first and against afterHarvest.
      for (const one of i ? [harvested, carted] : [carted, harvested]) await work(one)
      expect((await amount()) - had).toBeCloseTo(stored[i]!)
    }
  })

  test.each(['harvesting', 'moving'])(
    'leaves the grain beside straw whose card names the same crop, after the %s',
    async first => {
      const crop_id = '105'
      // The crop id is the same on both cards, so just the name of the second tells that its 60 t
      // are something else than the grain.
      const [grain, straw] = [await addCard({ crop_id }), await addCard({ crop_id, name: 'Sláma pšeničná' })]
      const field = `straw of ${first}`
      const both = [works(field, grain)('harvesting'), works(field, straw)('moving', { ...untold, amount: 60 })]
      for (const one of first === 'moving' ? both.reverse() : both) await work(one)
      expect([await amountOn(grain), await amountOn(straw)]).toEqual([87.6, 60])
    },
  )

  test('brings nothing once it is corrected either, and nobody is asked whose change holds', async () => {
    const card = await addCard({ crop_id: '105' })
    const of = works('corrected', card)
    await work(of('harvesting'))
    const carted = of('moving')
    const { _id } = (await work(carted)) as { _id: string }
    const activity_data = { ...carted.activity_data, amount: 90 }
    // This is what the phone had sent, not what the server made of it. The difference in the store
    // mustn't be taken for a colleague's change, or the call would be refused.
    const before = { activity_data: carted.activity_data }
    await jana.call('Kelmora_Activities_SubmitActivity', { _id, activity_data, before, opened: { ...carted, _id } })
    expect(await amountOn(card)).toBe(87.6)
  })

  test('brings nothing once its plan is done', async () => {
    const card = await addCard({ crop_id: '105' })
    const of = works('planned', card)
    // A plan books nothing, so the harvest that follows fills the card. The check has to run again
    // when the plan is done, not just when it is first written.
    const { _id } = (await work({ ...of('moving'), done: false })) as { _id: string }
    await work(of('harvesting'))
    await jana.call('Kelmora_Activities_SubmitActivity', { _id, done: true, before: { done: false } })
    expect(await amountOn(card)).toBe(87.6)
  })

  test('brings nothing either where straw was stored since', async () => {
    const [grain, straw] = [await addCard({ crop_id: '105' }), await addCard({ name: 'Sláma' })]
    await work(works('straw', grain)('harvesting'))
    const later = new Date('2026-08-05T10:00:00')
    // Three days later the same field gives straw. The carting of grain must still find the
    // earlier harvest behind it.
    await work({ ...works('straw', straw)('harvesting'), from_date: later, to_date: later })
    await work(works('straw', grain)('moving'))
    expect(await amountOn(grain)).toBe(87.6)
  })

  // The form sends the data whole and without the mark; the change for many sends nothing but the
  // new store. Either has to count as somebody's choice.
  test.each([
    ['in the form', 'Kelmora_Activities_SubmitActivity', true],
    ['for many', 'Kelmora_Activities_UpdateActivity', false],
  ])('brings it to the card that somebody has chosen for its plan %s', async (_, method, isForm) => {
    const [usual, chosen] = [await addCard({ crop_id: '105' }), await addCard({ crop_id: '105' })]
    const of = works(method, usual)
    await work(of('harvesting'))
    const plan = { ...of('moving'), done: false }
    const { _id } = (await work(plan)) as { _id: string }
    const data = { ...plan.activity_data, store_item_id: chosen, store_filled_in: undefined }
    // The phone still has the usual store both before and now, so it has changed just the amount,
    // from 87.6 to 90. The chosen card must survive that and get the 90 t.
    const before = { activity_data: plan.activity_data }
    await jana.call(
      method,
      isForm ? { _id, activity_data: data, before } : { id: _id, torso: { activity_data: { store_item_id: chosen } } },
    )
    // a phone that knows nothing of that tells another amount
    const activity_data = { ...plan.activity_data, amount: 90 }
    const finishing = { _id, done: true, activity_data, before: { done: false, ...before }, opened: { ...plan, _id } }
    await jana.call('Kelmora_Activities_SubmitActivity', finishing)
    expect(await amountOn(chosen)).toBe(90)
  })

  test('brings nothing without a question where somebody has chosen that for its plan', async () => {
    const card = await addCard({ crop_id: '105' })
    const plan = { ...works('none', card)('harvesting'), done: false }
    const { _id } = (await work(plan)) as { _id: string }
    const before = { activity_data: plan.activity_data }
    // Builds on the plan as first written, so a later call knows nothing of an earlier one. What
    // is given in more can replace before.
    const tell = (data: object, more: object = {}) => {
      const activity_data = { ...plan.activity_data, ...data }
      return jana.call('Kelmora_Activities_SubmitActivity', { _id, activity_data, before, ...more })
    }
    await tell({ store_item_id: '-1', store_filled_in: undefined })
    const finished = { done: true, before: { done: false, ...before }, opened: { ...plan, _id } }
    await tell({ yield: 7 }, finished)
    // A yield of 7 t/ha on 14.6 ha would be 102.2 t if the proposed store came back with the
    // finished plan.
    expect(await amountOn(card)).toBe(0)
  })

  test('brings its crop also where it was taken for the other kind of work before', async () => {
    const card = await addCard({ crop_id: '105' })
    const of = works('mistaken', card)
    const { _id } = (await work(of('harvesting'))) as { _id: string }
    // The 87.6 t on the card come from this very work, as a harvest. Were they taken for somebody
    // else's, the work would store nothing once it is a carting.
    await jana.call('Kelmora_Activities_SubmitActivity', { _id, ...of('moving'), before: {} })
    expect(await amountOn(card)).toBe(87.6)
  })

  // From 1000 l a filling of 150 leaves 850. The work burns 8 l/ha on 14.6 ha, 116.8 l, and leaves
  // 733.2 where it is taken from the tank as well.
  test.each([
    ['takes nothing of what the machine was filled up with', filledIn, 850],
    ['takes it from the tank that somebody has chosen', {}, 733.2],
    ['is a filling, and the other takes nothing of it', filledIn, 850, 60],
    ['is a filling, and the other takes from the tank that somebody has chosen', {}, 733.2, 60],
    ['is a filling that was written down after the other had arrived', filledIn, 733.2, -60],
  ])('%s', async (_, mark, left, secondsOnTheWay?: number) => {
    const tank = await addCard({
      type: 'fuel',
      fuel: 'diesel',
      unit: 'l',
      opening_amount: 1000,
      opening_date: new Date('2026-03-01'),
    })
    // A new machine for each case, so that fillings of the other cases aren't near its work.
    const machine_id = asUser(jana.userId, () => Machines.insert({ name: 'Fendt' } as never))
    if (!secondsOnTheWay) await book(tank, -1, { machine_id, date: day, amount: 150 })
    const fuel = { consumed: 8, unit: 'l/ha', store_item_id: tank, ...mark }
    const tilled = {
      from_date: day,
      to_date: day,
      land_areas: [{ land_area_id: 'pole', covered_area: 14.6 }],
      machine_id,
    }
    const { _id } = (await work({ activity_type: 'tilling', ...tilled, fuel })) as { _id: string }
    if (secondsOnTheWay) {
      // The first eight hex digits of an id tell the second it was made. With 60 the filling was
      // written a minute ago, before the work, and arrives after it; with -60 it is dated after
      // the work, whose fuel then stays booked.
      const written = Math.floor(Date.now() / 1000 - secondsOnTheWay).toString(16)
      const filling = { store_item_id: tank, direction: -1 as const, machine_id, date: day, amount: 150 }
      asUser(jana.userId, () => ItemMoves.insert({ _id: written + randomId().slice(8), ...filling } as never))
    }
    expect(await amountOn(tank)).toBeCloseTo(left)
    // the same told on its card
    await jana.call('Kelmora_Activities_SubmitFuel', { _id, consumed: 8, unit: 'l/ha', store_item_id: tank, ...mark })
    expect(await amountOn(tank)).toBeCloseTo(left)
  })

  test.each([
    ['a plan whose tank a colleague has chosen since', 'is asked about', false, true],
    ['a plan whose tank a form has filled in', 'is stored', false, false],
    ['a work that takes nothing, as its machine was filled up,', 'is stored', true, false],
  ])('another amount of diesel on the card of %s %s', async (_, __, done, isChosen) => {
    const [usual, chosen] = [
      await addCard({ type: 'fuel', fuel: 'diesel', unit: 'l' }),
      await addCard({ type: 'fuel', fuel: 'diesel', unit: 'l' }),
    ]
    const machine_id = asUser(jana.userId, () => Machines.insert({ name: 'Fendt' } as never))
    // The tank has no opening amount, so this alone brings it to -150.
    await book(usual, -1, { machine_id, date: day, amount: 150 })
    const before = { consumed: 8, unit: 'l/ha', store_item_id: usual, ...filledIn }
    // Day and field are borrowed from works; the crop data are emptied, as tilling stores nothing.
    const tilled = { ...works('pole', usual)('tilling'), activity_data: undefined, machine_id, fuel: before, done }
    const { _id } = (await work(tilled)) as { _id: string }
    const tell = (fuel: object) => jana.call('Kelmora_Activities_SubmitFuel', { _id, ...fuel })
    if (isChosen) await tell({ ...before, store_item_id: chosen, store_filled_in: undefined })
    // Not awaited here, because in the first case the refusal itself is what is checked.
    const told = tell({ ...before, consumed: 9, before })
    await (isChosen ? expect(told).rejects.toMatchObject({ error: 'common.changedMeanwhile' }) : told)
    // Just the filling has left the usual tank: plans take nothing, and the finished work was
    // turned away from it.
    expect(await amountOn(usual)).toBe(-150)
  })
})
