import { endOfDay } from '../../core/data/dates.ts'
import { placesOf } from '../../core/data/schemas/order.ts'
import { type Input, owned, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer, publish, transact } from '../../platform/server.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { StoreForm } from '../data/schemas/stores.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { Stores, StoresApi } from '../data/stores.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'
import { liveStore } from './cards.ts'
import { entered, mustBeUnchanged } from './enteredValues.ts'
import { stockAt } from './stats.ts'

export function createOrUpdateStore(given: unknown): string {
  const { _id, ...values } = entered(StoreForm, given)
  if (!_id) return Stores.insert(values as Input<typeof StoreForm>)
  mustBeUnchanged(liveStore(_id), given, values)
  Stores.change(_id, { $set: values })
  return _id
}

/** Everything that hangs on the cards; what went earlier keeps its day. */
function archiveOn(cards: readonly string[]): void {
  const onThem = { store_item_id: { $in: [...cards] }, archived: null }
  const gone = { $set: { archived: new Date() } }
  ItemMoves.update(ownedWhere(onThem), { $set: { archived: new Date(), with_card: true } }, { multi: true })
  StoreScheduledMoveRules.update(ownedWhere(onThem), gone, { multi: true })
}

export function deleteStoreItem(_id: string): void {
  StoreItems.change(ownedAlive(_id), { $set: { archived: new Date() } })
  archiveOn([_id])
}

export function deleteStore(_id: string): void {
  const gone = { $set: { archived: new Date() } }
  Stores.change(ownedAlive(_id), gone)
  const cards = StoreItems.find(ownedWhere({ store_id: _id }), { fields: { _id: 1 } }).map(item => item._id)
  StoreItems.update({ $and: [owned(cards), { archived: null }] }, gone, { multi: true })
  archiveOn(cards)
}

answer(StoreItemsApi.getContents, ({ store_id, _id }) => {
  const which = _id ? { _id } : { store_id: store_id ?? { $in: [] } }
  const cards = StoreItems.find(ownedWhere({ ...which, archived: null })).frozen()
  const today = stockAt(endOfDay(new Date()), { ...which, archived: null })
  const onThem = ownedWhere({ store_item_id: { $in: cards.map(card => card._id) }, archived: null })
  return {
    cards: cards.length,
    moves: ItemMoves.find(onThem).count(),
    rules: StoreScheduledMoveRules.find(onThem).count(),
    left: cards.flatMap(({ _id, name, unit }) => {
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
answer(StoresApi.updateStoreOrder, rows =>
  transact(() => {
    for (const [_id, order] of placesOf(rows)) Stores.change(ownedAlive(_id), { $set: { order } })
  }),
)

publish(Stores.PUB.ALL, () => Stores.find({ archived: null }))
publish(Stores.PUB.ADMIN_ALL, owner => Stores.find({ user_id: owner, archived: null }), 'as asked')
