import { startOfDay } from '../../../core/data/dates.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { ItemMoves } from '../../data/itemMoves.ts'
import { isBeforeCount, type StoreItem, StoreItems } from '../../data/storeItems.ts'

/** Somebody corrects the day on which the stock was counted: works between the two days lose their part in it, or get one. */
export function countFrom(card: StoreItem, date: Date): void {
  const days = [card.counted!.date, date].map(day => startOfDay(day).getTime()).sort((a, b) => a - b)
  const [$gte, $lt] = days.map(day => new Date(day))
  const counted = { ...card.counted, date }
  StoreItems.change(card._id, { $set: { counted } })
  const between = { store_item_id: card._id, activity_id: { $ne: null }, activity_from_date: { $gte, $lt } }
  for (const move of ItemMoves.find(ownedWhere(between)).fetch()) {
    // deleted by the storekeeper
    if (move.archived && !move.withdrawn && !move.with_card) continue
    const with_card = isBeforeCount({ counted }, move.activity_from_date!)
    const archived = with_card || move.withdrawn ? (move.archived ?? new Date()) : null
    ItemMoves.update(move._id, { $set: { with_card, archived } })
  }
}
