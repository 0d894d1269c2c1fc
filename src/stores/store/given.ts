// Nothing in this program runs these actions: callers outside it do, by these names. So neither the names nor what they are
// given and answer may change.
import type { ItemMove } from '../data/itemMoves.ts'
import type { ItemMovesFound } from '../data/itemMovesApi.ts'
import type { StoreItem } from '../data/storeItems.ts'
import { fetchStoreAndNames, movesInWords, withNames } from './shownCard.ts'
import type { StoreItemDetailContext } from './storeItemDetailStore.ts'

interface Asked {
  storeItem: StoreItem
  itemMoves?: readonly ItemMove[]
}

export const givenCardActions = {
  fetchAdditionalData: (_: unknown, { storeItem, itemMoves }: Asked) => fetchStoreAndNames(storeItem, itemMoves),
  decorateStoreItem: (_: unknown, { storeItem }: Asked) => withNames(storeItem),
  decorateItemMoves: (_: unknown, { storeItem, itemMoves = [] }: Asked) => movesInWords(storeItem, itemMoves),
  determineItemMovesFeatures: ({ commit }: StoreItemDetailContext, { features }: ItemMovesFound) =>
    commit('write', { itemMovesFeatures: features }),
}
