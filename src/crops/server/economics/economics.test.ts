/*
 * Asks a test server what works and hand fillings cost, and which crops stood on which fields, and
 * compares the answers with sums worked out by hand. Stock moves go in through the server's
 * methods, while works are mostly inserted directly as the user, which makes their stock moves
 * too. The cases share the one server from beforeAll, so most sign in a person of their own to
 * keep their records apart. Three rely on jana, the last because the accountant joins her company.
 * The bare imports matter: loading those modules is what registers the methods called here.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import { Activities, type Activity } from '../../../activities/data/activities.ts'
import '../../../eagri/server/index.ts'
import { EagriCrops } from '../../../eagri/data/codeLists/crops.ts'
import { FieldsGroups } from '../../../fields/data/fieldsGroups.ts'
import '../../../fields/server/index.ts'
import '../../../machines/server/index.ts'
import { Users } from '../../../platform/data.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import '../../../reports/server/index.ts'
import '../../../stores/server/index.ts'
import { ItemMoves } from '../../../stores/data/itemMoves.ts'
import type { PricedMove } from '../../data/economics/economicsApi.ts'
import { costOfFillings, moveToPrice } from '../../data/economics/missingPrices.ts'
import type { GrownCrop } from '../../data/economics/land.ts'
import '../index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client

beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

/**
 * Months count from 1 here, while Date counts them from 0: day(3, 1, 2019) is 1 March 2019 at 8:00
 * local time.
 */
const day = (month: number, date: number, year = 2026) => new Date(year, month - 1, date, 8)
/**
 * The end is the last second of 31 December, so a work begun that morning is still inside.
 */
const year = { dateFrom: new Date(2026, 0, 1), dateTo: new Date(2026, 11, 31, 23, 59, 59) }

test('what a work takes is priced from all that was ever delivered, also when a storekeeper moves it to another year', async () => {
  const theme = { color: '#FFFFFF', dark: false }
  const store_id = await jana.call<string>('Orvana_Stores_SubmitStore', { name: 'Sklad', theme })
  const card = { store_id, name: 'Močovina', type: 'other', unit: 't' }
  const store_item_id = await jana.call<string>('Orvana_StoreItems_SubmitStoreItem', card)
  const move = (direction: number, amount: number, date: Date, unit_price?: number) =>
    jana.call<string>('Orvana_ItemMoves_SubmitItemMove', { store_item_id, direction, amount, date, unit_price })
  await move(1, 10, day(3, 1, 2019), 100)
  // The oldest delivery is used up first, so of the 10 t at 100 one ton is left for 2026.
  await move(-1, 9, day(5, 1, 2020))
  await move(1, 10, day(2, 1), 200)
  // deleted since
  ItemMoves.update(await move(1, 10, day(1, 1, 2018), 900), { $set: { archived: new Date() } })

  // Reads the work back after the insert, because the id of its stock move turns up on the stored
  // input and not on the object passed in. With 1 t/ha on 2 ha it takes 2 t.
  const spread = (from_date: Date) =>
    asUser(jana.userId, () => {
      const input = { id: 'a', input_type: 'other', store_item_id, dose: 1, dose_unit: 't/ha' }
      const land_areas = [{ land_area_id: 'pole', covered_area: 2 }]
      const work = { activity_type: 'fertilizing', from_date, to_date: from_date, land_areas, inputs: [input] }
      return Activities.findOne(Activities.insert(work as Partial<Activity>))!.inputs![0]!.item_move_id!
    })
  // Before April there lie 1 t at 100 and 10 t at 200. Spring takes the old ton and a new one,
  // winter two new ones.
  const [spring, winter] = [spread(day(4, 1)), spread(day(12, 30))]
  // Begun after the year that is asked for, so its move must be missing from the answer.
  spread(day(1, 2, 2027))
  // The move gets a day in 2027, but its work still began on 30 December. The period is compared
  // with activity_from_date, and with the move's own date just where that is missing, so the move
  // stays in 2026.
  await jana.call('Orvana_ItemMoves_SubmitItemMove', {
    _id: winter,
    store_item_id,
    direction: -1,
    amount: 2,
    date: day(1, 3, 2027),
  })
  const priced = await jana.call<PricedMove[]>('Orvana_Economics_GetPricedMoves', year)
  // There is one part for each delivery drawn from: 1 × 100 and 1 × 200, then 2 × 200. The
  // archived delivery at 900 is the oldest and would have come first, had it counted.
  expect(priced.map(({ _id, prices }) => [_id, ...prices.map(part => part.price)])).toEqual([
    [spring, 100, 200],
    [winter, 400],
  ])
})

