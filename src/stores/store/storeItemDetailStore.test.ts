/*
 * Runs `storesStore` and `storeItemDetailStore` together against a table of server answers, keyed
 * by method name. The browser platform is put together from its separate modules, with the route
 * and the state of the signal faked. The tests go through the actions, as callers do, and then
 * look at the state or at what an action gives back.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setRoad } from '../../platform/methods/method.ts'
import { act, stateOf } from '../../platform/store/browser/modules.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import type { ItemMove } from '../data/itemMoves.ts'
import type { ItemMovesFound } from '../data/itemMovesApi.ts'
import type { StoreItem } from '../data/storeItems.ts'
import storeItemDetailStore from './storeItemDetailStore.ts'
import storesStore from './storesStore.ts'

/**
 * `vi.mock` is lifted above the imports, so what its factory reads has to be hoisted as well.
 */
const device = vi.hoisted(() => ({ answers: false }))
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  currentRoute: () => ({ name: 'storeItem.detail' }),
  // The flag is read at each call, so a test can bring the signal back in the middle of a load.
  isRemembering: () => device.answers,
}))

const wheat = {
  _id: 'psenice',
  store_id: 'sklad',
  type: 'crop',
  unit: 't',
  crop_id: 'wheat',
  company_branch_id: 'dvur',
}
const silo = { _id: 'sklad', name: 'Silo' }
/**
 * The direction gives the change its sign: 5 comes in as 5, while the sale of 2 below is shown as
 * -2 and, at 5000 each, as a price of 10000.
 */
const harvest = { _id: 'sklizen', amount: 5, direction: 1, crop_areas: [{ crop_name: 'Pšenice' }], machine_id: 'john' }
const sale = { _id: 'prodej', amount: 2, direction: -1, unit_price: 5000, note: 'Mlýn' }
const features = { hasActivityCrop: true, hasProductQuality: false, hasMoisture: false }

/** What the server says to a method that is asked for all, or for some. */
const answers: Record<string, (asked?: { list?: string[] }) => unknown> = {
  // Any other id finds no card, which the load turns into a 404.
  Orvana_StoreItems_GetStoreItems: asked => (asked?.list?.includes('psenice') ? [wheat] : []),
  Orvana_StoreItems_GetStats: () => ({ psenice: { amount: 3 } }),
  Orvana_Stores_GetStores: () => [silo],
  Orvana_ItemMoves_GetItemMovesPage: () => ({
    itemMoves: [harvest, sale],
    totalItems: 2,
    amount: 3,
    price: 1,
    features,
  }),
  Orvana_Crops_GetSelectOptions: () => [{ text: 'Pšenice ozimá', value: 'wheat' }],
  // one that is sold can't be chosen any more
  Kelmora_Machines_GetSelectOptions: asked => (asked?.list ? [{ _id: 'john', name: 'John Deere' }] : []),
  // There have to be two branches, as `branchOf` names none when a farm has a single one.
  Orvana_User_GetCompaniesSelectOptions: () => [
    { text: 'Statek', value: 'statek' },
    { text: 'Dvůr', value: 'dvur' },
  ],
}
beforeEach(() => {
  freshStores({ storesStore, storeItemDetailStore })
  // One test puts a road of its own in place, so the table is set again before each. A method that
  // the table lacks makes the call fail.
  setRoad(async ({ name }, [asked]) => answers[name]!(asked as { list?: string[] }))
})

const namedWheat = { ...wheat, crop: 'Pšenice ozimá', companyBranch: 'Dvůr' }

test('a card and its moves are shown with the names of what they speak of', async () => {
  await act('storeItemDetailStore/fetchInitialData', { id: 'psenice' })
  expect(stateOf('storeItemDetailStore')).toMatchObject({
    store: silo,
    storeItem: { ...namedWheat, left: 3 },
    itemMoves: [
      { _id: 'sklizen', unit: 't', change: 5, activityCrop: 'Pšenice', machine: 'John Deere' },
      { _id: 'prodej', unit: 't', change: -2, told: 'Mlýn', price: 10_000 },
    ],
    itemMovesFeatures: features,
    fetchingInitialData: false,
  })
  // The same state is used again, so this also shows that the wheat card doesn't stay when the
  // next one isn't found.
  await act('storeItemDetailStore/fetchInitialData', { id: 'smazana' })
  expect(stateOf('storeItemDetailStore')).toMatchObject({ storeItem: null, failure: { error: 404 } })
})

// The device remembers a stock of 0 and the server says 3. The load has to drop the 0 and ask
// again once the moves are there.
test('the stock of a card that was opened without a signal is as new as its moves', async () => {
  let signal = () => {}
  const returns = new Promise<void>(resolve => (signal = resolve))
  device.answers = true
  setRoad(async ({ name }, [asked]) => {
    // The moves hang until `signal` is called, as they would on a device that waits for its
    // connection.
    if (name === 'Orvana_ItemMoves_GetItemMovesPage') await returns
    const remembered = device.answers && name === 'Orvana_StoreItems_GetStats' && { psenice: { amount: 0 } }
    return remembered || answers[name]!(asked as { list?: string[] })
  })
  const shown = act('storeItemDetailStore/fetchInitialData', { id: 'psenice' })
  // Lets the other questions be answered from memory while the moves still hang. Without this turn
  // the flag would drop too early and nothing would have to be asked twice.
  await new Promise(resolve => setTimeout(resolve))
  // The flag has to drop before the moves arrive, or the repeated question would get the
  // remembered 0 again.
  device.answers = false
  signal()
  await shown
  expect(stateOf('storeItemDetailStore').storeItem).toMatchObject({ left: 3 })
})

test('callers outside the program name a card by themselves', async () => {
  const storeItem = wheat as StoreItem
  expect(await act('storeItemDetailStore/fetchAdditionalData', { storeItem })).toEqual(silo)
  // `fetchAdditionalData` asks for the crop's name but not for the branches; without this list the
  // card would come back with no `companyBranch`.
  await act('storesStore/fetchCompanyBranchesOptions')
  expect(await act('storeItemDetailStore/decorateStoreItem', { storeItem })).toEqual(namedWheat)
  const itemMoves = [sale] as ItemMove[]
  const [move] = await act('storeItemDetailStore/decorateItemMoves', { storeItem, itemMoves })
  expect(move).toMatchObject({ unit: 't', change: -2 })
  await act('storeItemDetailStore/determineItemMovesFeatures', { features } as ItemMovesFound)
  expect(stateOf('storeItemDetailStore').itemMovesFeatures).toEqual(features)
})
