import { loadStores } from '../../platform/browser.ts'
import { $dialog } from '../../shell/offers.ts'
import type { ItemMove } from '../data/itemMoves.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { Stores, StoresApi, type Store } from '../data/stores.ts'

/** What a form of a move has sent; of a stored one only what was changed. */
type Typed = Partial<ItemMove> & { before?: Partial<ItemMove>; both_halves?: unknown; name?: unknown }

/** Opens a move that could not be stored as it was typed; ends when its form has been closed. */
export default async function openMove({ _id, before, both_halves, name, ...typed }: Typed): Promise<void> {
  await loadStores(['storesStore', 'suppliersStore'])
  const item = (_id && (await ItemMovesApi.getItemMove.call({ _id }))) || undefined
  const card = typed.store_item_id ?? item?.store_item_id
  const storeItem = card && (await StoreItemsApi.getStoreItem.call({ _id: card }))
  if (!storeItem) return
  const [known] = await StoresApi.getStores.call({ list: [storeItem.store_id] })
  // the store may have gone with all that was in it
  const store = known ?? ({ _id: storeItem.store_id, name: '–', theme: Stores.STORE_THEMES.WHITE } as unknown as Store)
  const props = {
    store,
    storeItem,
    typed,
    ...(item && { item, before }),
    ...(typed.direction && { direction: typed.direction }),
  }
  await new Promise<void>(closed => $dialog.ItemMoveDialog({ props, on: { 'close-dialog': closed } }))
}
