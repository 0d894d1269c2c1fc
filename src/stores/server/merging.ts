import { Failure, ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'
import { liveCard } from './cards.ts'
import { renameCard } from './bookedWork/renameCard.ts'
import { changeMoves } from './ledger.ts'

/** All that names the source goes over first: what still hung on it would be archived with it. */
export function mergeStoreItems(sourceId: string, destinationId: string): void {
  const [source, destination] = [liveCard(sourceId), liveCard(destinationId)]
  if (sourceId === destinationId) throw new Failure(422, 'stores.refusals.sameCard')
  if (source.store_id !== destination.store_id) throw new Failure(422, 'stores.refusals.otherStore')
  if (source.unit !== destination.unit) throw new Failure(422, 'stores.refusals.otherUnit')
  const onSource = ownedWhere({ store_item_id: sourceId })
  const over = { $set: { store_item_id: destinationId } }
  const first = ownedWhere({ store_item_id: sourceId, counted_on: null })
  changeMoves(first, { $set: { store_item_id: destinationId, counted_on: sourceId } })
  changeMoves(onSource, over)
  StoreScheduledMoveRules.update(onSource, over, { multi: true })
  renameCard(sourceId, destinationId)
  StoreItems.change(sourceId, { $set: { archived: new Date(), merged_into: destinationId } })
}

answer(StoreItemsApi.mergeStoreItems, ({ sourceItem, destinationItem }) =>
  transact(() => mergeStoreItems(sourceItem, destinationItem)),
)
