/*
 * Checks against a running test server that stock follows work. Cards are made and corrected
 * through server calls, while works are mostly inserted and changed directly as the signed-in
 * person; the hooks on Activities then write the moves in the same transaction, so the stock can
 * be read straight afterwards. One server, one person and one store are shared by the tests, which
 * is why they make their own cards, and why those that look at all the cards of an account sign up
 * somebody new. Expected amounts follow from dose, area and unit, except in the random test, which
 * compares the stock with a small model of its own.
 */
import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import { Activities, type ActivityDraft } from '../../../activities/data/activityRecords.ts'
import { Fuel } from '../../../core/data/fuel.ts'
import { round } from '../../../core/data/numbers.ts'
import { CustomObjects } from '../../../definitions/data/customObjects.ts'
import { EagriFertilizersNitro } from '../../../eagri/data/codeLists/fertilizers.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { asUser, transact } from '../../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../../platform/testing.ts'
import type { ItemMove } from '../../data/itemMoves.ts'
import { type StoreItem, StoreItems } from '../../data/storeItems.ts'
import '../../../crops/server/index.ts'
import '../../../reports/server/index.ts'
import '../index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let store: string
// The store has to exist before the first test, because addCard puts its cards into it.
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  store = await jana.call('Orvana_Stores_SubmitStore', { name: 'Sklad', theme: { color: '#FFFFFF', dark: false } })
})
afterAll(() => server.close())

/**
 * Gives the id of the new card. What stands in `more` comes last and wins over the defaults, so a
 * test can ask for a fuel or fertilizer card.
 */
const addCard = (unit: string, more: object = {}) =>
  jana.call<string>('Orvana_StoreItems_SubmitStoreItem', {
    store_id: store,
    name: 'Karta',
    type: 'other',
    unit,
    ...more,
  })
const cards = () => jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
/**
 * Gives undefined, not zero, for a card that is no longer listed; the test of works arriving
 * during a merge relies on the difference.
 */
const left = async (id: string) => (await cards()).find(card => card._id === id)?.current_amount
const movesOf = (store_item_id: string) => jana.call<ItemMove[]>('Orvana_ItemMoves_GetItemMoves', { store_item_id })

const day = new Date('2024-05-02T08:00:00')
/**
 * Field ids come from the position, so land(1, 2) and later land(1, 1) are the same two fields
 * with another area, not new ones.
 */
const land = (...hectares: number[]) => hectares.map((covered_area, i) => ({ land_area_id: `pole${i}`, covered_area }))
const as = <R>(body: () => R) => asUser(jana.userId, body)
/**
 * Inserting into the collection runs the hooks without going through the submit call, so a refusal
 * is thrown at once and can be caught by toThrow.
 */
const add = (work: ActivityDraft) =>
  as(() => Activities.insert({ from_date: day, to_date: day, activity_type: 'spraying', ...work } as never))
/**
 * The values go into a $set, so a dotted path such as 'inputs.0.dose' changes one value and leaves
 * its neighbours alone.
 */
const change = (id: string, values: Record<string, unknown>) => as(() => Activities.change(id, { $set: values }))
/**
 * The id is 'a' unless `more` gives another. Since partsOf names a part by its input's id, tests
 * with several inputs either pass ids or check on purpose that equal ones are told apart.
 */
const input = (store_item_id: string, dose: number, dose_unit = 'kg/ha', more: object = {}) => ({
  id: 'a',
  input_type: 'fertilizer',
  store_item_id,
  dose,
  dose_unit,
  ...more,
})

test('work takes its inputs and its fuel from the stores, and a harvest fills them', async () => {
  const [urea, tank, grain] = [await addCard('t'), await addCard('l'), await addCard('t')]
  const id = add({
    machine_id: 'zetor',
    land_areas: land(1.5, 2.5),
    inputs: [input(urea, 200, 'kg/ha', { item_move_id: 'forged' })],
    fuel: { consumed: 6, unit: 'l/ha', store_item_id: tank },
  })
  add({
    activity_type: 'harvesting',
    land_areas: land(4),
    activity_data: { yield: 7, yield_unit: 't/ha', store_item_id: grain, product_quality: { moisture: 14 } },
  })
  // Over 1.5 + 2.5 = 4 ha, 200 kg/ha are 800 kg, which is 0.8 on a card in tonnes; 6 l/ha are 24
  // l, and the harvest brings 7 × 4 = 28 t.
  expect([await left(urea), await left(tank), await left(grain)]).toEqual([-0.8, -24, 28])
  const [use] = await movesOf(urea)
  expect(use).toMatchObject({
    type: 'use',
    direction: -1,
    amount: 0.8,
    activity_id: id,
    date: day,
    machine_id: 'zetor',
  })
  // The work was saved with a move id that it had made up. Booking has to put the id of the real
  // move in its place, or the work could point at a move that isn't its own.
  expect(Activities.findOne(id)!.inputs![0]!.item_move_id).toBe(use!._id)
  expect(await movesOf(grain)).toMatchObject([{ type: 'harvest', product_quality: { moisture: 14 } }])
  as(() => Activities.remove(id))
  expect([await left(urea), await left(tank)]).toEqual([0, 0])
})

test('what grew on a field is looked for once, however many products a work has used there', async () => {
  const urea = await addCard('t')
  const looked = vi.spyOn(FieldCrops, 'findByLandAreaIdWithGroups')
  add({ land_areas: land(1, 2), inputs: ['a', 'b', 'c'].map(id => input(urea, 100, 'kg/ha', { id })) })
  // Two fields mean two searches. Looking again for each of the three inputs would make six.
  expect(looked).toHaveBeenCalledTimes(2)
  looked.mockRestore()
  expect(await movesOf(urea)).toHaveLength(3)
})

