/*
 * Checks that the closed figures of last year survive later changes to stores, cards, crops and
 * works. Each test builds its own farm through farmOf on one shared server, reads the figures,
 * makes a change and reads them again. lastYearOf joins economics, the fertilizer report, hectares
 * and stock into one object, so a single comparison covers all four. Farms share the database, so
 * lookups go by the farmer's user id or by ids from that farm, and each farm needs a name of its
 * own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import '../../eagri/server/index.ts'
import { type CropsCoverages, FieldCrops } from '../../fields/data/fieldCrops.ts'
import '../../fields/server/index.ts'
import '../../machines/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { CropOfWorks } from '../../reports/data/cropsOfWorks.ts'
import type { FertilizerReportRow } from '../../reports/data/fertilizerRows.ts'
import '../../reports/server/index.ts'
import { type ItemMove, ItemMoves } from '../../stores/data/itemMoves.ts'
import type { StoreItem } from '../../stores/data/storeItems.ts'
import type { Contents, StoreItemStats } from '../../stores/data/storeItemsApi.ts'
import '../../stores/server/index.ts'
import { priceWork } from '../data/economics/activityCosts.ts'
import { restOf, salesByCrop, worksByCrop } from '../data/economics/cropRows.ts'
import type { PricedMove } from '../data/economics/economicsApi.ts'
import { cropsOnLand, onItsLand } from '../data/economics/land.ts'
import './index.ts'

/**
 * One server serves all the tests and is closed after the last, so data of earlier farms is still
 * there when a later test runs.
 */
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  server = await testServer()
  // The code lists have to be filled before any farm is made, since its crops and cards refer to
  // barley, grass and urea by these ids.
  for (const name of ['barley', 'grass']) EagriCrops.insert({ _id: name, 'lpi:ID': name, 'lpi:NAZEV': name })
  EagriFertilizersNitro.insert({ _id: 'urea', NAZ: 'Močovina', CH_N: 46, KOEFPREP: 1 })
})
afterAll(() => server.close())

/**
 * Counted from today, so the tests always work on a year that is already over.
 */
const lastYear = new Date().getFullYear() - 1
/**
 * Months count from 1 here, unlike in Date: day(8, 1) is 1 August of last year, at eight in the
 * morning local time.
 */
const day = (month: number, date: number, year = lastYear) => new Date(year, month - 1, date, 8)

