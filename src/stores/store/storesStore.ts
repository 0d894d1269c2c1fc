import type { ActionContext, Module } from 'vuex'
import { OrvApi } from '../../core/data/methodNames.ts'
import { answered, currentRoute, fieldPaths } from '../../platform/browser.ts'
import { call } from '../../platform/data.ts'
import type { ItemMove, ItemMoveFilters } from '../data/itemMoves.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import type { StoreItemFilters } from '../data/storeItemFilters.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoresApi } from '../data/stores.ts'
import { StoreScheduledMoveRulesApi } from '../data/storeScheduledMoveRules.ts'
import { noteRefusal } from './refusals.ts'
import { asOption, emptyOptions, localOptions, type Option, serverOptions, type ServerKey } from './selectOptions.ts'

const state = () => ({ selectOptions: emptyOptions() })
export type StoresState = ReturnType<typeof state>
type Context = ActionContext<StoresState, unknown>

const pageModules: Record<string, string> = {
  'stores.list': 'storesListStore',
  'store.detail': 'storeDetailStore',
  'storeItem.detail': 'storeItemDetailStore',
}

/** A failure is noted, and the caller goes on with the fallback. */
async function read<T, F>(work: Promise<T>, fallback: F): Promise<T | F> {
  const found = await answered(work)
  return found ? found.answer : fallback
}

/** The caller learns by the answer whether to close his dialog, and by `mustWork` why not. */
async function changed(work: Promise<unknown>): Promise<boolean> {
  try {
    await work
    return true
  } catch (failure) {
    noteRefusal(failure)
    return false
  }
}

const at = (key: string, member: string) => `selectOptions.${key}.${member}`

/** A change of what the server holds; then the page on screen shows it. `renamed` lists are asked for anew. */
const changing =
  <P>(send: (payload: P) => Promise<unknown>, ...renamed: ServerKey[]) =>
  async ({ commit, dispatch }: Context, payload: P): Promise<boolean> => {
    if (!(await changed(send(payload)))) return false
    for (const key of renamed) commit('updateField', { path: at(key, 'allItems'), value: false })
    await answered(dispatch('reloadData'))
    return true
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
  deleteStore: changing(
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
  deleteStoreItem: changing(
    ({ storeItem }: { storeItem: WithId }) => StoreItemsApi.deleteStoreItem.call(idOf(storeItem)),
    'storeItems',
  ),
  updateStoreItemOrder: changing(({ order }: Sent<typeof StoreItemsApi.updateStoreItemOrder>) =>
    StoreItemsApi.updateStoreItemOrder.call({ order }),
  ),
  mergeStoreItems: changing(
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
  fetchStoreItems(_: Context, { store_id, filters }: { store_id?: string; filters?: StoreItemFilters } = {}) {
    const asked = { ...(store_id && { store_id }), ...(filters && { filters }) }
    return read(StoreItemsApi.getStoreItems.call(asked as Sent<typeof StoreItemsApi.getStoreItems>), [])
  },
  fetchStoreItemsStats: (_: Context, { statsDate }: { statsDate?: Date }) =>
    read(StoreItemsApi.getStats.call({ date_to: statsDate }), undefined),
  fetchItemMoves: (_: Context, asked: { store_item_id: string; filters?: ItemMoveFilters }) =>
    read(ItemMovesApi.getItemMoves.call(asked as Sent<typeof ItemMovesApi.getItemMoves>), []),
  fetchStoreScheduledMoveRules: () => read(StoreScheduledMoveRulesApi.getStoreScheduledMoveRules.call({}), []),
  /** The first is the default one. */
  fetchCompanyBranches: () =>
    read(call(OrvApi.Users.UserApi.GetCompanies) as Promise<{ _id: string; name?: string }[]>, []),
}

const filling = Object.fromEntries([
  ...Object.entries(localOptions).map(([action, lists]) => [
    action,
    ({ commit }: Context) => {
      for (const [key, options] of Object.entries(lists as Record<string, () => Option[]>))
        commit('updateField', { path: at(key, 'items'), value: options() })
    },
  ]),
  ...Object.entries(serverOptions).map(([action, [key, name]]) => [
    action,
    ({ dispatch }: Context, { list }: { list?: readonly string[] } = {}) =>
      dispatch('fetchOptions', { key, promise: name, list }),
  ]),
]) as Record<keyof typeof localOptions | keyof typeof serverOptions, (context: Context, asked?: never) => unknown>

/** The one place through which the screens of warehouses speak with the server, and the lists that they share. */
const storesStore: Module<StoresState, unknown> = {
  namespaced: true,
  state,
  ...fieldPaths,
  actions: {
    async reloadData({ dispatch }) {
      const module = pageModules[String(currentRoute().name)]
      if (module) await dispatch(`${module}/fetchData`, {}, { root: true })
    },
    ...reading,
    ...changes,
    // the dialog of rules loads its list by itself
    submitStoreScheduledMoveRule: (_, { storeScheduledMoveRule: rule }: Rule) =>
      changed(StoreScheduledMoveRulesApi.submitStoreScheduledMoveRule.call(rule)),
    deleteStoreScheduledMoveRule: (_, { storeScheduledMoveRule: rule }: { storeScheduledMoveRule: WithId }) =>
      changed(StoreScheduledMoveRulesApi.deleteStoreScheduledMoveRule.call(idOf(rule))),
    ...filling,

    /** The crops that the moves come from, each once. */
    fetchActivityWithCropsOptions({ commit }, { itemMoves }: { itemMoves: readonly Partial<ItemMove>[] }): string[] {
      const names = [...new Set(itemMoves.flatMap(move => (move.crop_areas ?? []).map(area => area.crop_name)))]
      commit('updateField', { path: at('storeItemActivityCrops', 'items'), value: names })
      return names
    },

    /** Asks for all, once, or for ids that aren't known yet; what is known stays first. */
    async fetchOptions(
      { state: { selectOptions }, commit },
      { key, promise, list }: { key: ServerKey; promise: string; list?: readonly string[] },
    ): Promise<Option[]> {
      const known = (id: string) => selectOptions[key].items.some(({ value }) => value === id)
      if (list ? list.every(known) : selectOptions[key].allItems) return []
      const set = (member: string, value: unknown) => commit('updateField', { path: at(key, member), value })
      set('fetching', true)
      const found = await answered(call(promise, list ? { list } : {}) as Promise<Parameters<typeof asOption>[0][]>)
      const options = (found?.answer ?? []).map(asOption)
      if (found && list) {
        const { items } = selectOptions[key]
        set('items', [...items, ...options.filter(({ value }) => !items.some(item => item.value === value))])
      } else if (found) {
        set('allItems', true)
        set('items', options)
      }
      set('fetching', false)
      return found ? selectOptions[key].items : []
    },
  },
}

export default storesStore
