import type { Module, MutationTree } from 'vuex'
import { act, fieldPaths, hasPage, latest, type ModuleContext, pathFor } from '../../platform/browser.ts'
import { Failure, same } from '../../platform/data.ts'
import type { StoreItem } from '../data/storeItems.ts'
import { StoreItemsApi, type StoreItemStats } from '../data/storeItemsApi.ts'
import { type Store, StoresApi } from '../data/stores.ts'
import { optionNames } from './optionNames.ts'
import { outcomeOf } from './outcome.ts'

/** A card with all that the table of a store tells of it. */
export type DecoratedItem = StoreItem & {
  stats?: StoreItemStats
  link: string
  typeText: string
  companyBranch?: string
  /** Name of the fuel, crop, fertilizer or product that it holds. */
  product?: string
  crop?: string
  landArea?: string
}
type Stats = Readonly<Record<string, StoreItemStats>>

const noFilters = () => ({
  companyBranches: [] as string[],
  storeItemTypes: [] as string[],
  fuels: [] as string[],
  crops: [] as string[],
  fertilizers: [] as string[],
  landAreas: [] as string[],
  plantsProtections: [] as string[],
})

/** Which columns and filters the cards call for. */
const featuresOf = (items: readonly DecoratedItem[]) => ({
  hasCompanyBranch: items.some(item => item.companyBranch),
  hasLandArea: items.some(item => item.landArea),
  hasFuel: items.some(item => item.fuel && item.product),
  hasCrop: items.some(item => item.crop_id && item.product),
  hasFertilizer: items.some(item => item.fertilizer_id && item.product),
  hasPlantsProtection: items.some(item => item.plants_protection_id && item.product),
})
export type StoreItemsFeatures = ReturnType<typeof featuresOf>

const state = () => ({
  store: null as Store | null,
  storeItems: [] as DecoratedItem[],
  /** How many cards the store has without filters. */
  storeItemsLength: 0,
  storeItemsFeatures: featuresOf([]),
  filters: noFilters(),
  defaultFilters: noFilters(),
  toolbarFilters: {
    /** Up to which day amounts are counted; without one, all that is booked until now. */
    statsDate: null as Date | null,
    search: '',
  },
  fetchingInitialData: true,
  fetchingData: false,
  failure: undefined as Failure | undefined,
})
export type StoreDetailState = ReturnType<typeof state>

const mutations = {
  ...fieldPaths.mutations,
  write: (now, values: Partial<StoreDetailState>) => void Object.assign(now, values),
} satisfies MutationTree<StoreDetailState>
type Context = ModuleContext<StoreDetailState, typeof mutations>

/** Loads, and changes of the day: what was asked last is shown. */
const asking = latest()
const dayOf = ({ toolbarFilters }: StoreDetailState) => toolbarFilters.statsDate ?? new Date()

/** What a card holds, by the field that says so, and the list that names it. The first one that is filled in counts. */
const products = [
  ['fuel', 'fuels'],
  ['crop_id', 'crops'],
  ['fertilizer_id', 'fertilizers'],
  ['plants_protection_id', 'plantsProtections'],
] as const
const named = [
  ['crop_id', 'fetchCropsOptions'],
  ['fertilizer_id', 'fetchFertilizersOptions'],
  ['land_area_id', 'fetchLandAreasOptions'],
  ['plants_protection_id', 'fetchPlantsProtectionsOptions'],
] as const

/** Nothing of the store that was shown before stays: a change would reach the wrong one. */
async function fetchInitialData(context: Context, { id }: { id: string }): Promise<void> {
  const empty = { store: null, storeItems: [], storeItemsLength: 0, filters: noFilters() }
  context.commit('write', { fetchingInitialData: true, failure: undefined, ...empty })
  await load(context, id)
}
async function fetchData(context: Context): Promise<void> {
  const { store } = context.state
  if (store) await load(context, store._id)
}

