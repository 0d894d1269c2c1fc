import type { Module, MutationTree } from 'vuex'
import { CompaniesApi } from '../../accounts/data/companies.ts'
import { act, answered, currentRoute, fieldPaths, type ModuleContext } from '../../platform/browser.ts'
import { call } from '../../platform/data.ts'
import type { ItemMove } from '../data/itemMoves.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoresApi } from '../data/stores.ts'
import { StoreScheduledMoveRulesApi } from '../data/storeScheduledMoveRules.ts'
import {
  asOption,
  emptyOptions,
  localOptions,
  type Option,
  type OptionsKey,
  type ServerKey,
  type ServerList,
  serverOptions,
} from './selectOptions.ts'

const state = () => ({ selectOptions: emptyOptions() })
export type StoresState = ReturnType<typeof state>

const mutations = {
  ...fieldPaths.mutations,
  setOptions(now, { key, ...known }: { key: OptionsKey } & Partial<ServerList>) {
    Object.assign(now.selectOptions[key], known)
  },
  setActivityCrops(now, names: readonly string[]) {
    now.selectOptions.storeItemActivityCrops.items = names
  },
} satisfies MutationTree<StoresState>
type Context = ModuleContext<StoresState, typeof mutations>

const reloading: Partial<Record<string, () => Promise<void>>> = {
  'stores.list': () => act('storesListStore/fetchData'),
  'store.detail': () => act('storeDetailStore/fetchData'),
  'storeItem.detail': () => act('storeItemDetailStore/fetchData'),
}
const reloadData = async (): Promise<void> => reloading[String(currentRoute().name)]?.()

/** A failure is noted, and the caller goes on with the fallback. */
async function read<T, F>(work: Promise<T>, fallback: F): Promise<T | F> {
  const found = await answered(work)
  return found ? found.answer : fallback
}

/** Lists whose names have changed are asked for anew. */
function showChange({ commit }: Context, renamed: readonly ServerKey[]): Promise<unknown> {
  for (const key of renamed) commit('setOptions', { key, allItems: false })
  return answered(reloadData())
}
interface Method<P> {
  call(payload: P): Promise<unknown>
}
/**
 * A change of what the server holds; then the page on screen shows it. A refusal fails: whoever asked tells it.
 * It is stored before the page shows it: should the signal go in between, a form that waited would be filled in twice.
 */
const changing =
  <P>(method: Method<P>, ...renamed: ServerKey[]) =>
  async (context: Context, payload: P): Promise<void> => {
    await method.call(payload)
    void showChange(context, renamed)
  }
/** A page whose record is gone says so and leaves; whoever has deleted that himself is told it afterwards. */
const deleting =
  <P>(method: Method<P>, ...renamed: ServerKey[]) =>
  async (context: Context, payload: P): Promise<void> => {
    await method.call(payload)
    await showChange(context, renamed)
  }

/** The dialog of rules loads its list by itself. */
const sending =
  <P>(method: Method<P>) =>
  async (_: Context, payload: P): Promise<void> =>
    void (await method.call(payload))

/** Of what a screen hands over, the server gets the record of this name. */
const only = <K extends string, P>(name: K, method: Method<P>): Method<Record<K, P>> => ({
  call: payload => method.call(payload[name]),
})
const onlyIdOf = <K extends string>(name: K, method: Method<{ _id: string }>): Method<Record<K, { _id: string }>> => ({
  call: payload => method.call({ _id: payload[name]._id }),
})

const changes = {
  submitStore: changing(only('store', StoresApi.submitStore), 'stores'),
  deleteStore: deleting(onlyIdOf('store', StoresApi.deleteStore), 'stores', 'storeItems'),
  updateStoreOrder: changing(StoresApi.updateStoreOrder),
  submitStoreItem: changing(only('storeItem', StoreItemsApi.submitStoreItem), 'storeItems'),
  deleteStoreItem: deleting(onlyIdOf('storeItem', StoreItemsApi.deleteStoreItem), 'storeItems'),
  relabelStoreItem: changing(StoreItemsApi.relabel, 'storeItems'),
  updateStoreItemOrder: changing(StoreItemsApi.updateStoreItemOrder),
  mergeStoreItems: deleting(StoreItemsApi.mergeStoreItems, 'storeItems'),
  submitItemMove: changing(only('itemMove', ItemMovesApi.submitItemMove)),
  transferStoreItem: changing(StoreItemsApi.transferStoreItem, 'storeItems'),
  deleteItemMove: changing(onlyIdOf('itemMove', ItemMovesApi.deleteItemMove)),
  submitStoreScheduledMoveRule: sending(
    only('storeScheduledMoveRule', StoreScheduledMoveRulesApi.submitStoreScheduledMoveRule),
  ),
  deleteStoreScheduledMoveRule: sending(
    onlyIdOf('storeScheduledMoveRule', StoreScheduledMoveRulesApi.deleteStoreScheduledMoveRule),
  ),
}