test.each([
  ['all of the field', 25, 10],
  ['as much as the peas have', 10, 10],
  ['half of them', 5, 5],
])('where peas have 10 of 25 ha alone, work on %s has diesel for no more of them', async (_, hectares, expected) => {
  const tank = await addCard('l')
  const day = new Date('2024-05-02T08:00:00')
  const land_area_id = as(() => {
    const id = Fields.insert({ name: 'Na Kopci', size: 25, valid_from: new Date('2023-01-01T00:00:00') })
    const valid = { valid_from: new Date('2024-04-01T00:00:00'), valid_to: new Date('2024-07-31T00:00:00') }
    // The peas stand from April to July, so the work of 2 May falls into their time. They cover 10
    // ha and nothing is sown on the other 15, so the move may name the smaller of the worked area
    // and 10 ha.
    FieldCrops.insert({ land_area_id: id, crop_id: '2', crop_name: 'Hrách', ...valid, covered_area: 10 } as never)
    return id
  })
  const land_areas = [{ land_area_id, covered_area: hectares }]
  const fuel = { consumed: 50, unit: 'l', store_item_id: tank }
  add({ activity_type: 'tilling', from_date: day, to_date: day, land_areas, fuel })
  const [move] = await movesOf(tank)
  expect(move!.crop_areas?.map(area => area.covered_area)).toEqual([expected])
})

test.each([
  ['all of the field', 'tilling', 25, ['Kukuřice 15', 'Hrách 10']],
  ['as much as the peas have', 'tilling', 10, ['Hrách 10']],
  ['as much as the maize has', 'tilling', 15, ['Kukuřice 15']],
  ['of what is grown the ripe part', 'harvesting', 10, ['Hrách 10']],
])('beside peas on 10 of 25 ha of maize, work on %s is told so', async (_, activity_type, hectares, expected) => {
  const tank = await addCard('l')
  const land_area_id = as(() => {
    const valid_from = new Date('2023-01-01T00:00:00')
    const id = Fields.insert({ name: 'Na Pískách', size: 25, valid_from })
    const grow = (crop: object) => FieldCrops.insert({ land_area_id: id, ...crop } as never)
    const sown = new Date('2024-04-01T00:00:00')
    // The maize is given no area of its own, so it has what the peas leave: 25 - 10 = 15 ha. Work
    // on exactly 10 or 15 ha is then taken to be on the crop of that size, and work on 25 ha on
    // both.
    grow({ crop_id: '1', crop_name: 'Kukuřice', valid_from: sown, valid_to: new Date('2024-10-15T00:00:00') })
    const ripe = new Date('2024-07-31T00:00:00')
    grow({ crop_id: '2', crop_name: 'Hrách', valid_from: sown, valid_to: ripe, covered_area: 10 })
    return id
  })
  // On 25 July both crops are still on the field, but the peas end on 31 July and the maize only
  // in October. The harvest is therefore put down to the peas.
  const at = new Date(activity_type === 'harvesting' ? '2024-07-25T08:00:00' : '2024-05-02T08:00:00')
  const land_areas = [{ land_area_id, covered_area: hectares }]
  const fuel = { consumed: 50, unit: 'l', store_item_id: tank }
  add({ activity_type, from_date: at, to_date: at, land_areas, fuel })
  const [move] = await movesOf(tank)
  expect(move!.crop_areas?.map(area => `${area.crop_name} ${area.covered_area}`)).toEqual(expected)
})

// The ring is a thousandth of a degree each way at 49° north, about 0.812 ha, and at 200 kg/ha
// that takes 0.1624 t. A point has no area. With a field of 2 ha beside it the object adds
// nothing: 2 × 200 kg = 0.4 t.
test.each([
  ['an own object alone covers its own land', [], 'Polygon', 0.1624],
  ['a place has none, and takes nothing', [], 'Point', 0],
  ['beside fields these alone count', [2], 'Polygon', 0.4],
])('of doses per hectare %s', async (_, fields, type, taken) => {
  const [urea, ring] = [
    await addCard('t'),
    [
      [15, 49],
      [15.001, 49],
      [15.001, 49.001],
      [15, 49.001],
      [15, 49],
    ],
  ]
  const polygon = { type, coordinates: type === 'Polygon' ? [ring] : ring[0] }
  const custom_object_id = as(() => CustomObjects.insert({ name: 'Hnojiště', polygon } as never))
  add({ land_areas: land(...fields), custom_objects: [{ custom_object_id }], inputs: [input(urea, 200)] })
  // The area is worked out on the globe, so it is compared to three places only.
  expect(await left(urea)).toBeCloseTo(-taken, 3)
})