/** A farm that sold its barley last year and fertilised with urea, a part of which went to another store. */
async function farmOf(name: string) {
  // The name becomes the address of the person, so two farms must not be given the same one.
  const farmer = await server.person(`${name}@farma.cz`)
  const field = (of: string) =>
    farmer.call<string>('Orvana_Fields_CreateField', { name: of, size: 10, valid_from: day(1, 1, 2015) })
  // Everything in this function is awaited one by one, as later calls need the ids that earlier
  // ones return.
  const [lan, meadow] = [await field('Lán'), await field('Louka')]
  const grow = (land_area_id: string, crop_id: string, valid_from: Date, valid_to?: Date) =>
    farmer.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id, valid_from, valid_to })
  await grow(lan, 'barley', day(1, 1), day(12, 31))
  // No end is given: grass stands on from 2015, while barley has just last year. One of the
  // changes below relies on this to end the grass.
  await grow(meadow, 'grass', day(1, 1, 2015))

  const theme = { color: '#FFFFFF', dark: false }
  const store = (of: string) => farmer.call<string>('Orvana_Stores_SubmitStore', { name: of, theme })
  const [granary, shed, yard] = [await store('Sýpka'), await store('Sklad'), await store('Dvůr')]
  const card = (store_id: string, more: object) =>
    farmer.call<string>('Orvana_StoreItems_SubmitStoreItem', { store_id, unit: 't', ...more })
  const ofUrea = { name: 'Močovina', type: 'fertilizer', fertilizer_id: 'urea' }
  const grain = await card(granary, { name: 'Ječmen', type: 'crop', crop_id: 'barley' })
  // Two cards of the same product in the same store, bought at 9,000 and 8,000, so that a merge
  // has different prices to deal with.
  const [urea, second] = [await card(shed, ofUrea), await card(shed, ofUrea)]
  const move = (store_item_id: string, direction: 1 | -1, amount: number, type: string, more: object = {}) =>
    farmer.call('Orvana_ItemMoves_SubmitItemMove', { store_item_id, direction, amount, type, ...more })
  await move(grain, 1, 50, 'harvest', { date: day(8, 1) })
  // 20 t at 5,000 make the 100,000 that the barley is expected to have brought; 30 t of the 50
  // stay in the granary.
  await move(grain, -1, 20, 'sell', { date: day(9, 1), unit_price: 5000 })
  await move(urea, 1, 5, 'buy', { date: day(2, 1), unit_price: 9000 })
  await move(second, 1, 1, 'buy', { date: day(1, 15), unit_price: 8000 })
  // 2 t of the 5 go to the yard a day after they were bought, which leaves 3 t on the first card.
  const transfer = { source_store_item_id: urea, destination_store_id: yard, amount: 2, activity_from_date: day(2, 2) }
  await farmer.call('Orvana_StoreItems_TransferStoreItem', transfer)
  // The transfer was not told a card for the yard, so its id is read from the incoming half. This
  // is the farm's only transfer so far, so the lookup cannot find another.
  const onYard = ItemMoves.findOne({ type: 'transfer_in', user_id: farmer.userId })!.store_item_id
  asUser(farmer.userId, () => {
    const input = { input_type: 'fertilizer', input_id: 'urea', input_name: 'Močovina', dose: 100, dose_unit: 'kg/ha' }
    // The same fertilizer is taken from both cards. At 100 kg/ha over two fields of 10 ha each
    // input asks for 2 t, just what the yard holds, and 1 t is left on the first card.
    const inputs = [
      { id: 'a', ...input, store_item_id: urea },
      { id: 'b', ...input, store_item_id: onYard },
    ]
    const time = { from_date: day(4, 1), to_date: day(4, 1) }
    const land_areas = [lan, meadow].map(land_area_id => ({ land_area_id, covered_area: 10 }))
    Activities.insert({ activity_type: 'fertilizing', ...time, land_areas, inputs } as Partial<Activity>)
  })
  return { farmer, granary, shed, yard, grain, urea, second, onYard, lan, meadow }
}
type Farm = Awaited<ReturnType<typeof farmOf>>

/** What each crop has cost and brought, of goods alone. */
async function economicsOf(farmer: Client) {
  const year = { dateFrom: day(1, 1), dateTo: day(12, 31) }
  const works = await farmer.call<Activity[]>('Orvana_Activities_findByDates', year)
  // Cards are asked for with the removed ones, since a sale must still find its crop after the
  // card was deleted.
  const cards = await farmer.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', { removed: true })
  const moves = await farmer.call<PricedMove[]>('Orvana_Economics_GetPricedMoves', year)
  const crops = await farmer.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', year)
  const cropOfCard = (id: string) => cards.find(card => card._id === id)?.crop_id ?? null
  const sales = salesByCrop(await farmer.call<ItemMove[]>('Orvana_ItemMoves_GetSales', year), cropOfCard)
  const priced = works.map(work =>
    priceWork(onItsLand(work), {
      wages: new Map(),
      cropsOf: cropsOnLand(crops),
      // A move that is not among the answers counts as zero, so a price lost by a change shows as
      // a lower cost and fails the comparison.
      priceOfMove: id => moves.find(({ _id }) => _id === id)?.prices.reduce((sum, { price }) => sum + price, 0) ?? 0,
      machineById: () => undefined,
      insuranceOf: () => 0,
    }),
  )
  const rows = worksByCrop(priced, crop => sales.get(crop) ?? { price: 0, items: [] })
  // Rows are cut to name, costs and revenues, which keeps ids that differ from farm to farm out of
  // the comparison and lets two farms be compared with each other.
  const figures = [...rows.values()].map(({ name, costs, revenues }) => [name, costs, revenues])
  const { costs, revenues } = restOf(priced, sales, rows)
  return [...figures, ['rest', costs, revenues]]
}

