import { Failure, ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'
import { liveCard } from './cards.ts'
import { renameCard, worksNaming } from './bookedWork/renameCard.ts'
import { changeMoves } from './ledger.ts'

function mustBeAlike(sourceId: string, destinationId: string): void {
  const [source, destination] = [liveCard(sourceId), liveCard(destinationId)]
  if (sourceId === destinationId) throw new Failure(422, 'stores.refusals.sameCard')
  if (source.store_id !== destination.store_id) throw new Failure(422, 'stores.refusals.otherStore')
  if (source.unit !== destination.unit) throw new Failure(422, 'stores.refusals.otherUnit')
}

/** All that hangs on the source goes over first: what still did would be archived with it. */
function merge(sourceId: string, destinationId: string, works: readonly string[]): void {
  const onSource = ownedWhere({ store_item_id: sourceId })
  const over = { store_item_id: destinationId }
  changeMoves(ownedWhere({ store_item_id: sourceId, counted_on: null }), { ...over, counted_on: sourceId })
  changeMoves(onSource, over)
  StoreScheduledMoveRules.update(onSource, { $set: over }, { multi: true })
  renameCard(works, sourceId, destinationId)
  StoreItems.change(sourceId, { $set: { archived: new Date(), merged_into: destinationId } })
}

answer(StoreItemsApi.mergeStoreItems, async ({ sourceItem, destinationItem }) => {
  mustBeAlike(sourceItem, destinationItem)
  const works = await worksNaming(sourceItem)
  transact(() => {
    mustBeAlike(sourceItem, destinationItem)
    merge(sourceItem, destinationItem, works)
  })
})