async function load(context: Context, id: string): Promise<void> {
  const { state: current, commit } = context
  const ask = async () => {
    await Promise.all([
      act('storesStore/fetchCompanyBranchesOptions'),
      act('storesStore/fetchStoreItemTypesOptions'),
      act('storesStore/fetchFuelsOptions'),
    ])
    const filters = { ...current.filters, defaultCompanyBranch: optionNames().defaultBranch }
    const [[store], storeItems, storeItemsStats] = await Promise.all([
      StoresApi.getStores.call({ list: [id] }),
      StoreItemsApi.getStoreItems.call({ store_id: id, filters }),
      StoreItemsApi.getStats.call({ date_to: dayOf(current) }),
    ])
    if (!store) throw new Failure(404, 'stores.refusals.noStore')
    await fetchAdditionalData(context, { storeItems })
    return { store, storeItems: decorateStoreItems(context, { storeItems, storeItemsStats }) }
  }
  commit('write', { fetchingData: true })
  await asking(ask(), ({ store, storeItems }) => {
    const isWhole = same(current.filters, current.defaultFilters)
    const storeItemsLength = isWhole ? storeItems.length : Math.max(current.storeItemsLength, storeItems.length)
    commit('write', { store, storeItems, storeItemsLength })
    determineStoreItemsFeatures(context)
  })
  noteOutcome(context)
}

function noteOutcome({ commit }: Context): void {
  const outcome = outcomeOf(asking.state, { store: null })
  if (outcome) commit('write', outcome)
}

/** The names of what the cards hold and where it lies. */
async function fetchAdditionalData(_: Context, { storeItems }: { storeItems: readonly StoreItem[] }): Promise<void> {
  await Promise.all(
    named.map(async ([field, action]) => {
      const list = storeItems.flatMap(item => item[field] || [])
      if (list.length) await act(`storesStore/${action}`, { list })
    }),
  )
}

function decorateStoreItems(
  _: Context,
  { storeItems, storeItemsStats }: { storeItems: readonly StoreItem[]; storeItemsStats?: Stats },
): DecoratedItem[] {
  const { nameOf, branchOf } = optionNames()
  return storeItems.map(item => {
    const [field, list] = products.find(([name]) => item[name]) ?? []
    const product = field && nameOf(list, item[field])
    const companyBranch = branchOf(item.company_branch_id)
    const stats = storeItemsStats?.[item._id]
    return {
      ...item,
      ...(stats && { stats }),
      link: hasPage('storeItem.detail') ? pathFor('storeItem.detail', { id: item._id }) : '',
      typeText: nameOf('storeItemTypes', item.type),
      ...(companyBranch !== undefined && { companyBranch }),
      ...(product !== undefined && { product }),
      ...(field === 'crop_id' && { crop: product }),
      ...(item.land_area_id && { landArea: nameOf('landAreas', item.land_area_id) }),
    }
  })
}

function determineStoreItemsFeatures({ state: { storeItems }, commit }: Context): void {
  commit('write', { storeItemsFeatures: featuresOf(storeItems) })
}

/** Another day: the cards stay, their amounts change. */
async function reloadStoreItemsStats(context: Context): Promise<void> {
  const { state: current, commit } = context
  // a load that is under way would be dropped, and with it what it brings
  if (current.fetchingData) return fetchData(context)
  commit('write', { fetchingData: true })
  await asking(StoreItemsApi.getStats.call({ date_to: dayOf(current) }), found => {
    const storeItems = current.storeItems.map(({ stats: _, ...item }) => {
      const stats = found[item._id]
      return { ...item, ...(stats && { stats }) }
    })
    commit('write', { storeItems })
  })
  noteOutcome(context)
}

const storeDetailStore = {
  state,
  getters: fieldPaths.getters,
  mutations,
  actions: {
    fetchInitialData,
    fetchData,
    reloadStoreItemsStats,
    fetchAdditionalData,
    decorateStoreItems,
    determineStoreItemsFeatures,
  },
} satisfies Module<StoreDetailState, unknown>

export default storeDetailStore