/** Tonnes of each product at the end of last year, in all stores together. */
async function stockOf(farmer: Client) {
  const cards = await farmer.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
  const asked = { date_to: day(12, 31) }
  const stats = await farmer.call<Record<string, StoreItemStats>>('Orvana_StoreItems_GetStats', asked)
  // Both products start at zero, so one whose last card is gone reads 0 instead of missing. A
  // product of any other name would need its entry here as well, or its sum would be NaN.
  const stock: Record<string, number> = { Ječmen: 0, Močovina: 0 }
  for (const { _id, name } of cards) stock[name]! += stats[_id]?.amount ?? 0
  return stock
}

/**
 * Report rows without activities are dropped and hectares are sorted, so neither an idle row nor
 * the order of crops can make two equal years look different.
 */
async function lastYearOf({ farmer }: Farm) {
  const asked = { season: lastYear }
  const book = await farmer.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  const { crops } = await farmer.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season: lastYear })
  return {
    economics: await economicsOf(farmer),
    book: book
      .filter(({ activities }) => activities.length)
      .map(({ fieldName, crop, activities, nutrients }) => [fieldName, crop, activities.length, nutrients.N]),
    hectares: crops.map(({ crop_name, land_area_ha }) => `${crop_name} ${land_area_ha}`).sort(),
    stock: await stockOf(farmer),
  }
}

/** What the question before the deletion says is left on the cards. */
const leftOn = async (farmer: Client, of: object) => {
  // Amounts are keyed by product name, the same keys as in stockOf, so that one can be subtracted
  // from the other.
  const { left } = await farmer.call<Contents>('Orvana_StoreItems_GetContents', of)
  return Object.fromEntries(left.map(({ name, amount }) => [name, amount]))
}
/**
 * Finds one move by its type alone, which is enough while the farm has made a single transfer.
 */
const half = (type: string, farmer: Client) => ItemMoves.findOne({ type, user_id: farmer.userId })!._id
const cropOn = (land_area_id: string) => FieldCrops.findOne({ land_area_id })!._id

/** Each gives the stock that it was said to take along, if any. */
const changes: [what: string, change: (farm: Farm) => Promise<Record<string, number> | void>][] = [
  [
    'a store is deleted, though its grain was sold from it',
    async ({ farmer, granary }) => {
      // Asked before the deletion, while the store still has contents to name: the 30 t of barley
      // that were not sold.
      const named = await leftOn(farmer, { store_id: granary })
      await farmer.call('Orvana_Stores_DeleteStore', { _id: granary })
      return named
    },
  ],
  [
    'a card is deleted, though a work took from it, and so did another store',
    async ({ farmer, urea }) => {
      const named = await leftOn(farmer, { _id: urea })
      await farmer.call('Orvana_StoreItems_DeleteStoreItem', { _id: urea })
      // the work can still be corrected
      const work = Activities.findOne({ user_id: farmer.userId })!
      // Saving the work again must not fail or change its cost, although one of its inputs points
      // to a deleted card.
      asUser(farmer.userId, () => Activities.change(work._id, { $set: { note: 'po dešti' } }))
      return named
    },
  ],
  [
    'cards are merged, though what they hold was bought at two prices',
    async ({ farmer, granary, urea, second }) => {
      const cards = await farmer.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', { store_id: granary })
      // Without its _id and time of creation the card is submitted as a new one in the same store.
      // The old card, with its harvest and sale, is then merged into it.
      const { _id, created, ...same } = cards[0]!
      const destinationItem = await farmer.call<string>('Orvana_StoreItems_SubmitStoreItem', same)
      await farmer.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: _id, destinationItem })
      // Bought at 8,000, this card joins the one bought at 9,000, from which the work has already
      // taken. The work's cost must stay as it was.
      await farmer.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: second, destinationItem: urea })
    },
  ],
  [
    'a whole card goes to another store',
    async ({ farmer, urea, granary }) => {
      // The whole card goes, so no amount is given. It takes along the past moves that last year's
      // costs were worked out from.
      const asked = { complete_transfer: true, source_store_item_id: urea, destination_store_id: granary }
      await farmer.call('Orvana_StoreItems_TransferStoreItem', asked)
    },
  ],
  [
    'a crop that stands for years ends with last year',
    async ({ farmer, meadow }) => {
      // The end is the last second of last year, so the whole of that year keeps its grass. The
      // answer holds one entry for each crop, and null means that it was accepted.
      const ended = { _id: cropOn(meadow), said: {}, before: {}, valid_to: new Date(lastYear, 11, 31, 23, 59, 59) }
      expect(await farmer.call('Orvana_CropPlan_Save', [ended])).toEqual([null])
    },
  ],
  [
    'crops are removed, and the removal is taken back',
    async ({ farmer, lan, meadow }) => {
      // The ids are kept from before the removal, as the same ones are sent again to bring the
      // crops back.
      const ids = [cropOn(lan), cropOn(meadow)]
      await farmer.call('Orvana_CropPlan_Remove', ids)
      expect(await farmer.call('Orvana_CropPlan_PutBack', ids)).toEqual([null, null])
    },
  ],
]

