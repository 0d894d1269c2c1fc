/*
 * Saves, orders and deletes stores, deletes cards, and tells what they contain. Deleting only
 * marks records as archived and runs downwards, from a store to its cards and on to their rules
 * and moves. The first moves go in the caller's transaction, and a job takes the rest in portions.
 */
import { endOfDay } from '../../core/data/dates.ts'
import { placesOf } from '../../core/data/schemas/order.ts'
import { type Input, owned, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer, job, publish, transact, turn } from '../../platform/server.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { StoreForm } from '../data/schemas/stores.ts'
import { marksOf } from '../data/standing.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { Stores, StoresApi } from '../data/stores.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'
import { liveStore } from './cards.ts'
import { entered, mustBeUnchanged } from './enteredValues.ts'
import { changeMoves } from './ledger.ts'
import { stockAt } from './stats.ts'

export function createOrUpdateStore(given: unknown): string {
  const { _id, ...values } = entered(StoreForm, given)
  if (!_id) return Stores.insert(values as Input<typeof StoreForm>)
  mustBeUnchanged(liveStore(_id), given, values)
  Stores.change(_id, { $set: values })
  return _id
}

/** So many moves go in one transaction. Ten years of feeding are 7000 on each card. */
const PORTION = 1000

/** Takes the next moves of a card out of sight. Gives how many of so many there were. */
function archiveMoves(card: string, most: number): number {
  // Goes through the ledger instead of updating the moves directly.
  return changeMoves({ store_item_id: card, archived: null }, marksOf('costs'), most)
}

/** What is left on deleted cards: it counts for the years that it belongs to, as it will once it is archived. */
const archiveRest = job<{ cards: string[] }>('stores.movesOfDeleted', async ({ cards }, running) => {
  const archiveNext = (card: string) => {
    running.reach({ card })
    return archiveMoves(card, PORTION)
  }
  // Each portion has its own transaction, and a card is done when one finds no more moves. Cards
  // that were already emptied cost one such look, so the job may be given all of them.
  for (const card of cards) while (!running.stopped() && transact(() => archiveNext(card))) await turn()
})

/** Everything that hangs on the cards; what went earlier keeps its day. */
function archiveOn(cards: readonly string[]): void {
  const onThem = { store_item_id: { $in: [...cards] }, archived: null }
  StoreScheduledMoveRules.update(ownedWhere(onThem), { $set: { archived: new Date() } }, { multi: true })
  let left = PORTION
  // Cards with 600 and 700 moves use up the portion with 600 and 400, and the job gets the other
  // 300. With exactly 1,000 moves the job starts too and finds nothing.
  for (const card of cards) if (left) left -= archiveMoves(card, left)
  if (!left) archiveRest.start({ cards: [...cards] })
}

/**
 * Needs a transaction around it, so that the card, its rules and the first moves go together.
 */
export function deleteStoreItem(_id: string): void {
  StoreItems.change(ownedAlive(_id), { $set: { archived: new Date() } })
  archiveOn([_id])
}

export function deleteStore(_id: string): void {
  const gone = { $set: { archived: new Date() } }
  Stores.change(ownedAlive(_id), gone)
  // Includes cards deleted earlier, whose moves may still be waiting to be archived. The update
  // below leaves their day as it was.
  const cards = StoreItems.find(ownedWhere({ store_id: _id }), { fields: { _id: 1 } }).map(item => item._id)
  StoreItems.update({ $and: [owned(cards), { archived: null }] }, gone, { multi: true })
  archiveOn(cards)
}

answer(StoreItemsApi.getContents, ({ store_id, _id }) => {
  // Without a card or a store the empty list matches nothing, where a missing condition would
  // match every card of the caller.
  const which = _id ? { _id } : { store_id: store_id ?? { $in: [] } }
  const cards = StoreItems.find(ownedWhere({ ...which, archived: null })).frozen()
  // Moves dated after today don't count towards what is left.
  const today = stockAt(endOfDay(new Date()), { ...which, archived: null })
  const onThem = ownedWhere({ store_item_id: { $in: cards.map(card => card._id) }, archived: null })
  return {
    cards: cards.length,
    moves: ItemMoves.find(onThem).count(),
    rules: StoreScheduledMoveRules.find(onThem).count(),
    left: cards.flatMap(({ _id, name, unit }) => {
      // The same selector found the cards above, so each has an entry here. Only zero is dropped;
      // a negative amount is shown.
      const { amount } = today.get(_id)!
      return amount ? [{ name, amount, unit }] : []
    }),
  }
})
answer(StoresApi.submitStore, given => transact(() => createOrUpdateStore(given)))
answer(StoresApi.deleteStore, ({ _id }) => transact(() => deleteStore(_id)))
answer(StoreItemsApi.deleteStoreItem, ({ _id }) => transact(() => deleteStoreItem(_id)))
answer(StoresApi.getStores, asked => Stores.getStores(asked).fetch())
answer(StoresApi.getSelectOptions, asked =>
  Stores.getStores(asked).map(({ _id, name, theme }) => ({ text: name, value: _id, theme })),
)
// All places change in one transaction, so a failure can't leave half of a new order.
answer(StoresApi.updateStoreOrder, rows =>
  transact(() => {
    for (const [_id, order] of placesOf(rows)) Stores.change(ownedAlive(_id), { $set: { order } })
  }),
)

publish(Stores.PUB.ALL, () => Stores.find({ archived: null }))
publish(Stores.PUB.ADMIN_ALL, owner => Stores.find({ user_id: owner, archived: null }), 'as asked')