test('a product without a card gets one, and the next work finds it', async () => {
  // A new person starts without stores and cards, so the counts below show exactly what booking
  // has made.
  const eva = await server.person('eva@farma.cz')
  const spray = (dose_unit: string) =>
    asUser(eva.userId, () =>
      Activities.insert({
        from_date: day,
        to_date: day,
        activity_type: 'spraying',
        land_areas: land(10),
        inputs: [
          {
            id: 'a',
            input_type: 'protection',
            input_id: '5001',
            input_name: 'Glyfosát',
            store_item_id: '0',
            dose: 2,
            dose_unit,
          },
          { id: 'b', input_type: 'other', input_name: 'Voda', store_item_id: '-1', dose: 200, dose_unit: 'l/ha' },
        ],
      } as never),
    )
  // The first work takes 2 l/ha × 10 ha = 20 l and makes the card. The second takes 2 ml/ha × 10
  // ha = 0.02 l, which has to be converted and go to the same card, hence -20.02. The water is
  // marked '-1', so it gets neither a card nor a move.
  const id = spray('l/ha')
  spray('ml/ha')
  const found = await eva.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
  const product = { type: 'plants_protection', plants_protection_id: '5001', name: 'Glyfosát', unit: 'l' }
  expect(found).toMatchObject([{ ...product, current_amount: -20.02 }])
  expect(Activities.findOne(id)!.inputs![0]!.store_item_id).toBe(found[0]!._id)
  // There was no store to put the card into, so one was made with it, and the second work made no
  // other.
  expect(await eva.call('Orvana_Stores_GetStores', {})).toHaveLength(1)
  // A client that asks for a card of the same product must get the one that booking has made, not
  // a second one beside it.
  const asked = { plants_protection_id: '5001', type: 'plants_protection' }
  const wanted = { query: { ...asked, name: { $ne: '' } }, options: { ...asked, unit: 'l' } }
  expect(await eva.call('Orvana_StoreManager_CreateStoreIfNoExists', wanted)).toBe(found[0]!._id)
})

test('hay that two people have written with a capital and without is on one card', async () => {
  const mown = ['Seno', 'seno'].map(product_name =>
    add({
      activity_type: 'harvesting',
      land_areas: land(4),
      activity_data: { yield: 2, yield_unit: 't', store_item_id: '0', product_name },
    }),
  )
  // The card that was found or made is written back into the work, so comparing these links shows
  // that both harvests went to one card. The yields are in plain tonnes, so 2 + 2 = 4 whatever the
  // area.
  const [one, other] = mown.map(id => Activities.findOne(id)!.activity_data!.store_item_id!)
  expect(other).toBe(one)
  expect(await left(one!)).toBe(4)
})

// A typed name counts as a name of its own only if it differs from the crop's, letter case aside.
// 'ječmen jarní' on a barley field therefore goes to the crop's card, though that is called
// 'Sýpka', while 'Ječmen krmný' gets a new card beside the existing one. Straw and grain of the
// same crop are kept apart, too.
test.each<[string, cards: string[], work: 'harvesting' | 'moving', typed: string | undefined, on: string]>([
  ['straw, which is no grain', ['Ječmen jarní'], 'moving', 'Sláma ječná', 'Sláma ječná, beddings 5'],
  ['straw that has a card already', ['Ječmen jarní', 'Sláma ječná'], 'moving', 'sláma ječná', 'Sláma ječná, crop 5'],
  ['grain beside its straw', ['Sláma ječná'], 'harvesting', undefined, 'Ječmen jarní, crop 5'],
  ['grain by the name of its crop', ['Sýpka'], 'moving', 'ječmen jarní', 'Sýpka, crop 5'],
  ['grain by a name of its own', ['Ječmen jarní'], 'harvesting', 'Ječmen krmný', 'Ječmen krmný, crop 5'],
])('new goods from a barley field are on the card of that name: %s', async (name, names, activity_type, typed, on) => {
  // The address is made from the name of the case, so each case has an account of its own and
  // finds no cards of the others.
  const eva = await server.person(`${name.replace(/\W/g, '')}@farma.cz`)
  const theirs = () => eva.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
  const store_id = await eva.call('Orvana_Stores_SubmitStore', {
    name: 'Stodola',
    theme: { color: '#FFFFFF', dark: false },
  })
  // The cards are all made as 'crop', that of the straw as well. This is why straw on a card that
  // was there before is expected as 'crop', and as 'beddings' only where booking makes the card.
  for (const name of names)
    await eva.call('Orvana_StoreItems_SubmitStoreItem', { store_id, name, type: 'crop', unit: 't', crop_id: '5' })
  asUser(eva.userId, () => {
    const land_area_id = Fields.insert({ name: 'Horka', size: 5, valid_from: new Date('2023-01-01T00:00:00') })
    const grown = { valid_from: new Date('2024-03-20T00:00:00'), valid_to: new Date('2024-07-31T00:00:00') }
    FieldCrops.insert({ land_area_id, crop_id: '5', crop_name: 'Ječmen jarní', ...grown } as never)
    const at = new Date('2024-07-25T08:00:00')
    // A harvest is read from `yield` and goods that are moved from `amount`; under the other name
    // the work would bring nothing.
    const amount = activity_type === 'moving' ? { amount: 30, unit: 't' } : { yield: 30, yield_unit: 't' }
    const activity_data = { ...amount, store_item_id: '0', product_name: typed }
    const land_areas = [{ land_area_id, covered_area: 5 }]
    Activities.insert({ activity_type, from_date: at, to_date: at, land_areas, activity_data } as never)
  })
  // Comparing the whole list with one entry also shows that the 30 t weren't put on two cards.
  const filled = (await theirs()).filter(card => card.current_amount === 30)
  expect(filled.map(({ name, type, crop_id }) => [`${name}, ${type}`, crop_id].filter(Boolean).join(' '))).toEqual([on])
})