test.each(changes)('last year stays as it was when %s', async (what, change) => {
  // The position in the list makes the name unique: rok0 for the first change, rok1 for the
  // second.
  const farm = await farmOf(`rok${changes.findIndex(([each]) => each === what)}`)
  const before = await lastYearOf(farm)
  // Makes sure that there is something to keep; two years that were both empty would be equal as
  // well.
  expect(before.economics).toContainEqual(['barley', expect.any(Number), 100_000])
  const named = (await change(farm)) ?? {}
  const after = await lastYearOf(farm)
  // Only what the change itself named may be missing. For the deleted granary that is 30 − 30 = 0
  // t of barley; a change that names nothing must leave the stock as it was.
  const stock = Object.fromEntries(Object.entries(before.stock).map(([name, all]) => [name, all - (named[name] ?? 0)]))
  expect(after).toEqual({ ...before, stock })
})

test('a work that is corrected after its card was deleted costs what it would have cost with the card', async () => {
  const costs = []
  // Two farms alike but for the deletion, which comes before the first reading, so both readings
  // are made without the card.
  for (const name of ['karta', 'bezkarty']) {
    const { farmer, urea } = await farmOf(name)
    if (name === 'bezkarty') await farmer.call('Orvana_StoreItems_DeleteStoreItem', { _id: urea })
    const { _id, inputs = [] } = Activities.findOne({ user_id: farmer.userId })!
    const before = await economicsOf(farmer)
    // Each dose is halved, from 100 to 50 kg/ha, so the work has to be priced anew.
    asUser(farmer.userId, () =>
      Activities.change(_id, { $set: { inputs: inputs.map(input => ({ ...input, dose: input.dose! / 2 })) } }),
    )
    costs.push({ before, after: await economicsOf(farmer) })
  }
  const [kept, deleted] = costs
  // The correction must really change the cost; otherwise the comparison of the two farms would
  // prove nothing.
  expect(kept!.after).not.toEqual(kept!.before)
  expect(deleted).toEqual(kept)
})

test.each([
  ['before they are merged', 'delete', 'merge', 'part'],
  ['after they were merged', 'merge', 'delete', 'part'],
])('works cost the same merged and parted, though their card was deleted %s', async (_, ...steps) => {
  // The farm is named after its steps, delete-merge-part or merge-delete-part, which differ
  // between the two cases.
  const { farmer, urea } = await farmOf(steps.join('-'))
  const { _id, company_id: __, user_id: ___, ...work } = Activities.findOne({ user_id: farmer.userId })!
  // Covers 5 of the 10 ha on each field, so two such works together do what the one did before.
  const half = { closed: day(4, 3), land_areas: work.land_areas!.map(area => ({ ...area, covered_area: 5 })) }
  const ids = asUser(farmer.userId, () => {
    // The first work shrinks to its half before the second is inserted for the next day, so the
    // two never ask for more than the cards hold.
    Activities.change(_id, { $set: half })
    return [_id, Activities.insert({ ...work, ...half, from_date: day(4, 2), to_date: day(4, 2) })]
  })
  const before = await economicsOf(farmer)
  const take = {
    delete: () => farmer.call('Orvana_StoreItems_DeleteStoreItem', { _id: urea }),
    merge: () => farmer.call('Kelmora_Activities_MergeActivities', { ids }),
    // Returning the first work from the archive is what takes the merge apart, so this step has to
    // come after the merge.
    part: () => farmer.call('Kelmora_Activities_ArchiveActivity', { id: _id, returnFromArchive: true }),
  }
  for (const step of steps) {
    await take[step as keyof typeof take]()
    // Compared after each step, not just at the end. The name of the step is on both sides, so a
    // failure tells which one changed the costs.
    expect([step, await economicsOf(farmer)]).toEqual([step, before])
  }
})

