/*
 * Plays through one farm's year of 2025 and checks its costs in three sums: the wheat, all other
 * work, and fuel taken by hand. The entries go in through the server's methods, out of the order
 * of their dates. Then economics() fetches works, priced moves, hourly prices and crops, and
 * combines them with the same functions for wages, land and crop rows that the data modules
 * export. A litre must land in exactly one of the sums, at the price of the delivery it came from.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import type { HourlyPrice } from '../../../accounts/data/hourlyPrices.ts'
import '../../../activities/server/index.ts'
import type { Activity } from '../../../activities/data/activities.ts'
import '../../../eagri/server/index.ts'
import { EagriCrops } from '../../../eagri/data/codeLists/crops.ts'
import '../../../fields/server/index.ts'
import '../../../machines/server/index.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import type { CropOfWorks } from '../../../reports/data/cropsOfWorks.ts'
import '../../../reports/server/index.ts'
import '../../../stores/server/index.ts'
import { priceWork } from '../../data/economics/activityCosts.ts'
import { restOf, worksByCrop } from '../../data/economics/cropRows.ts'
import type { PricedMove } from '../../data/economics/economicsApi.ts'
import { hourlyRates, wagesOf } from '../../data/economics/labour.ts'
import { cropsOnLand, onItsLand } from '../../data/economics/land.ts'
import { costOfFillings } from '../../data/economics/missingPrices.ts'
import '../index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  EagriCrops.insert({ _id: 'wheat', 'lpi:ID': 'wheat', 'lpi:NAZEV': 'Pšenice' })
})
afterAll(() => server.close())

const day = (month: number, date: number) => new Date(2025, month - 1, date, 8)
const year = { dateFrom: new Date(2025, 0, 1), dateTo: new Date(2025, 11, 31, 23, 59, 59) }

/** Kč of the wheat, of all other work, and of fuel that was taken by hand. */
async function economics() {
  const works = await jana.call<Activity[]>('Orvana_Activities_findByDates', year)
  const moves = await jana.call<PricedMove[]>('Orvana_Economics_GetPricedMoves', year)
  // A move drawn from several deliveries has several prices, and its cost is their sum.
  const costs = new Map(moves.map(({ _id, prices }) => [_id, prices.reduce((sum, { price }) => sum + price, 0)]))
  const priceList = {
    wages: wagesOf(works, hourlyRates(await jana.call<HourlyPrice[]>('Orvana_Users_GetHourlyPricesByDate', year))),
    cropsOf: cropsOnLand(await jana.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', year)),
    priceOfMove: (id: string) => costs.get(id) ?? 0,
    // Without machines and insurance, what remains is wages, fuel and inputs.
    machineById: () => undefined,
    insuranceOf: () => 0,
  }
  const priced = works.map(work => priceWork(onItsLand(work), priceList))
  const rows = worksByCrop(priced, () => ({ price: 0, items: [] }))
  // restOf gets the rows of the crops to leave out what they already bear, and costOfFillings
  // skips the moves of works, so nothing is counted twice.
  return [rows.get('wheat')?.costs, restOf(priced, new Map(), rows).costs, costOfFillings(moves)]
}

test('a year costs what was paid for all that was used in it, in whatever order it was written down', async () => {
  const ask = <T = string>(name: string, asked: object) => jana.call<T>(name, asked)
  await ask('Orvana_Users_SaveHourlyPrice', {
    user_id: jana.userId,
    price: 200,
    valid_from: year.dateFrom,
    valid_to: year.dateTo,
  })
  const field = (name: string) => ask('Orvana_Fields_CreateField', { name, size: 10, valid_from: new Date(2020, 0, 1) })
  const [wheat, meadow] = [await field('Lán'), await field('Louka')]
  // The wheat ends on 31 August, so the harvest of 1 August still belongs to it.
  const grown = { land_area_id: wheat, crop_id: 'wheat', valid_from: year.dateFrom, valid_to: day(8, 31) }
  await ask('Orvana_FieldCrops_SubmitFieldsCrop', grown)
  const store_id = await ask('Orvana_Stores_SubmitStore', { name: 'Dvůr', theme: { color: '#FFFFFF', dark: false } })
  // Both cards are counted on 1 March, which makes the February delivery and the tilling earlier
  // than the count.
  const card = (name: string, more: object) =>
    ask('Orvana_StoreItems_SubmitStoreItem', { store_id, name, opening_date: day(3, 1), ...more })
  const diesel = { type: 'fuel', fuel: 'diesel', unit: 'l', opening_amount: 200, opening_price: 30 }
  const tank = await card('Nafta', diesel)
  const urea = await card('Močovina', { type: 'other', unit: 't', opening_amount: 1, opening_price: 9000 })
  const move = (store_item_id: string, direction: 1 | -1, amount: number, date: Date, unit_price?: number) =>
    ask('Orvana_ItemMoves_SubmitItemMove', { store_item_id, direction, amount, date, unit_price })
  const work = (activity_type: string, from_date: Date, hours: number, consumed: number, more: object = {}) =>
    ask<Activity>('Kelmora_Activities_SubmitActivity', {
      activity_type,
      from_date,
      to_date: new Date(from_date.getTime() + hours * 3_600_000),
      driver_id: jana.userId,
      fuel: { consumed, unit: 'l', store_item_id: tank },
      ...more,
    })
  const on = (land_area_id: string) => ({ land_areas: [{ land_area_id, covered_area: 10 }] })
  // 0.15 t/ha on 10 ha is 1.5 t: the counted ton at 9000 and half a ton at 10,000.
  const spread = { id: 'a', input_type: 'other', input_name: 'Močovina', dose: 0.15, dose_unit: 't/ha' }

  await move(urea, 1, 2, day(3, 10), 10_000)
  await move(tank, 1, 300, day(4, 1), 32)
  // Written down before the works of spring, yet it must get what they leave: 250 l at 32, then 50
  // l at 36 from the July delivery.
  await work('harvesting', day(8, 1), 4, 300, on(wheat))
  await work('fertilizing', day(4, 5), 2, 50, { ...on(wheat), inputs: [{ ...spread, store_item_id: urea }] })
  const feeding = { name: 'Krmení', system_type: 'activity_system_type_livestock' }
  // The farm's own kind of work gets a type_id, which then serves as activity_type.
  const { type_id } = await ask<{ type_id: string }>('Orvana_UserActivities_Submit', feeding)
  // After the fertilising 150 l at 30 are left, so 30 of these 180 l come from the April delivery
  // at 32.
  await work(type_id, day(5, 10), 5, 180)
  const { _id: id } = await work('transport', day(6, 15), 1, 20)
  // before the count, and written down after it
  await move(tank, 1, 500, day(2, 15), 25)
  // Costs 100 × 25 from the February delivery. The 400 l left of that end with the count and must
  // not make later works cheaper.
  await work('tilling', day(2, 20), 3, 100, on(wheat))
  await move(tank, 1, 400, day(7, 1), 36)
  await work('cutting', day(9, 10), 2, 40, on(meadow))
  // Belongs to no work, so it shows up in the third sum alone.
  await move(tank, -1, 30, day(10, 1))
  // a slip that was taken back
  for (const activityType of ['stalling', 'transport'])
    await ask('Kelmora_Activities_ChangeActivityType', { id, activityType })

  expect(await economics()).toEqual([
    // tilling 3 h and 100 l at 25; fertilising 2 h, 50 l at 30, 1 t at 9000 and 0.5 t at 10,000; harvest 4 h, 250 l at 32
    // and 50 l at 36
    600 + 2500 + 400 + 1500 + 14_000 + 800 + 8000 + 1800,
    // feeding 5 h, 150 l at 30 and 30 l at 32; transport 1 h and 20 l at 32; the meadow 2 h and 40 l at 36
    1000 + 4500 + 960 + 200 + 640 + 400 + 1440,
    30 * 36,
  ])
})
