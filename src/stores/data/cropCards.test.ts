/*
 * Checks which stores are offered for goods that have no card yet, in which order, and whether the
 * first is a usual place for them. Each row of the table describes a farm by its stores and their
 * cards. The test inserts them as a person made for that row, asks storesFor as the same person
 * and compares names and flag. The rows share one test server, which has to be up before the first
 * and is closed after the last. The test at the end replaces the collections by mocks and counts
 * how often the cards are read.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import { asUser } from '../../platform/server.ts'
import '../server/index.ts'
import { storesFor } from './cropCards.ts'
import { ItemMoves } from './itemMoves.ts'
import { marksOf } from './standing.ts'
import { StoreItems } from './storeItems.ts'
import { Stores } from './stores.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

/**
 * The unit alone tells these two apart: VJ makes a card one for seed, while grain in tonnes with
 * no moves can take a harvest.
 */
const [grain, seed] = [
  { type: 'crop', unit: 't' },
  { type: 'crop', unit: 'VJ' },
]
const [urea, diesel] = [{ type: 'fertilizer' }, { type: 'fuel', fuel: 'diesel' }]
/** A sowing of a day before its stock was counted was to take from it, and has been called off. */
const notSown = { ...grain, isSowingCalledOff: true }
type Farm = Record<string, (object & { isSowingCalledOff?: boolean })[]>

// Expected are the stores in order and whether the first is usual. With one grain card in "a" and
// two in "silo", the most alike is 2, so "silo" leads. An empty shed beside fertilizers leads too,
// but isn't usual, as there is another store to choose.
test.each<[string, Farm, string[], boolean, string?]>([
  ['no store at all', {}, [], true],
  ['a diesel tank alone', { tank: [diesel] }, [], true],
  ['one store, with nothing in it', { shed: [] }, ['shed'], true],
  ['an empty store beside a tank', { tank: [diesel], shed: [] }, ['shed'], true],
  ['an empty store beside fertilizers', { a: [urea], shed: [] }, ['shed', 'a'], false],
  ['a granary among others', { a: [urea], tank: [diesel], silo: [grain], empty: [] }, ['silo', 'a', 'empty'], true],
  ['one harvest in another store', { a: [grain], silo: [grain, grain] }, ['silo', 'a'], true],
  ['seed, which is no harvest', { a: [urea], b: [seed] }, ['a', 'b'], false],
  ['grain of which no seed was taken after all', { a: [urea], b: [notSown] }, ['b', 'a'], true],
  ['diesel among other goods', { a: [diesel, urea], b: [urea] }, ['b', 'a'], false],
  ['diesel and other goods in its only store', { a: [diesel, urea] }, ['a'], false],
  ['a tank that is older than its shed', { tank: [diesel], shed: [] }, ['shed'], true, 'fertilizer'],
  ['its fertilizers after the silo', { silo: [grain], tank: [diesel], b: [urea] }, ['b', 'silo'], true, 'fertilizer'],
  ['petrol to come beside diesel', { a: [urea], tank: [diesel] }, ['tank', 'a'], true, 'fuel'],
  ['straw to come beside grain', { a: [urea], b: [seed], silo: [grain] }, ['silo', 'a', 'b'], false, 'beddings'],
  ['seed to come beside seed', { silo: [grain], b: [seed] }, ['b', 'silo'], true, 'seed'],
])('where new goods can go on a farm with %s', async (name, farm, stores, isUsual, goods = 'harvest') => {
  // The row's name without spaces and signs gives each farm a person of its own.
  const { userId } = await server.person(`${name.replace(/\W/g, '')}@farma.cz`)
  const found = asUser(userId, () => {
    Object.entries(farm).forEach(([store, cards], order) => {
      const store_id = Stores.insert({ name: store, order, theme: { color: '#FFFFFF', dark: false } })
      for (const { isSowingCalledOff, ...card } of cards) {
        // The card comes last, so its own unit replaces the "t".
        const store_item_id = StoreItems.insert({ store_id, name: 'Karta', unit: 't', ...card })
        const sowing = { store_item_id, type: 'use', direction: -1, amount: 1, activity_id: 'setí' } as const
        // A use with an activity would mark the card as seed. Called off, it must not count, so
        // "b" still comes first for a harvest.
        if (isSowingCalledOff) ItemMoves.insert({ ...sowing, ...marksOf('waits', {}, true) })
      }
    })
    // Harvest and seed are both crops and differ only in the second argument.
    return ['harvest', 'seed'].includes(goods) ? storesFor('crop', goods === 'harvest') : storesFor(goods)
  })
  expect([found.stores.map(store => store.name), found.isUsual]).toEqual([stores, isUsual])
})

test('a card is looked at as often on a farm with very many stores', () => {
  let looks = 0
  const stores = Array.from({ length: 1000 }, (_, i) => ({ _id: `${i}` }))
  const cards = stores.map(({ _id }) => ({
    type: 'other',
    // Counts each read of a card's store. Sorting the cards by store once takes 1000 reads, while
    // going through all of them for each store would take a million.
    get store_id() {
      looks++
      return _id
    },
  }))
  const found = [
    vi.spyOn(StoreItems, 'find').mockReturnValue({ frozen: () => cards } as never),
    vi.spyOn(Stores, 'getStores').mockReturnValue({ fetch: () => stores } as never),
  ]
  expect(storesFor('other').stores).toHaveLength(1000)
  expect(looks).toBeLessThan(10_000)
  found.forEach(each => each.mockRestore())
})
