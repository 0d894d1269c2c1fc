/*
 * Loads one card with a page of its moves, its store and its stock, and keeps them in state as the
 * page shows them. Opening a card and reloading it both end in `load`, which asks with the filters
 * and options in state, adds names from the lists of `storesStore` and writes the result in one
 * go. `noteOutcome` then records how the latest question ended.
 */
import type { Module, MutationTree } from 'vuex'
import { act, fieldPaths, isRemembering, latest, type ModuleContext } from '../../platform/browser.ts'
import { Failure, same } from '../../platform/data.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import { movesFeatures } from '../data/moveFigures.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import type { Store } from '../data/stores.ts'
import { givenCardActions } from './given.ts'
import { outcomeOf } from './outcome.ts'
import { type DecoratedMove, fetchStoreAndNames, movesInWords, type ShownStoreItem, withNames } from './shownCard.ts'

/**
 * A function, so that `filters` and `defaultFilters` get arrays of their own; with shared ones a
 * change to the first would change the second too, and the two would always look the same.
 */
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
  // Only the fields that are given change; the others keep their values.
  write: (now, values: Partial<StoreItemDetailState>) => void Object.assign(now, values),
} satisfies MutationTree<StoreItemDetailState>
export type StoreItemDetailContext = ModuleContext<StoreItemDetailState, typeof mutations>

/**
 * Shared by first loads and reloads, so a newer question of either kind takes the place of an
 * older one.
 */
const asking = latest()

/** Nothing of the card that was shown before stays: a move would be booked on the wrong one. */
async function fetchInitialData(context: StoreItemDetailContext, { id }: { id: string }): Promise<void> {
  const empty = { store: null, storeItem: null, itemMoves: [], itemMovesLength: 0, failure: undefined }
  // The next card may have fewer pages, so it starts at the first; page size and sorting carry
  // over.
  const options = { ...context.state.options, page: 1 }
  context.commit('write', { fetchingInitialData: true, ...empty, options })
  await load(context, id)
}
async function fetchData(context: StoreItemDetailContext): Promise<void> {
  // Without a card there is nothing to reload, as before the first load or after a 404 has cleared
  // it.
  const { storeItem } = context.state
  if (storeItem) await load(context, storeItem._id)
}

async function load(context: StoreItemDetailContext, id: string): Promise<void> {
  const { state: current, commit } = context
  const { filters, options } = current
  // Compared before asking, because the filters may change while the answer is on its way, and the
  // count belongs to those that were asked.
  const isWhole = same(filters, current.defaultFilters)
  const ask = async () => {
    // Started once and kept as a promise, as both `besideMoves` questions may have to wait for it.
    const moves = ItemMovesApi.getItemMovesPage.call({ store_item_id: id, filters, ...options })
    /** Without a signal the device tells this at once, while the moves come once there is one: they may be newer. */
    const besideMoves = async <T>(question: () => Promise<T>): Promise<T> => {
      const answer = await question()
      // If the device still answers from memory, the first answer is dropped and the question put
      // again after the moves.
      return isRemembering() ? moves.then(question) : answer
    }
    // The three actions fill lists in `storesStore`, so their results aren't picked up here.
    const [[storeItem], found, stats] = await Promise.all([
      besideMoves(() => StoreItemsApi.getStoreItems.call({ list: [id] })),
      moves,
      besideMoves(() => StoreItemsApi.getStats.call({ _id: id, date_to: new Date() })),
      act('storesStore/fetchMachinesOptions'),
      act('storesStore/fetchItemMovesTypesOptions'),
      act('storesStore/fetchCompanyBranchesOptions'),
    ])
    if (!storeItem) throw new Failure(404, 'stores.refusals.noCard')
    // Has to finish before the names are put in: `movesInWords` and `withNames` read the lists as
    // they stand, and a name not yet fetched would be an empty text.
    const store = await fetchStoreAndNames(storeItem, found.itemMoves)
    const itemMoves = movesInWords(storeItem, found.itemMoves)
    const left = stats[id]?.amount ?? 0
    return { found, shown: { store, storeItem: { ...withNames(storeItem), left }, itemMoves } }
  }
  commit('write', { fetchingData: true })
  await asking(ask(), ({ found, shown }) => {
    const { totalItems: count, amount, price, crop_areas, features: itemMovesFeatures } = found
    // Filters can hide moves, so a filtered count only raises the known length: with 40 known, 12
    // found leaves 40 and 45 makes it 45. Without filters the count replaces it, even with a
    // smaller one.
    const itemMovesLength = isWhole ? count : Math.max(current.itemMovesLength, count)
    commit('write', { ...shown, itemMovesLength, itemMovesFeatures, sums: { count, amount, price } })
    // what can be chosen doesn't shrink with what has been
    if (isWhole || current.fetchingInitialData)
      void act('storesStore/fetchActivityWithCropsOptions', { itemMoves: [{ crop_areas }] })
  })
  // `fetchingInitialData` is lowered only here, after the callback above has read it.
  noteOutcome(context)
}

/**
 * A 404 takes the card away; after any other failure the card in state stays beside the failure.
 */
function noteOutcome({ commit }: StoreItemDetailContext): void {
  const outcome = outcomeOf(asking.state, { storeItem: null })
  if (outcome) commit('write', outcome)
}

/** One card with its moves. The filters stay in force from card to card. */
const storeItemDetailStore = {
  state,
  getters: fieldPaths.getters,
  mutations,
  actions: { fetchInitialData, fetchData, ...givenCardActions },
} satisfies Module<StoreItemDetailState, unknown>

export default storeItemDetailStore
