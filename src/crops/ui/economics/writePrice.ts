/*
 * Gathers a stock move with its item and store, shows them in a dialog and waits until that
 * closes. If one of the three isn't found, no dialog opens and the answer is false.
 */
import { loadStores } from '../../../platform/browser.ts'
import { $dialog } from '../../../shell/offers.ts'
import { ItemMovesApi } from '../../../stores/data/itemMovesApi.ts'
import { StoreItemsApi } from '../../../stores/data/storeItemsApi.ts'
import { StoresApi } from '../../../stores/data/stores.ts'

/** Opens the move whose price is missing; true once it has one. */
export async function writePrice(_id: string): Promise<boolean> {
  await loadStores(['storesStore', 'suppliersStore'])
  const item = await ItemMovesApi.getItemMove.call({ _id })
  const storeItem = item && (await StoreItemsApi.getStoreItem.call({ _id: item.store_item_id }))
  const [store] = storeItem ? await StoresApi.getStores.call({ list: [storeItem.store_id] }) : []
  if (!item || !storeItem || !store) return false
  const props = { item, storeItem, store }
  await new Promise<void>(closed => $dialog.ItemMoveDialog({ props, on: { 'close-dialog': closed } }))
  // The move is read anew, so closing the dialog without a price gives false. A price of 0 counts
  // as one.
  return (await ItemMovesApi.getItemMove.call({ _id }))?.unit_price !== undefined
}
