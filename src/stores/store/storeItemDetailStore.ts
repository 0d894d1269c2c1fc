import type { Module, MutationTree } from 'vuex'
import { act, fieldPaths, latest, type ModuleContext } from '../../platform/browser.ts'
import { Failure, same } from '../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { ItemMovesApi, type ItemMovesFound } from '../data/itemMovesApi.ts'
import { changeOf, cropsOf, movesFeatures, noteOf, priceOf } from '../data/moveFigures.ts'
import type { StoreItem } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { type Store, StoresApi } from '../data/stores.ts'
import { optionNames } from './optionNames.ts'
import { outcomeOf } from './outcome.ts'

/** The card with the names of what it holds. */
export type ShownStoreItem = StoreItem & {
  /** What it holds today; moves of later days are still to come. */
  left?: number
  companyBranch?: string
  crop?: string
  fertilizer?: string
  landArea?: string
  plantsProtection?: string
}
/** A move with all that the table tells of it. */
export type DecoratedMove = ItemMove & {
  typeText: string
  unit: string | undefined
  change: number
  /** The note, with what else is to be said of the move. */
  told: string | undefined
  price?: number
  activityCrop?: string
  machine?: string
}

const noFilters = () => ({
  itemMovesTypes: [] as string[],
  crops: [] as string[],
  machines: [] as string[],
  dateFrom: undefined as Date | undefined,
  dateTo: undefined as Date | undefined,
})

const state = () => ({
  store: null as Store | null,
  storeItem: null as ShownStoreItem | null,
  /** Those of the page that is shown. */
  itemMoves: [] as DecoratedMove[],
  /** What all moves under the filters come to. */
  sums: { count: 0, amount: 0, price: 0 },
  /** How many moves the card has without filters. */
  itemMovesLength: 0,
  itemMovesFeatures: movesFeatures([]),
  filters: noFilters(),
  defaultFilters: noFilters(),
  options: { page: 1, itemsPerPage: 10, sortBy: [] as string[], sortDesc: [] as boolean[] },
  fetchingInitialData: true,
  fetchingData: false,
  failure: undefined as Failure | undefined,
})
export type StoreItemDetailState = ReturnType<typeof state>

const mutations = {
  ...fieldPaths.mutations,
  write: (now, values: Partial<StoreItemDetailState>) => void Object.assign(now, values),
} satisfies MutationTree<StoreItemDetailState>
type Context = ModuleContext<StoreItemDetailState, typeof mutations>

const asking = latest()

/** What a card's record names, by the name of the text that is shown for it. */
const named = [
  ['crop', 'crop_id', 'crops', 'fetchCropsOptions'],
  ['fertilizer', 'fertilizer_id', 'fertilizers', 'fetchFertilizersOptions'],
  ['landArea', 'land_area_id', 'landAreas', 'fetchLandAreasOptions'],
  ['plantsProtection', 'plants_protection_id', 'plantsProtections', 'fetchPlantsProtectionsOptions'],
] as const

interface Loaded {
  storeItem: StoreItem
  itemMoves?: readonly ItemMove[]
}

/** Nothing of the card that was shown before stays: a move would be booked on the wrong one. */
async function fetchInitialData(context: Context, { id }: { id: string }): Promise<void> {
  const empty = { store: null, storeItem: null, itemMoves: [], itemMovesLength: 0, failure: undefined }
  const options = { ...context.state.options, page: 1 }
  context.commit('write', { fetchingInitialData: true, ...empty, options })
  await load(context, id)
}
async function fetchData(context: Context): Promise<void> {
  const { storeItem } = context.state
  if (storeItem) await load(context, storeItem._id)
}