type Sent<M extends { call(...args: never[]): unknown }> = Parameters<M['call']>[0]

/** This program asks here for the branches alone; callers outside it ask for all else by these names. */
const reading = {
  fetchStore: async (_: Context, { id }: { id: string }) =>
    (await read(StoresApi.getStores.call({ list: [id] }), []))[0] ?? null,
  fetchStores: () => read(StoresApi.getStores.call({}), []),
  fetchStoreItem: async (_: Context, { id }: { id: string }) =>
    (await read(StoreItemsApi.getStoreItems.call({ list: [id] }), []))[0] ?? null,
  fetchStoreItems: (_: Context, { store_id, filters }: Sent<typeof StoreItemsApi.getStoreItems> = {}) =>
    read(StoreItemsApi.getStoreItems.call({ ...(store_id && { store_id }), ...(filters && { filters }) }), []),
  fetchStoreItemsStats: (_: Context, { statsDate }: { statsDate?: Date }) =>
    read(StoreItemsApi.getStats.call({ date_to: statsDate }), undefined),
  fetchItemMoves: (_: Context, asked: Sent<typeof ItemMovesApi.getItemMoves>) =>
    read(ItemMovesApi.getItemMoves.call(asked), []),
  fetchStoreScheduledMoveRules: () => read(StoreScheduledMoveRulesApi.getStoreScheduledMoveRules.call({}), []),
  /** The first is the default one. */
  fetchCompanyBranches: () => read(CompaniesApi.getBranches.call(), []),
}

interface SomeIds {
  list?: readonly string[]
}
/** Asks for all, once, or for ids that aren't known yet; what is known stays first. */
async function fetchOptions(
  { state: { selectOptions }, commit }: Context,
  { key, promise, list }: SomeIds & { key: ServerKey; promise: string },
): Promise<readonly Option[]> {
  const known = (id: string) => selectOptions[key].items.some(({ value }) => value === id)
  if (list ? list.every(known) : selectOptions[key].allItems) return []
  commit('setOptions', { key, fetching: true })
  const found = await answered(call(promise, list ? { list } : {}) as Promise<Parameters<typeof asOption>[0][]>)
  const options = (found?.answer ?? []).map(asOption)
  if (found && list) {
    const { items } = selectOptions[key]
    const added = options.filter(({ value }) => !items.some(item => item.value === value))
    commit('setOptions', { key, items: [...items, ...added] })
  } else if (found) commit('setOptions', { key, items: options, allItems: true })
  commit('setOptions', { key, fetching: false })
  return found ? selectOptions[key].items : []
}

type Filling = Record<keyof typeof localOptions, (context: Context) => void> &
  Record<keyof typeof serverOptions, (context: Context, asked?: SomeIds) => Promise<readonly Option[]>>
const filling = Object.fromEntries([
  ...Object.entries(localOptions).map(([action, lists]) => [
    action,
    ({ commit }: Context) => {
      for (const [key, options] of Object.entries(lists) as [OptionsKey, () => Option[]][])
        commit('setOptions', { key, items: options() })
    },
  ]),
  ...Object.entries(serverOptions).map(([action, [key, promise]]) => [
    action,
    (context: Context, asked?: SomeIds) => fetchOptions(context, { ...asked, key, promise }),
  ]),
]) as Filling

/** The changes of warehouses, after which the page on screen shows them, and the lists that its screens share. */
const storesStore = {
  state,
  getters: fieldPaths.getters,
  mutations,
  actions: {
    reloadData,
    ...reading,
    ...changes,
    ...filling,
    fetchOptions,

    /** The crops that the moves come from, each once. */
    fetchActivityWithCropsOptions(
      { commit }: Context,
      { itemMoves }: { itemMoves: readonly Partial<ItemMove>[] },
    ): string[] {
      const names = [...new Set(itemMoves.flatMap(move => (move.crop_areas ?? []).map(area => area.crop_name)))]
      commit('setActivityCrops', names)
      return names
    },
  },
} satisfies Module<StoresState, unknown>

export default storesStore