// The name alone can't decide on the card here, as both crops have goods called the same. The crop
// of the field has to match as well.
test.each(['harvesting', 'moving'])('two crops that people call the same have a card each, after %s', async type => {
  const eva = await server.person(`${type}@farma.cz`)
  const grown = { valid_from: new Date('2024-03-20T00:00:00'), valid_to: new Date('2024-07-31T00:00:00') }
  const at = new Date('2024-07-25T08:00:00')
  asUser(eva.userId, () => {
    const fieldOf = (crop_id: string) => {
      const land_area_id = Fields.insert({ name: 'Horka', size: 5, valid_from: new Date('2023-01-01T00:00:00') })
      FieldCrops.insert({ land_area_id, crop_id, crop_name: `Plodina ${crop_id}`, ...grown } as never)
      return land_area_id
    }
    const [wheat, barley] = [fieldOf('105'), fieldOf('5')]
    const bring = (land_area_id: string, product_name: string, tonnes: number) => {
      const amount = type === 'moving' ? { amount: tonnes, unit: 't' } : { yield: tonnes, yield_unit: 't' }
      const activity_data = { ...amount, store_item_id: '0', product_name }
      const land_areas = [{ land_area_id, covered_area: 5 }]
      Activities.insert({ activity_type: type, from_date: at, to_date: at, land_areas, activity_data } as never)
    }
    for (const name of ['Krmné obilí', 'Sláma']) {
      bring(wheat, name, 60)
      bring(barley, name, 20)
      // This one is in small letters and comes after the barley has got a card of that name. It
      // must still find the wheat's: 60 + 5 = 65, with 20 left for the barley. The same is asked
      // of straw, whose card keeps the id of its crop.
      bring(wheat, name.toLowerCase(), 5)
    }
  })
  const theirs = await eva.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
  expect(theirs.map(({ name, crop_id, current_amount }) => `${name} ${crop_id}: ${current_amount}`)).toEqual([
    'Krmné obilí 105: 65',
    'Krmné obilí 5: 20',
    'Sláma 105: 65',
    'Sláma 5: 20',
  ])
})

test('what the storekeeper corrects stands, until the work itself is changed', async () => {
  const grain = await addCard('t')
  const harvest = { yield: 2.5, yield_unit: 't/ha', store_item_id: grain }
  const id = add({ activity_type: 'harvesting', land_areas: land(1, 2), activity_data: harvest })
  const [move] = await movesOf(grain)
  const correct = (values: object) => jana.call('Orvana_ItemMoves_SubmitItemMove', { ...move, ...values })
  // The work had brought 2.5 t/ha × 3 ha = 7.5 t. Weighing 10 t writes 10 / 3 = 3.333333 t/ha back
  // into the work, rounded to six places.
  await correct({ amount: 10, note: 'zváženo', unit_price: 5000 })
  expect(Activities.findOne(id)!.activity_data).toMatchObject({ yield: 3.333333 })
  change(id, { note: 'hotovo' })
  expect(await left(grain)).toBe(10) // not the 9.999999 that the rounded yield would give
  // A new area is a change that matters to the stock, so the amount is worked out again from the
  // corrected yield: 3.333333 × 2 = 6.666666. The move stays the same one and keeps its note and
  // price.
  change(id, { land_areas: land(1, 1) })
  expect(await movesOf(grain)).toMatchObject([{ _id: move!._id, amount: 6.666666, note: 'zváženo', unit_price: 5000 }])

  // A deleted move stays deleted while the work changes in things that don't alter its amount: a
  // note, the date, even archiving and restoring. Saving a work again must not undo what the
  // storekeeper has decided.
  await jana.call('Orvana_ItemMoves_DeleteItemMove', { _id: move!._id })
  change(id, { note: 'opravdu' })
  change(id, { from_date: new Date('2024-05-01T08:00:00') })
  change(id, { archived: new Date() })
  change(id, { archived: null })
  expect(await left(grain)).toBe(0)
  // A new yield is a new statement about the goods, so the deleted move comes back under its old
  // id and with its note: 4 t/ha × 2 ha = 8 t.
  change(id, { 'activity_data.yield': 4 })
  expect(await movesOf(grain)).toMatchObject([{ _id: move!._id, amount: 8, note: 'zváženo' }])
  // The storekeeper may correct how much a work has moved, but not turn a harvest into goods taken
  // out.
  await expect(correct({ direction: -1 })).rejects.toMatchObject({ reason: 'stores.refusals.moveOfWork' })
})

// All three units start from 150 l: as such, as 50 l/ha over 3 ha, or as 500 l/100km over 30 000
// m. The correction is converted back the same way, so 155 l become 155 / 3 = 51.666667 l/ha, and
// 156 l become 156 / 0.3 = 520 l/100km.
test.each([
  ['l', 150, 160, 160],
  ['l/ha', 50, 155, 51.666667],
  ['l/100km', 500, 156, 520],
])('diesel that the storekeeper corrects is the work’s too, in %s', async (unit, consumed, amount, corrected) => {
  const tank = await addCard('l', { type: 'fuel' })
  const drive = { closed: day, distance: 30_000, land_areas: land(1, 2) }
  // Two equal works take from one tank and only the first is corrected, so the other's 150 l must
  // stay as they are throughout.
  const [id, other] = [1, 2].map(() => add({ ...drive, fuel: { consumed, unit, store_item_id: tank } })) as [
    string,
    string,
  ]
  const move = (await movesOf(tank)).find(({ activity_id }) => activity_id === id)
  expect(move).toMatchObject({ amount: 150 })
  await jana.call('Orvana_ItemMoves_SubmitItemMove', { ...move, amount })
  const fuel = { consumed: corrected, unit }
  expect(Activities.findOne(id)!.fuel).toMatchObject(fuel)
  change(id, { note: 'hotovo' })
  expect(await left(tank)).toBe(-amount - 150)

  // the whole has taken what its parts did
  await jana.call('Kelmora_Activities_MergeActivities', { ids: [id, other] })
  expect(await left(tank)).toBe(-amount - 150)
  // The joined record tells its fuel in a rounded form, so it is compared to four places, while
  // the stock above has to be exact.
  expect(Fuel.getFuelTaken(Activities.findOne(Activities.findOne(id)!.merged_to!))).toBeCloseTo(amount + 150, 4)
  // Bringing one of the parts back undoes the joining, so the first work has its own move again,
  // which the next step deletes.
  await jana.call('Kelmora_Activities_ArchiveActivity', { id, returnFromArchive: true })

  // the diesel was burned, but nobody knows any more what it has cost
  await jana.call('Orvana_ItemMoves_DeleteItemMove', { _id: move!._id })
  expect(Activities.findOne(id)!.fuel).toMatchObject(fuel)
  expect(Activities.findOne(id)!.fuel!.item_move_id).toBeUndefined()
})

