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
/**
 * A change of what the server holds; then the page on screen shows it. A refusal fails: whoever asked tells it.
 * It is stored before the page shows it: should the signal go in between, a form that waited would be filled in twice.
 */
const changing =
  <P>(send: (payload: P) => Promise<unknown>, ...renamed: ServerKey[]) =>
  async (context: Context, payload: P): Promise<void> => {
    await send(payload)
    void showChange(context, renamed)
  }
/** A page whose record is gone says so and leaves; whoever has deleted that himself is told it afterwards. */
const deleting =
  <P>(send: (payload: P) => Promise<unknown>, ...renamed: ServerKey[]) =>
  async (context: Context, payload: P): Promise<void> => {
    await send(payload)
    await showChange(context, renamed)
  }

type Sent<M extends { call(...args: never[]): unknown }> = Parameters<M['call']>[0]
interface WithId {
  _id: string
}
const idOf = ({ _id }: WithId) => ({ _id })

const changes = {
  submitStore: changing(
    ({ store }: { store: Sent<typeof StoresApi.submitStore> }) => StoresApi.submitStore.call(store),
    'stores',
  ),
  deleteStore: deleting(
    ({ store }: { store: WithId }) => StoresApi.deleteStore.call(idOf(store)),
    'stores',
    'storeItems',
  ),
  updateStoreOrder: changing(({ order }: Sent<typeof StoresApi.updateStoreOrder>) =>
    StoresApi.updateStoreOrder.call({ order }),
  ),
  submitStoreItem: changing(
    ({ storeItem }: { storeItem: Sent<typeof StoreItemsApi.submitStoreItem> }) =>
      StoreItemsApi.submitStoreItem.call(storeItem),
    'storeItems',
  ),
  deleteStoreItem: deleting(
    ({ storeItem }: { storeItem: WithId }) => StoreItemsApi.deleteStoreItem.call(idOf(storeItem)),
    'storeItems',
  ),
  relabelStoreItem: changing(
    (asked: Sent<typeof StoreItemsApi.relabel>) => StoreItemsApi.relabel.call(asked),
    'storeItems',
  ),
  updateStoreItemOrder: changing(({ order }: Sent<typeof StoreItemsApi.updateStoreItemOrder>) =>
    StoreItemsApi.updateStoreItemOrder.call({ order }),
  ),
  mergeStoreItems: deleting(
    ({ sourceItem, destinationItem }: Sent<typeof StoreItemsApi.mergeStoreItems>) =>
      StoreItemsApi.mergeStoreItems.call({ sourceItem, destinationItem }),
    'storeItems',
  ),
  submitItemMove: changing(({ itemMove }: { itemMove: Sent<typeof ItemMovesApi.submitItemMove> }) =>
    ItemMovesApi.submitItemMove.call(itemMove),
  ),
  transferStoreItem: changing(
    (asked: Sent<typeof StoreItemsApi.transferStoreItem>) => StoreItemsApi.transferStoreItem.call(asked),
    'storeItems',
  ),
  deleteItemMove: changing(({ itemMove }: { itemMove: WithId }) => ItemMovesApi.deleteItemMove.call(idOf(itemMove))),

  // the dialog of rules loads its list by itself
  async submitStoreScheduledMoveRule(_: Context, { storeScheduledMoveRule: rule }: Rule): Promise<void> {
    await StoreScheduledMoveRulesApi.submitStoreScheduledMoveRule.call(rule)
  },
  deleteStoreScheduledMoveRule: (_: Context, { storeScheduledMoveRule: rule }: { storeScheduledMoveRule: WithId }) =>
    StoreScheduledMoveRulesApi.deleteStoreScheduledMoveRule.call(idOf(rule)),
}

interface Rule {
  storeScheduledMoveRule: Sent<typeof StoreScheduledMoveRulesApi.submitStoreScheduledMoveRule>
}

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

/** The one place through which the screens of warehouses speak with the server, and the lists that they share. */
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
