/*
 * Checks which cards are offered for a crop, a harvest or a fertiliser, and in what order. All
 * cases share one server, one user and the cards set up before them, and only read these, so they
 * don't depend on each other's order. A card added to the setup may turn up in several expected
 * lists.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { StoreHelpers } from '../data/storeHelpers.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
/**
 * Ids by name, filled during the setup, so that the cases can speak of cards by name.
 */
const cards: Record<string, string> = {}
const fields: Record<string, string> = {}
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const theme = { color: '#FFFFFF', dark: false }
  const store_id = await jana.call<string>('Orvana_Stores_SubmitStore', { name: 'Sýpka', theme })
  // `more` is spread last, so a card can replace the type `crop`.
  const add = async (name: string, more: object) =>
    (cards[name] = await jana.call('Orvana_StoreItems_SubmitStoreItem', { store_id, name, type: 'crop', ...more }))
  await add('sláma', { type: 'beddings', crop_id: 'wheat', unit: 't' })
  await add('zrno', { crop_id: 'wheat', unit: 't' })
  await add('osivo', { crop_id: 'wheat', unit: 'VJ' })
  await add('řepka', { crop_id: 'rape', unit: 't' })
  await add('seno', { type: 'feeds', unit: 't' })
  await add('staré', { crop_id: 'wheat', unit: 't' })
  // Its id stays in `cards`, because one case has a record that still names the deleted card.
  await jana.call('Orvana_StoreItems_DeleteStoreItem', { _id: cards.staré })
  for (const name of ['Horka', 'Luka', 'Dolina'])
    fields[name] = asUser(jana.userId, () => Fields.insert({ name, size: 8, valid_from: new Date(2020, 0) } as never))
  const manure = { type: 'fertilizer', fertilizer_id: 'manure', unit: 't' }
  // The opening amounts carry the expected order of the heaps: 900, 200, 150 and none. A heap on
  // the field in question comes before them, but only while something is left of it or the record
  // already names it.
  await add('na Horce', { ...manure, land_area_id: fields.Horka, opening_amount: 200 })
  await add('hnojiště', { ...manure, opening_amount: 900 })
  await add('na Luce', { ...manure, land_area_id: fields.Luka, opening_amount: 150 })
  await add('na Dolině', { ...manure, land_area_id: fields.Dolina })
})
afterAll(() => server.close())

const { getCropStoresOptions, getFertilizerStoresOptions, getYieldStoresOptions } = StoreHelpers
// The offers are wrapped in functions because the table is built before `beforeAll` runs, when
// `cards` and `fields` are still empty.
test.each([
  ['no crop', () => getCropStoresOptions(undefined), ['0']],
  ['seed by weight', () => getCropStoresOptions('wheat', 'kg'), ['zrno', '0']],
  ['seed in sowing units', () => getCropStoresOptions('wheat', 'VJ'), ['osivo', '0']],
  [
    'a deleted card that the record names',
    () => getCropStoresOptions('wheat', 'kg', cards.staré),
    ['zrno', 'staré', '0'],
  ],
  ['a harvest', () => getYieldStoresOptions('harvesting'), ['0', 'sláma', 'zrno', 'osivo', 'řepka', 'seno', '-1']],
  [
    'a harvest of two crops, the last one leading',
    () => getYieldStoresOptions('harvesting', [{ crop_id: 'wheat' }, null, { crop_id: 'rape' }]),
    ['0', 'řepka', 'zrno', 'sláma', 'osivo', 'seno', '-1'],
  ],
  [
    'manure on a field where a heap of it lies',
    () => getFertilizerStoresOptions('manure', undefined, [fields.Luka]),
    ['0', 'na Luce', 'hnojiště', 'na Horce', 'na Dolině'],
  ],
  [
    'manure on a field whose heap is used up',
    () => getFertilizerStoresOptions('manure', undefined, [fields.Dolina]),
    ['0', 'hnojiště', 'na Horce', 'na Luce', 'na Dolině'],
  ],
  [
    'the work that has used up its heap',
    () => getFertilizerStoresOptions('manure', cards['na Dolině'], [fields.Dolina]),
    ['0', 'na Dolině', 'hnojiště', 'na Horce', 'na Luce'],
  ],
])('the cards offered for %s', (_, offered, expected) => {
  const nameOf = new Map(Object.entries(cards).map(([name, id]) => [id, name]))
  const options = asUser(jana.userId, offered)
  // Values that belong to no card, such as '0' and '-1', are compared as they are.
  expect(options.map(({ value }) => nameOf.get(value) ?? value)).toEqual(expected)
  // Checks the label only where `zrno` is offered; elsewhere the fallback lets the line pass.
  expect(options.find(({ value }) => value === cards.zrno)?.label ?? 'Sýpka / zrno').toBe('Sýpka / zrno')
})