test('an amount that the card can’t take is refused with the work that brings it', async () => {
  const [tank, gone] = [await addCard('l'), await addCard('kg')]
  const id = add({ land_areas: land(2), inputs: [input(gone, 5)] })
  await jana.call('Orvana_StoreItems_DeleteStoreItem', { _id: gone })
  // The dose is in kg/ha and the card in litres, and nothing tells how heavy a litre is, so the
  // amount can't be converted.
  expect(() => add({ land_areas: land(2), inputs: [input(tank, 5)] })).toThrow('stores.refusals.unit')
  expect(() => add({ land_areas: land(2), inputs: [input(gone, 5)] })).toThrow('noCard')
  expect(() => add({ land_areas: land(2), inputs: [input('somebody’s', 5)] })).toThrow('noCard')
  // A refused work leaves nothing behind, as its moves and the work itself are written in one
  // transaction.
  expect(await left(tank)).toBe(0)
  change(id, { inputs: [input(gone, 6)] }) // the card went after the work had been written down
  expect(Activities.findOne(id)!.inputs).toMatchObject([{ dose: 6 }])
})

test('a fertiliser kept in litres can be dosed by its weight, and the other way round', async () => {
  // A litre weighs 1.3 kg here. So 130 kg/ha on 10 ha are 1300 kg or 1000 l, 100 l/ha are 1000 l
  // or 1300 kg, and 1000 l for the whole work are 1.3 t.
  as(() => EagriFertilizersNitro.insert({ _id: 'dam', NAZ: 'DAM 390', CH_N: 30, KOEFPREP: 1.3 } as never))
  for (const [kept, dose, unit, taken] of [
    ['l', 130, 'kg/ha', 1000],
    ['kg', 100, 'l/ha', 1300],
    ['t', 1000, 'l', 1.3],
  ] as const) {
    const tank = await addCard(kept, { type: 'fertilizer', fertilizer_id: 'dam' })
    const id = add({ land_areas: land(10), inputs: [input(tank, dose, unit)] })
    expect(await left(tank)).toBe(-taken)
    const [move] = await movesOf(tank)
    // Halving the move has to halve the dose in the unit in which it was written, so the way back
    // goes through the weight of a litre as well.
    await jana.call('Orvana_ItemMoves_SubmitItemMove', { ...move, amount: taken / 2 })
    expect(Activities.findOne(id)!.inputs).toMatchObject([{ dose: dose / 2, dose_unit: unit }])
  }
})

test('work and plans that arrive while their card is merged, or later, take from the other', async () => {
  const [from, into] = [await addCard('kg'), await addCard('kg')]
  const works: string[] = []
  const arrive = () =>
    void works.push(
      add({ land_areas: land(1), inputs: [input(from, 1)] }),
      add({ done: false, planned: true, land_areas: land(1), inputs: [input(from, 1)] }),
    )
  // Works keep coming in under the old card's id while the merge is under way; the call after it
  // adds a pair that comes too late for the merge to have seen it.
  await turnsDuring(
    () => jana.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: from, destinationItem: into }),
    arrive,
  )
  arrive()
  // Each pair is one work that is done and one plan, and plans take nothing, so half of the works
  // have taken 1 kg each. The merged card is no longer listed.
  expect([await left(from), await left(into)]).toEqual([undefined, -works.length / 2])
  // The inputs are sent once more with the id of the merged card, as an old form would do, and the
  // plans now count too: 2 kg for each work. Doubling the area afterwards makes it 4.
  for (const id of works) change(id, { done: true, inputs: [input(from, 2)] })
  expect(await left(into)).toBe(-2 * works.length)
  for (const id of works) change(id, { land_areas: land(2) })
  expect(await left(into)).toBe(-4 * works.length)
})

test('merged cards are merged in the work that names them', async () => {
  const [doubled, card] = [await addCard('kg'), await addCard('kg')]
  // Kept as it was written, so that it can be sent again below with the id of a card that has been
  // merged by then.
  const written = input(doubled, 5)
  const id = add({ land_areas: land(2), inputs: [written] })
  const planned = add({ planned: true, land_areas: land(2), inputs: [input(doubled, 3)] })
  await jana.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: doubled, destinationItem: card })
  expect(await left(card)).toBe(-10)
  change(id, { note: 'x' })
  change(planned, { done: true })
  // The work has taken 5 × 2 = 10 kg, and the plan adds 3 × 2 = 6 once it is done. With a dose of
  // 6 the work takes 12, which makes 18.
  expect(await left(card)).toBe(-16)
  // from a form that was opened before
  change(id, { inputs: [{ ...written, dose: 6 }] })
  expect(await left(card)).toBe(-18)
  expect(Activities.findOne(id)!.inputs).toMatchObject([{ store_item_id: card }])
})

