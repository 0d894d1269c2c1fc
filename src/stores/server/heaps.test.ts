/*
 * Runs stock cards for goods lying on fields through one test server that the cases share,
 * checking their names and amounts. Fields and activities are inserted directly as the person, so
 * the hooks that book moves and rename cards still run, while stores, cards and transfers go
 * through the server's methods. Each case makes a person of its own, since `held` lists whatever
 * cards that person has and the comparisons are exact, order included.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { Activities } from '../../activities/data/activityRecords.ts'
import { Fields } from '../../fields/data/fields.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { StoreItem } from '../data/storeItems.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const day = new Date('2024-10-02T08:00:00')
const theme = { color: '#FFFFFF', dark: false }
const addStore = (by: Client, name: string) => by.call<string>('Orvana_Stores_SubmitStore', { name, theme })
const addFields = (by: Client, ...names: string[]) =>
  asUser(by.userId, () => names.map(name => Fields.insert({ name, size: 8, valid_from: day } as never)))
const held = async (by: Client) =>
  (await by.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})).map(card => [card.name, card.current_amount])

test('manure that was brought to a field has a card of its own, which is called by the field too', async () => {
  const jana = await server.person('jana@farma.cz')
  const [horka, luka] = addFields(jana, 'Horka', 'Luka') as [string, string]
  const work = (activity_type: string, land_area_id: string, more: object) =>
    asUser(jana.userId, () => {
      const land_areas = [{ land_area_id, covered_area: 8 }]
      return Activities.insert({ from_date: day, to_date: day, activity_type, land_areas, ...more } as never)
    })
  const bring = (field: string, amount: number) => {
    const manure = { fertilizer_id: 'hnuj', fertilizer_name: 'Hnůj skotu' }
    work('movingToField', field, { activity_data: { ...manure, amount, unit: 't', store_item_id: '0' } })
  }
  bring(horka, 200)
  bring(horka, 50)
  bring(luka, 30)
  // The work is on Luka, where 30 t lie, but the input names no field, so `cardFor` looks among
  // cards on none and the 16 t come off a separate card.
  const used = { input_id: 'hnuj', input_name: 'Hnůj skotu', store_item_id: '0', dose: 16, dose_unit: 't' }
  work('fertilizing', luka, { inputs: [{ id: 'a', input_type: 'fertilizer', ...used }] })
  const others = [
    ['Hnůj skotu – Luka', 30],
    ['Hnůj skotu', -16],
  ]
  // Both loads for Horka meet on one card: 200 + 50 = 250.
  expect(await held(jana)).toEqual([['Hnůj skotu – Horka', 250], ...others])

  // Renaming the field sets off the update hook in `heaps.ts`, which swaps the ending of the
  // card's name and leaves its amount alone.
  await jana.call('Orvana_Fields_UpdateFieldName', { _id: horka, name: 'U lesa' })
  expect(await held(jana)).toEqual([['Hnůj skotu – U lesa', 250], ...others])
  // Relies on the heap being listed first, as the comparison above has shown.
  const [heap] = await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
  const destination_store_id = await addStore(jana, 'Hnojiště')
  const carried = { source_store_item_id: heap!._id, destination_store_id, amount: 40 }
  await jana.call('Orvana_StoreItems_TransferStoreItem', carried)
  // 250 - 40 leaves 210; what was carried off loses the field's name and isn't set against the
  // -16.
  expect(await held(jana)).toEqual([['Hnůj skotu – U lesa', 210], ...others, ['Hnůj skotu', 40]])
})

// The last name is cut to 200 characters: 8 for the word, 3 for the dash with its spaces, 189 of
// the field.
test.each([
  ['lies on a field', 'Digestát', ['Horka'], 'Digestát – Horka'],
  ['was named after its field', 'Hnůj na Horka', ['Horka'], 'Hnůj na Horka'],
  ['turns out to lie on another', 'Digestát', ['Horka', 'Luka'], 'Digestát – Luka'],
  ['turns out to lie on none', 'Digestát', ['Horka', null], 'Digestát'],
  ['lies on a field with a very long name', 'Digestát', ['x'.repeat(200)], `Digestát – ${'x'.repeat(189)}`],
])('a card that %s: %s on %j is called %s', async (what, name, places, called) => {
  const by = await server.person(`${what.replace(/\W/g, '')}@farma.cz`)
  const store_id = await addStore(by, 'Sklad')
  // A null place stays null, which takes the card off its field.
  const [first, ...others] = places.map(place => place && addFields(by, place)[0])
  const card = { store_id, name, type: 'fertilizer', unit: 't', land_area_id: first }
  const _id = await by.call('Orvana_StoreItems_SubmitStoreItem', card)
  // Only the field is sent, so the new name is built from the stored one, after the former field's
  // ending is removed.
  for (const land_area_id of others) await by.call('Orvana_StoreItems_SubmitStoreItem', { _id, land_area_id })
  expect(await held(by)).toEqual([[called, 0]])
})