test('diesel that is filled into a tractor by hand costs what was paid for it, or names the delivery without a price', async () => {
  const marie = await server.person('marie@dvur.cz')
  const theme = { color: '#FFFFFF', dark: false }
  const store_id = await marie.call<string>('Orvana_Stores_SubmitStore', { name: 'Nádrž', theme })
  const card = { store_id, name: 'Nafta', type: 'fuel', fuel: 'diesel', unit: 'l' }
  const store_item_id = await marie.call<string>('Orvana_StoreItems_SubmitStoreItem', card)
  const move = (direction: number, amount: number, date: Date, more: object = {}) =>
    marie.call<string>('Orvana_ItemMoves_SubmitItemMove', { store_item_id, direction, amount, date, ...more })
  await move(1, 160, day(1, 5), { unit_price: 28 })
  // Sent without a price; the id is kept because the answer must name this delivery in unpricedAt.
  const first = await move(1, 100, day(1, 6))
  // The first filling uses up the priced 160 l, 160 × 28 = 4480, so the second takes its 40 l
  // wholly from the delivery without a price.
  const fillings = [await move(-1, 160, day(2, 1)), await move(-1, 40, day(2, 2))]
  // A sale takes from the stock too but is no filling, so it must not be among the priced moves.
  await move(-1, 10, day(2, 3), { type: 'sell', unit_price: 30 })

  const priced = await marie.call<PricedMove[]>('Orvana_Economics_GetPricedMoves', year)
  // The fourth value is an amount and not money: 40 l that cost 0 so far.
  expect(priced.map(each => [each._id, each.filled, costOfFillings([each]), each.unpriced, each.unpricedAt])).toEqual([
    [fillings[0], true, 4480, 0, undefined],
    [fillings[1], true, 0, 40, first],
  ])

  // the delivery can't be changed any more
  await marie.call('Orvana_StoreItems_DeleteStoreItem', { _id: store_item_id })
  const later = await marie.call<PricedMove[]>('Orvana_Economics_GetPricedMoves', year)
  expect(later.map(each => [each.unpriced, each.unpricedAt])).toEqual([
    [0, undefined],
    [40, undefined],
  ])
  const sale = { _id: 'sale', store_item_id, direction: -1, amount: 1, total_price: 0, date: day(2, 3) } as const
  const sales = new Map([[null, { price: 0, items: [sale] }]])
  // The same sale is offered for a card that is there and for an archived one; just the first may
  // still ask for its price.
  const offered = [null, new Date()].map(archived => moveToPrice({ _id: store_item_id, archived }, later, sales))
  expect(offered).toEqual(['sale', undefined])
})