test('works with a hundred inputs go over a few at a time when their card is merged', async () => {
  const [from, into] = [await addCard('kg'), await addCard('kg')]
  const inputs = Array.from({ length: 100 }, () => input(from, 1))
  for (let work = 0; work < 12; work++) add({ land_areas: land(1), inputs })
  const stock = new Set<number>()
  await turnsDuring(
    () => jana.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: from, destinationItem: into }),
    () => stock.add(StoreItems.findOne(into)!.current_amount!),
  )
  // Twelve works of a hundred inputs are 1200 moves of 1 kg. They go over by 500 at a time, that
  // is five whole works, and the last portion has the remaining 200. The set keeps each amount
  // once, in the order in which it was seen.
  expect([...stock]).toEqual([0, -500, -1000, -1200])
})

test('joined records keep what the storekeeper has weighed, and parted ones get it back', async () => {
  const grain = await addCard('t')
  const harvest = (tonnes: number) =>
    add({
      activity_type: 'harvesting',
      closed: day,
      land_areas: land(1, 2),
      activity_data: { yield: tonnes / 3, yield_unit: 't/ha', store_item_id: grain },
    })
  const ids = [harvest(10), harvest(20)]
  const weighed = (await movesOf(grain)).find(({ activity_id }) => activity_id === ids[0])
  const correction = { amount: 11.2345, unit_price: 5000, note: 'vlhké' }
  await jana.call('Orvana_ItemMoves_SubmitItemMove', { ...weighed, ...correction })
  // The weighed 11.2345 t and the other 20 t. Reckoned from the rounded yield of 3.744833 t/ha,
  // the first would be 11.234499 t, so the joined record has to take over the moves and not the
  // yields.
  expect(await left(grain)).toBe(31.2345)
  await jana.call('Kelmora_Activities_MergeActivities', { ids })
  expect(await movesOf(grain)).toMatchObject([{ amount: 31.2345, note: 'vlhké' }])
  // It is the second work that is brought back, and the first returns with it, still with its
  // weighed amount, price and note.
  await jana.call('Kelmora_Activities_ArchiveActivity', { id: ids[1], returnFromArchive: true })
  expect(await left(grain)).toBe(31.2345)
  expect((await movesOf(grain)).find(({ activity_id }) => activity_id === ids[0])).toMatchObject(correction)
})

test('fuel leaves its tank whatever burned it, and each input takes its own', async () => {
  const [tank, card] = [await addCard('l'), await addCard('l')]
  const id = add({
    land_areas: land(4),
    fuel: { consumed: 10, unit: 'l/ha', store_item_id: tank },
    inputs: [input(card, 1, 'l'), input(card, 2, 'l')],
  })
  expect([await left(tank), await left(card)]).toEqual([-40, -3])
  const { inputs } = Activities.findOne(id)!
  // The third input is a copy of the first, with its id and the link to its move. It has to get a
  // move of its own instead of taking over that one: 1 + 2 + 4 = 7 l.
  change(id, { inputs: [...inputs!, { ...inputs![0]!, dose: 4 }] })
  expect(await left(card)).toBe(-7)
})

test('work from before the day on which the stock was counted takes nothing from it', async () => {
  const counted = new Date(2024, 4, 10)
  const tank = await addCard('l', { opening_amount: 2000, opening_date: new Date('2024-05-10T00:00:00Z') })
  const fuelled = (from_date: Date, consumed: number) =>
    add({ from_date, to_date: from_date, closed: day, fuel: { consumed, unit: 'l', store_item_id: tank } })
  const at = (date: number, hour = 8) => new Date(2024, 4, date, hour)
  // An hour before midnight on the eve of the count the 612 l are still part of what was counted,
  // so they take nothing. At one o'clock on the day itself work does count: 2000 - 30 = 1970.
  const old = fuelled(at(9, 23), 612)
  const sameDay = fuelled(at(10, 1), 30)
  expect(await left(tank)).toBe(1970)
  // The first move is the opening amount, which belongs to no work. That of the older work isn't
  // shown among the card's moves.
  expect((await movesOf(tank)).map(({ activity_id }) => activity_id)).toEqual([undefined, sameDay])

  // Pairs of a change and the litres that are left after it, each going on from the one before.
  // Only once the old work lies on 11 May do its 600 l count, giving 1370; being archived or dated
  // before the count takes them out again.
  const steps: [() => unknown, number][] = [
    [() => change(old, { 'fuel.consumed': 600 }), 1970],
    [() => change(old, { archived: new Date() }), 1970],
    [() => change(old, { archived: null }), 1970],
    [() => change(old, { from_date: at(11), to_date: at(11) }), 1370],
    [() => change(old, { archived: new Date() }), 1970],
    [() => change(old, { from_date: at(2), to_date: at(2) }), 1970],
    [() => change(old, { archived: null }), 1970],
    [() => change(sameDay, { from_date: at(1), to_date: at(1) }), 2000],
    [() => change(sameDay, { 'fuel.store_item_id': '-1' }), 2000],
  ]
  for (const [step, litres] of steps) {
    step()
    expect(await left(tank)).toBe(litres)
  }

  // joining works moves no stock, so none is joined over the day of the count
  const late = fuelled(at(12), 50)
  const older = fuelled(at(3), 20)
  await jana.call('Kelmora_Activities_MergeActivities', { ids: [old, older] })
  expect(await left(tank)).toBe(1950)
  await jana.call('Kelmora_Activities_ArchiveActivity', { id: old, returnFromArchive: true })
  const merging = jana.call('Kelmora_Activities_MergeActivities', { ids: [old, late] })
  await expect(merging).rejects.toMatchObject({ error: 'incorect_stock' })
  expect(await left(tank)).toBe(1950)

  // the day was a slip
  const opening = (await movesOf(tank)).find(({ direction }) => direction > 0)!
  // This work is of the day before the count. Moving the count to 9 May draws it in, 1950 - 40 =
  // 1910, and moving it back lets it go again. Only the moves between the two days need to be
  // looked at for that.
  const second = fuelled(at(9), 40)
  const correct = (date: Date) => jana.call('Orvana_ItemMoves_SubmitItemMove', { _id: opening._id, date })
  await correct(at(9))
  expect(await left(tank)).toBe(1910)
  await correct(counted)
  expect(await left(tank)).toBe(1950)
  change(second, { note: 'x' })
  // nothing is counted any more, so all works take from it
  await jana.call('Orvana_ItemMoves_DeleteItemMove', { _id: opening._id })
  // The opening 2000 l are gone and the older works have got their part: 600 + 20 + 50 + 40 = 710.
  // The work of the day itself was taken off the tank above.
  expect(await left(tank)).toBe(-710)
})

