import { beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'vuex'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { mustWork } from './refusals.ts'
import storesStore, { type StoresState } from './storesStore.ts'

const route = vi.hoisted(() => ({ name: 'stores.list' }))
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  currentRoute: () => route,
}))

const fetchData = vi.fn()
const opened = () =>
  createStore<{ storesStore: StoresState }>({
    modules: { storesStore, storesListStore: { namespaced: true, actions: { fetchData } } },
  })

/** What the server says to a method; a missing answer is a refusal. */
let answers: Record<string, unknown>
let calls: [name: string, argument: unknown][]
beforeEach(() => {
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
  const store = opened()
  const fetch = (list?: string[]) => store.dispatch('storesStore/fetchCropsOptions', { ...(list && { list }) })
  const known = () => store.getters['storesStore/getField']('selectOptions.crops.items') as unknown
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

test('a change that went through shows on the page and in the lists, a refused one says why', async () => {
  const store = opened()
  const submit = () => store.dispatch('storesStore/submitStoreItem', { storeItem: { name: 'Ledek' } })
  expect(await submit()).toBe(false)
  await expect(mustWork(submit())).rejects.toMatchObject({ reason: 'stores.refusals.amount' })
  expect(fetchData).not.toHaveBeenCalled()

  answers = { Orvana_StoreItems_SubmitStoreItem: 'id', Orvana_StoreItems_GetSelectOptions: [{ value: 'id' }] }
  await store.dispatch('storesStore/fetchStoreItemsOptions')
  expect(await submit()).toBe(true)
  expect(fetchData).toHaveBeenCalledOnce()
  await store.dispatch('storesStore/fetchStoreItemsOptions')
  expect(calls.filter(([name]) => name === 'Orvana_StoreItems_GetSelectOptions')).toHaveLength(2)
  expect(await store.dispatch('storesStore/fetchStore', { id: 'gone' })).toBeNull()
})