test('what was delivered before a count is there for earlier works alone, whatever becomes of the card', async () => {
  const ivan = await server.person('ivan@statek.cz')
  const store_id = await ivan.call<string>('Orvana_Stores_SubmitStore', {
    name: 'Nádrž',
    theme: { color: '#FFFFFF', dark: false },
  })
  const diesel = { store_id, name: 'Nafta', type: 'fuel', fuel: 'diesel', unit: 'l' }
  // From 1 June the tank holds 500 l at 40, whatever was delivered earlier.
  const counted = { opening_amount: 500, opening_price: 40, opening_date: day(6, 1) }
  const tank = await ivan.call<string>('Orvana_StoreItems_SubmitStoreItem', { ...diesel, ...counted })
  const barrel = await ivan.call<string>('Orvana_StoreItems_SubmitStoreItem', diesel)
  const deliver = (store_item_id: string, amount: number, date: Date, unit_price: number) =>
    ivan.call('Orvana_ItemMoves_SubmitItemMove', { store_item_id, direction: 1, amount, date, unit_price })
  const drive = (from_date: Date, consumed: number) =>
    asUser(ivan.userId, () => {
      const fuel = { consumed, unit: 'l', store_item_id: tank }
      const work = { activity_type: 'transport', from_date, to_date: from_date, fuel }
      return Activities.findOne(Activities.insert(work as Partial<Activity>))!.fuel!.item_move_id!
    })
  // Leaves 100 l of the counted 500.
  const june = drive(day(6, 15), 400)
  // what somebody catches up on later
  await deliver(tank, 1000, day(4, 1), 28)
  // Takes 300 of the 1000 l from 1 April. The other 700 l end with the count and must not reach
  // June or August.
  const april = drive(day(4, 10), 300)
  await deliver(tank, 1000, day(7, 1), 45)
  const august = drive(day(8, 1), 600)

  const costs = async () => {
    const moves = await ivan.call<PricedMove[]>('Orvana_Economics_GetPricedMoves', year)
    // costOfFillings adds up moves marked as filled. These belong to works, so the mark is set
    // here to get their cost.
    return [april, june, august].map(id => costOfFillings([{ ...moves.find(({ _id }) => _id === id)!, filled: true }]))
  }
  // 300 × 28, 400 × 40, and 100 × 40 with 500 × 45
  const paid = [8400, 16_000, 26_500]
  expect(await costs()).toEqual(paid)
  // The barrel has no count of its own, so the tank's must go on parting April from June after the
  // merge.
  await ivan.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: tank, destinationItem: barrel })
  expect(await costs()).toEqual(paid)
  await ivan.call('Orvana_StoreItems_DeleteStoreItem', { _id: barrel })
  expect(await costs()).toEqual(paid)
})

test('a group’s crop bears the costs of its fields, but for those with a crop of their own', async () => {
  for (const _id of ['wheat', 'rape']) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': _id })
  const field = (name: string) =>
    jana.call<string>('Orvana_Fields_CreateField', { name, size: 5, valid_from: day(1, 1, 2020) })
  const [own, shared] = [await field('Vlastní'), await field('Společné')]
  const land_areas = [own, shared].map(land_area_id => ({ land_area_id, covered_area: 5 }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Lány', land_areas })
  // The id is looked up by name alone, so the groups of two cases must not share a name.
  const land_areas_group_id = FieldsGroups.findOne({ name: 'Lány' })!._id
  const period = { valid_from: day(1, 1), valid_to: day(12, 31) }
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_areas_group_id, crop_id: 'wheat', ...period })
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id: own, crop_id: 'rape', ...period })

  const crops = await jana.call<GrownCrop[]>('Orvana_Economics_GetGrownCrops', year)
  // The group's wheat is listed on both fields. Where a field has its own crop, that one stands
  // ahead of it, so the order is part of the check.
  expect(crops.map(crop => [crop.land_area_id, crop.crop_id])).toEqual([
    [own, 'rape'],
    [own, 'wheat'],
    [shared, 'wheat'],
  ])
})

test('works of a season stay with the crop that grew, also when the field or its group was archived since', async () => {
  const eva = await server.person('eva@statek.cz')
  const field = (name: string) =>
    eva.call<string>('Orvana_Fields_CreateField', { name, size: 5, valid_from: day(1, 1, 2020) })
  const [own, shared] = [await field('Prodané'), await field('Společné')]
  const land_areas = [{ land_area_id: shared, covered_area: 5 }]
  await eva.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Prodané lány', land_areas })
  const land_areas_group_id = FieldsGroups.findOne({ name: 'Prodané lány' })!._id
  const grow = (place: object) =>
    eva.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...place, crop_id: 'wheat', valid_from: day(1, 1, 2020) })
  await grow({ land_area_id: own })
  await grow({ land_areas_group_id })
  // The two fields lose their crop in different ways: this one is archived itself, while the other
  // stays and its group is archived.
  await eva.call('Orvana_Fields_ArchiveField', { _id: own })
  FieldsGroups.update(land_areas_group_id, { $set: { archived: new Date() } })

  // The parameter is a number and hides the period of the same name at the top.
  const during = async (year: number) => {
    const period = { dateFrom: day(1, 1, year), dateTo: day(12, 31, year) }
    const crops = await eva.call<GrownCrop[]>('Orvana_Economics_GetGrownCrops', period)
    return crops.map(crop => crop.land_area_id)
  }
  // The archiving happens at the moment of the run, so the years are counted from today. The
  // current year would not do for the second check, as it began before the archiving.
  const now = new Date().getFullYear()
  expect(await during(now - 1)).toEqual([own, shared])
  // what nobody ended went on growing, but not on land that is gone
  expect(await during(now + 1)).toEqual([])
})

