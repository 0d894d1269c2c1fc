import { beforeEach, expect, test, vi } from 'vitest'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { act, stateOf } from '../../platform/store/browser/modules.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import storesStore from './storesStore.ts'

const route = vi.hoisted(() => ({ name: 'stores.list' }))
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  currentRoute: () => route,
}))

const fetchData = vi.fn()

/** What the server says to a method; a missing answer is a refusal. */
let answers: Record<string, unknown>
let calls: [name: string, argument: unknown][]
beforeEach(() => {
  freshStores({ storesStore, storesListStore: { actions: { fetchData } } })
  answers = {}
  calls = []
  fetchData.mockClear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  setRoad(async ({ name }, [argument]) => {
    calls.push([name, argument])
    if (!(name in answers)) throw new Failure(422, 'stores.refusals.amount')
    return answers[name]
  })
})

const CROPS = 'Orvana_Crops_GetSelectOptions'
const wheat = { text: 'Pšenice', value: 'wheat' }
const rape = { text: 'Řepka', value: 'rape' }

test('lists are asked for once, and for what isn’t known yet', async () => {
  const fetch = (list?: string[]) => act('storesStore/fetchCropsOptions', { ...(list && { list }) })
  const known = () => stateOf('storesStore').selectOptions.crops.items
  expect(await fetch([])).toEqual([])
  answers[CROPS] = [wheat]
  expect(await fetch(['wheat'])).toEqual([wheat])
  await fetch(['wheat'])
  answers[CROPS] = [{ ...wheat, text: 'jiná' }, rape]
  await fetch(['wheat', 'rape'])
  expect(known()).toEqual([wheat, rape])
  expect(calls).toEqual([
    [CROPS, { list: ['wheat'] }],
    [CROPS, { list: ['wheat', 'rape'] }],
  ])
  answers[CROPS] = [rape]
  await fetch()
  expect(await fetch()).toEqual([])
  expect(known()).toEqual([rape])
  expect(calls).toHaveLength(3)
})

test('a move is stored though the signal goes before the page shows it', async () => {
  fetchData.mockReturnValueOnce(new Promise(() => {}))
  answers['Orvana_ItemMoves_SubmitItemMove'] = 'id'
  await act('storesStore/submitItemMove', { itemMove: { store_item_id: 'urea', amount: 12 } } as never)
  expect(fetchData).toHaveBeenCalledOnce()
})

test('a change that went through shows on the page and in the lists, a refused one says why', async () => {
  const submit = () => act('storesStore/submitStoreItem', { storeItem: { store_id: 'sklad', name: 'Ledek' } })
  await expect(submit()).rejects.toMatchObject({ reason: 'stores.refusals.amount' })
  expect(fetchData).not.toHaveBeenCalled()

  answers = { Orvana_StoreItems_SubmitStoreItem: 'id', Orvana_StoreItems_GetSelectOptions: [{ value: 'id' }] }
  await act('storesStore/fetchStoreItemsOptions')
  await submit()
  expect(fetchData).toHaveBeenCalledOnce()
  await act('storesStore/fetchStoreItemsOptions')
  expect(calls.filter(([name]) => name === 'Orvana_StoreItems_GetSelectOptions')).toHaveLength(2)
  expect(await act('storesStore/fetchStore', { id: 'gone' })).toBeNull()
})
