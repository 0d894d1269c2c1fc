import type { Module, MutationTree } from 'vuex'
import { act, fieldPaths, hasPage, latest, type ModuleContext, pathFor, put } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import type { StoreItem } from '../data/storeItems.ts'
import { StoreItemsApi, type StoreItemStats } from '../data/storeItemsApi.ts'
import { type Store, StoresApi } from '../data/stores.ts'
import { type Branch, type BranchGroup, groupsOf } from './branchGroups.ts'
import { optionNames } from './optionNames.ts'

/** A card as the grid shows it. */
export type ListedItem = StoreItem & { stats?: StoreItemStats; crop?: string; link?: string }

export type ListedStore = Store & { storeItems: ListedItem[]; companyBranches: BranchGroup<ListedItem>[]; link: string }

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

const mutations = {
  ...fieldPaths.mutations,
  setStores: put('stores'),
  setToolbarFilters: put('toolbarFilters'),
  setFetchingData: put('fetchingData'),
  setFailure: put('failure'),
} satisfies MutationTree<StoresListState>
type Context = ModuleContext<StoresListState, typeof mutations>

function withStats({ stats: _, ...item }: ListedItem, stats: Stats | undefined): ListedItem {
  const own = stats?.[item._id]
  return { ...item, ...(own && { stats: own }) }
}

/** Loads of the list and of another day's amounts: what was asked last is shown. */
const asking = latest()
const pathTo = (route: string, id: string) => (hasPage(route) ? pathFor(route, { id }) : '')
/** Until a day is picked, it is today. */
const dayOf = ({ toolbarFilters }: StoresListState) => toolbarFilters.statsDate ?? new Date()

/** What is shown already stays if the server doesn't answer; `failure` then says why. */
async function fetchData(context: Context): Promise<void> {
  const { state: current, commit } = context
  commit('setFetchingData', true)
  const load = async () => {
    const [stores, storeItems, storeItemsStats, companyBranches] = await Promise.all([
      StoresApi.getStores.call({}),
      StoreItemsApi.getStoreItems.call({}),
      StoreItemsApi.getStats.call({ date_to: dayOf(current) }),
      act('storesStore/fetchCompanyBranches'),
    ])
    await fetchAdditionalData(context, { storeItems })
    return decorateStores(context, { stores, storeItems, storeItemsStats, companyBranches })
  }
  await asking(load(), stores => commit('setStores', stores))
  noteOutcome(context)
}

/** An answer that came too late ends nothing: the newer question is still open. */
function noteOutcome({ commit }: Context): void {
  const { ready, failure } = asking.state
  commit('setFailure', failure)
  if (ready || failure) commit('setFetchingData', false)
}

/** The names of the crops, which the form of a move asks for. */
async function fetchAdditionalData(_: Context, { storeItems }: { storeItems: readonly StoreItem[] }): Promise<void> {
  await act('storesStore/fetchCropsOptions', { list: storeItems.flatMap(item => item.crop_id ?? []) })
}

function decorateStores(_: Context, { stores, storeItems, storeItemsStats, companyBranches }: Loaded): ListedStore[] {
  const { nameOf } = optionNames()
  return stores.map(store => {
    const items = storeItems
      .filter(item => item.store_id === store._id)
      .map(item => ({
        ...withStats(item, storeItemsStats),
        ...(item.crop_id && { crop: nameOf('crops', item.crop_id) }),
        link: pathTo('storeItem.detail', item._id),
      }))
    const link = pathTo('store.detail', store._id)
    return { ...store, storeItems: items, companyBranches: groupsOf(items, companyBranches), link }
  })
}

/** Another day: the cards stay, their amounts change. */
async function updateStoresStats(context: Context): Promise<void> {
  const { state: current, commit } = context
  // a load that is under way would be dropped, and with it what it brings
  if (current.fetchingData) return fetchData(context)
  commit('setFetchingData', true)
  await asking(StoreItemsApi.getStats.call({ date_to: dayOf(current) }), stats => {
    const renewed = (items: ListedItem[]) => items.map(item => withStats(item, stats))
    const stores = current.stores.map(store => ({
      ...store,
      storeItems: renewed(store.storeItems),
      companyBranches: store.companyBranches.map(group => ({ ...group, storeItems: renewed(group.storeItems) })),
    }))
    commit('setStores', stores)
  })
  noteOutcome(context)
}

const storesListStore = {
  state,
  getters: fieldPaths.getters,
  mutations,
  actions: { fetchData, updateStoresStats, fetchAdditionalData, decorateStores },
} satisfies Module<StoresListState, unknown>

export default storesListStore
