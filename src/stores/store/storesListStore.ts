import type { Module } from 'vuex'
import { fieldPaths, hasPage, latest, pathFor } from '../../platform/browser.ts'
import { type Failure, newId } from '../../platform/data.ts'
import type { StoreItem } from '../data/storeItems.ts'
import { StoreItemsApi, type StoreItemStats } from '../data/storeItemsApi.ts'
import { type Store, StoresApi } from '../data/stores.ts'
import type { Option } from './selectOptions.ts'

/** A card as the grid shows it. */
export type ListedItem = StoreItem & { stats?: StoreItemStats; crop?: string; link?: string }

export interface BranchGroup {
  _id: string
  name: string
  storeItems: ListedItem[]
}
export type ListedStore = Store & { storeItems: ListedItem[]; companyBranches: BranchGroup[]; link: string }

interface Branch {
  _id: string
  name?: string
}
type Stats = Readonly<Record<string, StoreItemStats>>
interface Loaded {
  stores: readonly Store[]
  storeItems: readonly StoreItem[]
  storeItemsStats: Stats | undefined
  companyBranches: readonly Branch[]
}

const state = () => ({
  stores: [] as ListedStore[],
  toolbarFilters: {
    /** Up to which day amounts are counted; without one, all that is booked. */
    statsDate: null as Date | null,
    search: '',
  },
  fetchingData: false,
  failure: undefined as Failure | undefined,
})
export type StoresListState = ReturnType<typeof state>

/** One group for each branch that has cards here; the first takes those without a branch. */
function groupsOf(items: ListedItem[], branches: readonly Branch[]): BranchGroup[] {
  if (!branches.length) return [{ _id: newId(), name: '', storeItems: items }]
  return branches
    .map(({ _id, name = '' }, i) => ({
      _id,
      name,
      storeItems: items.filter(item => item.company_branch_id === _id || (i === 0 && !item.company_branch_id)),
    }))
    .filter(group => group.storeItems.length)
}

function withStats({ stats: _, ...item }: ListedItem, stats: Stats | undefined): ListedItem {
  const own = stats?.[item._id]
  return { ...item, ...(own && { stats: own }) }
}

/** Loads of the list and of another day's amounts: what was asked last is shown. */
const asking = latest()
const pathTo = (route: string, id: string) => (hasPage(route) ? pathFor(route, { id }) : '')
/** Until a day is picked, it is today. */
const dayOf = ({ toolbarFilters }: StoresListState) => toolbarFilters.statsDate ?? new Date()

const storesListStore: Module<StoresListState, unknown> = {
  namespaced: true,
  state,
  ...fieldPaths,
  actions: {
    /** What is shown already stays if the server doesn't answer; `failure` then says why. */
    async fetchData({ state: current, commit, dispatch }) {
      commit('updateField', { path: 'fetchingData', value: true })
      const load = async () => {
        const [stores, storeItems, storeItemsStats, companyBranches] = await Promise.all([
          StoresApi.getStores.call({}),
          StoreItemsApi.getStoreItems.call({}),
          StoreItemsApi.getStats.call({ date_to: dayOf(current) }),
          dispatch('storesStore/fetchCompanyBranches', {}, { root: true }) as Promise<Branch[]>,
        ])
        await dispatch('fetchAdditionalData', { storeItems })
        const loaded: Loaded = { stores, storeItems, storeItemsStats, companyBranches }
        return (await dispatch('decorateStores', loaded)) as ListedStore[]
      }
      await asking(load(), value => commit('updateField', { path: 'stores', value }))
      await dispatch('noteOutcome')
    },

    /** An answer that came too late ends nothing: the newer question is still open. */
    noteOutcome({ commit }) {
      const { ready, failure } = asking.state
      commit('updateField', { path: 'failure', value: failure })
      if (ready || failure) commit('updateField', { path: 'fetchingData', value: false })
    },

    /** The names of the crops, which the form of a move asks for. */
    async fetchAdditionalData({ dispatch }, { storeItems }: { storeItems: readonly StoreItem[] }) {
      const list = storeItems.flatMap(item => item.crop_id ?? [])
      await dispatch('storesStore/fetchCropsOptions', { list }, { root: true })
    },

    decorateStores({ rootGetters }, { stores, storeItems, storeItemsStats, companyBranches }: Loaded): ListedStore[] {
      const getField = (rootGetters as Record<string, (path: string) => unknown>)['storesStore/getField']!
      const crops = getField('selectOptions.crops.items') as readonly Option[]
      const cropName = (id: string) => crops.find(({ value }) => value === id)?.text ?? ''
      return stores.map(store => {
        const items = storeItems
          .filter(item => item.store_id === store._id)
          .map(item => ({
            ...withStats(item, storeItemsStats),
            ...(item.crop_id && { crop: cropName(item.crop_id) }),
            link: pathTo('storeItem.detail', item._id),
          }))
        const link = pathTo('store.detail', store._id)
        return { ...store, storeItems: items, companyBranches: groupsOf(items, companyBranches), link }
      })
    },

    /** Another day: the cards stay, their amounts change. */
    async updateStoresStats({ state: current, commit, dispatch }) {
      // a load that is under way would be dropped, and with it what it brings
      if (current.fetchingData) return void (await dispatch('fetchData'))
      commit('updateField', { path: 'fetchingData', value: true })
      await asking(StoreItemsApi.getStats.call({ date_to: dayOf(current) }), stats => {
        const renewed = (items: ListedItem[]) => items.map(item => withStats(item, stats))
        const stores = current.stores.map(store => ({
          ...store,
          storeItems: renewed(store.storeItems),
          companyBranches: store.companyBranches.map(group => ({ ...group, storeItems: renewed(group.storeItems) })),
        }))
        commit('updateField', { path: 'stores', value: stores })
      })
      await dispatch('noteOutcome')
    },
  },
}

export default storesListStore
