import { Failure, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { ProductOfCard } from '../data/schemas/storeItems.ts'
import { inEconomics } from '../data/standing.ts'
import { type StoreItem, StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'
import { liveCard, liveStore } from './cards.ts'
import { mustBePositive } from './enteredValues.ts'
import { nameOnField } from './heaps.ts'

interface Transfer {
  complete_transfer: boolean
  source_store_item_id: string
  destination_store_id: string
  destination_store_item_id?: string | undefined
  amount?: number | undefined
  activity_from_date?: Date | undefined
  note?: string | undefined
}

/** The same product in another store; what is left there is its own. */
function sameCardIn(store_id: string, source: StoreItem): string {
  const { user_id, company_id, name, land_area_id } = source
  const own = { user_id, company_id, store_id, name: nameOnField(name, undefined, land_area_id) }
  return StoreItems.insert({ ...ProductOfCard.clean(source), ...own })
}

export function transferStoreItem(asked: Transfer): void {
  const source = liveCard(asked.source_store_item_id)
  const { _id: store_id } = liveStore(asked.destination_store_id)
  if (store_id === source.store_id) throw new Failure(422, 'stores.refusals.sameStore')

  if (asked.complete_transfer) {
    StoreItems.change(source._id, { $set: { store_id } })
    const rules = ownedWhere({ store_item_id: source._id })
    StoreScheduledMoveRules.update(rules, { $set: { store_id } }, { multi: true })
    return
  }

  const { amount, note, activity_from_date: date = new Date() } = asked
  mustBePositive(amount)
  const chosen = asked.destination_store_item_id && liveCard(asked.destination_store_item_id)
  if (chosen && (chosen.store_id !== store_id || !StoreItems.isSameType(chosen, source)))
    throw new Failure(422, 'stores.refusals.otherProduct')
  const destination = chosen ? chosen._id : sameCardIn(store_id, source)
  // by the moment of their entry the halves find each other, whatever is corrected in one of them later
  const both = { amount, date, note, created: new Date() }
  ItemMoves.insert({ ...both, store_item_id: source._id, direction: -1, type: 'transfer_out' })
  ItemMoves.insert({ ...both, store_item_id: destination, direction: 1, type: 'transfer_in' })
}

/** The other half of a transfer: both were entered at one moment, and all else may have been corrected since. */
export function otherHalf(id: string): ItemMove | undefined {
  const move = ItemMoves.findOne(ownedAlive(id))
  const type = move?.type === 'transfer_in' ? 'transfer_out' : 'transfer_in'
  if (!move || (move.type !== 'transfer_in' && move.type !== 'transfer_out')) return undefined
  const { created, store_item_id, amount } = move
  const halves = ItemMoves.find(ownedWhere({ $and: [inEconomics, { created, type }] })).fetch()
  // both are on one card once the cards between which goods went were merged
  const between = halves.filter(half => half.store_item_id !== store_item_id)
  return between.find(half => half.amount === amount) ?? between[0] ?? halves[0]
}

answer(StoreItemsApi.transferStoreItem, asked => transact(() => transferStoreItem(asked)))