test('what a type has brought stays in the store when the farm gives the type up', async () => {
  const hay = await addCard('t')
  const type = { name: 'Balíkování', system_type: 'activity_system_type_field', has_product: true }
  const { _id: typeId, type_id } = await jana.call<{ _id: string; type_id: string }>(
    'Orvana_UserActivities_Submit',
    type,
  )
  const activity_data = { yield: 5, yield_unit: 't', store_item_id: hay }
  const work = { from_date: day, to_date: day, activity_type: type_id, land_areas: land(1), activity_data }
  const submit = (given: object) => jana.call<{ _id: string }>('Kelmora_Activities_SubmitActivity', given)
  const { _id } = await submit(work)
  expect(await left(hay)).toBe(5)
  // The work still names the type by its id, but there is no record of it any more. Saving the
  // work again must not take this as a sign that it has no product.
  await jana.call('Orvana_UserActivities_Remove', { _id: typeId })
  await submit({ _id, note: 'suché', before: { note: '' } })
  expect(Activities.findOne(_id)).toMatchObject({ note: 'suché', activity_data: { yield: 5 } })
  expect(await left(hay)).toBe(5)
})

test('a proposal whose type a form has named takes its product from the store once it is confirmed', async () => {
  const card = await addCard('l')
  // A proposal takes nothing, even after the form has given it a type and an input. The 2 l/ha × 5
  // ha = 10 l leave the store only when it is confirmed.
  const id = add({ activity_type: 'scout_undecided', is_not_confirmed: true, land_areas: land(5) })
  await jana.call('Kelmora_Activities_SubmitActivity', {
    _id: id,
    activity_type: 'spraying',
    inputs: [input(card, 2, 'l/ha')],
    before: { activity_type: 'scout_undecided', inputs: null },
  })
  expect(await left(card)).toBe(0)
  // The type is the one that the work has already, so confirming must not depend on the type
  // changing. Asked a second time, the call finds nothing to do and gives null.
  const confirm = { id, activityType: 'spraying' }
  expect(await jana.call('Kelmora_Activities_ChangeActivityType', confirm)).toEqual({ confirmedNow: true })
  expect(await left(card)).toBe(-10)
  expect(await jana.call('Kelmora_Activities_ChangeActivityType', confirm)).toBeNull()
})

const steps = [
  'dose',
  'area',
  'card',
  'archive',
  'restore',
  'unconfirm',
  'confirm',
  'plan',
  'do',
  'add',
  'merge',
] as const