async function load(context: Context, id: string): Promise<void> {
  const { state: current, commit } = context
  const { filters, options } = current
  const isWhole = same(filters, current.defaultFilters)
  const ask = async () => {
    const [[storeItem], found, stats] = await Promise.all([
      StoreItemsApi.getStoreItems.call({ list: [id] }),
      ItemMovesApi.getItemMovesPage.call({ store_item_id: id, filters, ...options }),
      StoreItemsApi.getStats.call({ _id: id, date_to: new Date() }),
      act('storesStore/fetchMachinesOptions'),
      act('storesStore/fetchItemMovesTypesOptions'),
      act('storesStore/fetchCompanyBranchesOptions'),
    ])
    if (!storeItem) throw new Failure(404, 'stores.refusals.noCard')
    const store = await fetchAdditionalData(context, { storeItem, itemMoves: found.itemMoves })
    const itemMoves = decorateItemMoves(context, { storeItem, itemMoves: found.itemMoves })
    const left = stats[id]?.amount ?? 0
    return { found, shown: { store, storeItem: { ...decorateStoreItem(context, { storeItem }), left }, itemMoves } }
  }
  commit('write', { fetchingData: true })
  await asking(ask(), ({ found, shown }) => {
    const { totalItems: count, amount, price, crop_areas } = found
    const itemMovesLength = isWhole ? count : Math.max(current.itemMovesLength, count)
    commit('write', { ...shown, itemMovesLength, sums: { count, amount, price } })
    determineItemMovesFeatures(context, found)
    // what can be chosen doesn't shrink with what has been
    if (isWhole || current.fetchingInitialData)
      void act('storesStore/fetchActivityWithCropsOptions', { itemMoves: [{ crop_areas }] })
  })
  noteOutcome(context)
}

function noteOutcome({ commit }: Context): void {
  const outcome = outcomeOf(asking.state, { storeItem: null })
  if (outcome) commit('write', outcome)
}

/** The card's store, and the names of what the card holds and what worked on its moves. */
async function fetchAdditionalData(_: Context, { storeItem, itemMoves = [] }: Loaded): Promise<Store | null> {
  const machines = itemMoves.flatMap(move => move.machine_id || [])
  const [[store]] = await Promise.all([
    StoresApi.getStores.call({ list: [storeItem.store_id] }),
    // the whole list has only the machines that are there to be chosen
    machines.length && act('storesStore/fetchMachinesOptions', { list: machines }),
    ...named.map(([, field, , action]) => {
      const id = storeItem[field]
      return id && act(`storesStore/${action}`, { list: [id] })
    }),
  ])
  return store ?? null
}

function decorateStoreItem(_: Context, { storeItem }: Loaded): ShownStoreItem {
  const { nameOf, branchOf } = optionNames()
  const names = named.flatMap(([name, field, list]) => {
    const id = storeItem[field]
    return id ? [[name, nameOf(list, id)]] : []
  })
  const companyBranch = branchOf(storeItem.company_branch_id)
  const texts = Object.fromEntries(names) as Partial<ShownStoreItem>
  return { ...storeItem, ...texts, ...(companyBranch !== undefined && { companyBranch }) }
}

function decorateItemMoves(_: Context, { storeItem, itemMoves = [] }: Loaded): DecoratedMove[] {
  const { nameOf } = optionNames()
  return itemMoves.map(move => {
    const [price, activityCrop] = [priceOf(move), cropsOf(move)]
    return {
      ...move,
      typeText: ItemMoves.getTypesOptionLabel(move.type),
      unit: storeItem.unit,
      change: changeOf(move),
      told: noteOf(move, storeItem.unit),
      ...(price !== undefined && { price }),
      ...(activityCrop !== undefined && { activityCrop }),
      ...(move.machine_id && { machine: nameOf('machines', move.machine_id) }),
    }
  })
}

function determineItemMovesFeatures({ commit }: Context, { features }: ItemMovesFound): void {
  commit('write', { itemMovesFeatures: features })
}

/** One card with its moves. The filters stay in force from card to card. */
const storeItemDetailStore = {
  state,
  getters: fieldPaths.getters,
  mutations,
  actions: {
    fetchInitialData,
    fetchData,
    fetchAdditionalData,
    decorateStoreItem,
    decorateItemMoves,
    determineItemMovesFeatures,
  },
} satisfies Module<StoreItemDetailState, unknown>

export default storeItemDetailStore