test('goods from another store keep their price, whatever is corrected in one half of the transfer', async () => {
  const petr = await server.person('petr@statek.cz')
  const theme = { color: '#FFFFFF', dark: false }
  const newStore = (name: string) => petr.call<string>('Orvana_Stores_SubmitStore', { name, theme })
  const [hall, yard] = [await newStore('Hala'), await newStore('Dvůr')]
  const card = { store_id: hall, name: 'Ledek', type: 'other', unit: 't' }
  const source_store_item_id = await petr.call<string>('Orvana_StoreItems_SubmitStoreItem', card)
  const bought = { store_item_id: source_store_item_id, direction: 1, amount: 10, date: day(3, 1), unit_price: 100 }
  await petr.call('Orvana_ItemMoves_SubmitItemMove', bought)
  const transfer = { source_store_item_id, destination_store_id: yard, amount: 5, activity_from_date: day(3, 9) }
  await petr.call('Orvana_StoreItems_TransferStoreItem', { ...transfer, complete_transfer: false })
  const arrived = ItemMoves.findOne({ type: 'transfer_in', user_id: petr.userId })!
  const { _id, store_item_id } = arrived
  // Now the halves disagree: 5 t left on 9 March, but 4 t arrived on 4 March. The new name of the
  // card below adds a third difference.
  const corrected = { _id, store_item_id, direction: 1, amount: 4, date: day(3, 4) }
  await petr.call('Orvana_ItemMoves_SubmitItemMove', corrected)
  await petr.call('Orvana_StoreItems_SubmitStoreItem', {
    ...card,
    _id: store_item_id,
    store_id: yard,
    name: 'Ledek 27',
  })

  asUser(petr.userId, () => {
    const input = { id: 'a', input_type: 'other', store_item_id, dose: 1, dose_unit: 't/ha' }
    const land_areas = [{ land_area_id: 'pole', covered_area: 3 }]
    // Lies after the corrected arrival and before the departure, and takes 3 t, which must still
    // cost 100 each as bought for the hall.
    const time = { from_date: day(3, 5), to_date: day(3, 5) }
    Activities.insert({ activity_type: 'fertilizing', ...time, land_areas, inputs: [input] } as Partial<Activity>)
  })
  const priced = await petr.call<PricedMove[]>('Orvana_Economics_GetPricedMoves', year)
  expect(priced.map(({ prices }) => prices)).toEqual([[{ price: 300, unitPrice: 100 }]])
})

test('whoever may see the economics gets all that they are worked out from but the machines', async () => {
  const companyId = Users.findOne(jana.userId)!.companyId!
  const roles = { [companyId]: ['companyUser', 'business_economy.view'] }
  const accountant = await server.person('eva@farma.cz', { companyId, companyOwnerId: jana.userId, roles })
  // The name is handed to expect so that a failure tells which method it was. What the lists hold
  // isn't checked.
  for (const [name, asked] of [
    ['Orvana_Machines_GetInsurancePricesByDate', year],
    ['Orvana_Activities_findByDates', year],
    ['Orvana_Users_GetHourlyPricesByDate', year],
    ['Orvana_Economics_GetGrownCrops', year],
    ['Orvana_Reports_GetCropsOfWorks', year],
    ['Orvana_StoreItems_GetStoreItems', {}],
    ['Orvana_Economics_GetPricedMoves', year],
    ['Orvana_ItemMoves_GetSales', year],
  ] as const)
    expect(await accountant.call(name, asked), name).toBeInstanceOf(Array)
  await expect(accountant.call('Kelmora_Machines_GetAllMachines')).rejects.toMatchObject({ error: expect.anything() })
})