test('after any order of changes the stock is what the live work says', async () => {
  // A step is a kind of change and three numbers: the first picks the work, the second the card or
  // the other work to join, the third is a dose in tenths or an area in hundredths.
  const step = fc.tuple(fc.constantFrom(...steps), fc.nat(), fc.nat(), fc.integer({ min: 0, max: 9999 }))
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 5, maxLength: 30 }), async sequence => {
      const stock = [await addCard('kg'), await addCard('t')]
      const ids: string[] = []
      // An added work comes first, so that later steps have one to change. It takes 5 kg/ha × 5 ha
      // = 25 kg from the card in kilograms.
      for (const [what, a, b, number] of [['add', 0, 0, 50] as const, ...sequence]) {
        const [id, card] = [ids[a % (ids.length || 1)]!, stock[b % 2]!]
        if (what === 'add') ids.push(add({ land_areas: land(2, 3), inputs: [input(card, number / 10)] }))
        if (what === 'dose') change(id, { 'inputs.0.dose': number / 10 })
        if (what === 'area') change(id, { land_areas: land(number / 100) })
        if (what === 'card') change(id, { 'inputs.0.store_item_id': card })
        if (what === 'archive') change(id, { archived: new Date() })
        if (what === 'restore') change(id, { archived: null })
        if (what === 'unconfirm' || what === 'confirm') change(id, { is_not_confirmed: what === 'unconfirm' })
        if (what === 'plan') change(id, { planned: true, done: false })
        if (what === 'do') change(id, { done: true })
        if (what !== 'merge') continue
        // two records become one that has the inputs of both, each with its own amount
        const parts = [id, ids[b % ids.length]!].map(each => Activities.findOne(each)!)
        // Works that take nothing from the stock can't be joined here, nor a work with itself,
        // which comes up when both numbers pick the same one.
        if (
          parts[0]!._id === parts[1]!._id ||
          parts.some(part => part.archived || part.planned || part.is_not_confirmed)
        )
          continue
        const before = [await left(stock[0]!), await left(stock[1]!)]
        const inputs = parts.map((part, i) => {
          const [used] = part.inputs!
          const area = part.land_areas!.reduce((sum, field) => sum + field.covered_area!, 0)
          // The joined record has the whole amount in kilograms in place of a dose per hectare, so
          // its own area of 1 ha doesn't matter. The ids differ because parts go by them.
          return { ...used!, id: i ? 'b' : 'a', dose: round(used!.dose! * area, 3), dose_unit: 'kg' }
        })
        // The joined record goes in while the moves of its parts still stand, as `inherited` adds
        // up only those. Archiving the parts first would leave it nothing to take over.
        add({ merged_from: parts.map(part => part._id), land_areas: land(1), inputs } as ActivityDraft)
        for (const part of parts) change(part._id, { archived: new Date(), merged_to: 'x' })
        // This is compared exactly, although the doses above were rounded to three places: joining
        // takes over what was booked.
        expect([await left(stock[0]!), await left(stock[1]!)]).toEqual(before)
        // undone again, so that the sequence goes on with the parts
        as(() => Activities.update({ merged_from: parts[0]!._id, archived: null }, { $set: { archived: new Date() } }))
        for (const part of parts) change(part._id, { archived: null })
      }
      // The model knows no moves. It adds up the works as they are now, with the same rule as
      // countsInStores, and rounds each to six places; perUnit turns kilograms into the card's
      // unit, so 25 kg are 0.025 on the card in tonnes.
      const used = (card: string, perUnit: number) =>
        ids
          .map(id => Activities.findOne(id)!)
          .filter(work => !work.archived && !work.is_not_confirmed && (!work.planned || work.done))
          .filter(work => work.inputs![0]!.store_item_id === card)
          .reduce((sum, { land_areas, inputs }) => {
            const area = land_areas!.reduce((all, field) => all + field.covered_area!, 0)
            return sum - round((inputs![0]!.dose! * area) / perUnit, 6)
          }, 0)
      expect(await left(stock[0]!)).toBeCloseTo(used(stock[0]!, 1), 4)
      expect(await left(stock[1]!)).toBeCloseTo(used(stock[1]!, 1000), 4)
    }),
    { numRuns: 25 },
  )
})

test('a card that was kept in the wrong unit is relabelled, and the works with it', async () => {
  const bag = await addCard('l', { type: 'fertilizer' })
  await jana.call('Orvana_ItemMoves_SubmitItemMove', { store_item_id: bag, direction: 1, amount: 3000, unit_price: 9 })
  const other = { ...input(await addCard('l'), 2, 'l/ha'), id: 'b' }
  const id = add({ land_areas: land(8), inputs: [input(bag, 150, 'l/ha'), other] })
  // An input without a dose moves nothing, but it names the card, so its unit has to change along
  // with the others.
  const untold = { ...input(bag, 0, 'l/ha'), dose: undefined }
  const unfilled = add({ land_areas: land(1), inputs: [untold] })
  const inMillilitres = add({ land_areas: land(1), inputs: [input(bag, 2000, 'ml/ha')] })
  const relabel = (unit: string, by = jana) => by.call('Orvana_StoreItems_Relabel', { _id: bag, unit })
  const neighbour = await server.person('soused@statek.cz')
  await expect(relabel('kg', neighbour)).rejects.toMatchObject({ reason: 'stores.refusals.noCard' })
  await expect(relabel('ks')).rejects.toMatchObject({ error: 422 })
  const moves = await movesOf(bag)

  // Relabelling converts nothing: 3000 - 150 × 8 - 2 = 1798 stays the number, now in kilograms,
  // and the moves stay as they are.
  await relabel('kg')
  expect(await movesOf(bag)).toEqual(moves)
  expect((await cards()).find(({ _id }) => _id === bag)).toMatchObject({ unit: 'kg', current_amount: 1798 })
  const doses = (work: string) => Activities.findOne(work)!.inputs!.map(({ dose, dose_unit }) => `${dose} ${dose_unit}`)
  // Millilitres have to become litres first, so 2000 ml/ha are 2 kg/ha. The input that is on
  // another card keeps its litres.
  expect([doses(id), doses(inMillilitres)]).toEqual([['150 kg/ha', '2 l/ha'], ['2 kg/ha']])
  // what nobody has filled in yet is no zero
  expect(doses(unfilled)).toEqual(['undefined kg/ha'])
  // and goes on from there
  change(id, { 'inputs.0.dose': 100 })
  // The dose falls from 150 to 100 on 8 ha, which gives back 400: 1798 + 400 = 2198.
  expect(await left(bag)).toBe(2198)

  // others would wait while so much is written anew
  const { _id, ...long } = { ...Activities.findOne(id)!, note: 'x'.repeat(19_000) }
  // Written past the hooks, the copies book no moves, but they do name the card, and relabelling
  // would have to write all 550 of them with their long notes.
  as(() => transact(() => Array.from({ length: 550 }, () => Activities.direct.insert(long))))
  await expect(relabel('l')).rejects.toMatchObject({ reason: 'stores.refusals.unitOfMany' })
})