test('goods that came back to the card that they had left cost what was paid, and their transfer still goes whole', async () => {
  const farm = await farmOf('navrat')
  const { farmer, shed, urea, onYard } = farm
  const before = await economicsOf(farmer)
  const back = { complete_transfer: true, source_store_item_id: onYard, destination_store_id: shed }
  await farmer.call('Orvana_StoreItems_TransferStoreItem', back)
  // Now the goods that left this card and the goods that arrived are on the same card, so both
  // halves of the first transfer meet there.
  await farmer.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: onYard, destinationItem: urea })
  expect(await economicsOf(farmer)).toEqual(before)
  const stock = await stockOf(farmer)
  // Deleting one half must take the other along; if only the incoming half went, the stock would
  // drop by what it had brought.
  await farmer.call('Orvana_ItemMoves_DeleteItemMove', { _id: half('transfer_in', farmer) })
  expect(await stockOf(farmer)).toEqual(stock)
})

test.each(['transfer_out', 'transfer_in'])('a transfer of which the half "%s" is deleted goes whole', async type => {
  const farm = await farmOf(type)
  const { farmer } = farm
  const before = await stockOf(farmer)
  const _id = half(type, farmer)
  // The other half lies in the opposite store: what went out of the shed came in at the yard, and
  // the other way round.
  const store = type === 'transfer_out' ? 'Dvůr' : 'Sklad'
  expect(await farmer.call('Orvana_ItemMoves_GetOtherHalf', { _id })).toMatchObject({ card: 'Močovina', store })
  const sale = ItemMoves.findOne({ type: 'sell', user_id: farmer.userId })!._id
  // A sale is no transfer, so the answer is null and not an error.
  expect(await farmer.call('Orvana_ItemMoves_GetOtherHalf', { _id: sale })).toBeNull()
  await farmer.call('Orvana_ItemMoves_DeleteItemMove', { _id })
  // The transfer took 2 t from one store and added 2 t to another, so the total is the same with
  // both halves or with neither.
  expect(await stockOf(farmer)).toEqual(before)
  expect(
    ItemMoves.find({ user_id: farmer.userId, archived: null, type: { $in: ['transfer_in', 'transfer_out'] } }).count(),
  ).toBe(0)
})

test('a crop comes back only to land of its own farm that is still there', async () => {
  const { farmer, lan, meadow } = await farmOf('zpet')
  const ids = [cropOn(lan), cropOn(meadow)]
  await farmer.call('Orvana_CropPlan_Remove', ids)
  // The field is archived after its crop was removed, so the crop has no land to come back to.
  await farmer.call('Orvana_Fields_ArchiveField', { _id: lan })
  const neighbour = await server.person('soused@statek.cz')
  const gone = 'common.notFound'
  // The neighbour tries first, while both crops are still removed, so the refusal cannot come from
  // their being back already.
  expect(await neighbour.call('Orvana_CropPlan_PutBack', ids)).toEqual([gone, gone])
  // Each id is judged by itself: the crop of the archived field is refused while the meadow's
  // returns.
  expect(await farmer.call('Orvana_CropPlan_PutBack', ids)).toEqual([gone, null])
  // The meadow's crop is back by now, so there is no removed crop of that id and a second try is
  // refused.
  expect(await farmer.call('Orvana_CropPlan_PutBack', [ids[1]])).toEqual([gone])
})
