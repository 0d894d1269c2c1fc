import { startOfDay } from '../../../core/data/dates.ts'
import { ownedWhere, same } from '../../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../../data/itemMoves.ts'
import { marksOf, standingOf } from '../../data/standing.ts'
import { countedOn, dayOfMove, isBeforeCount, type StoreItem, StoreItems } from '../../data/storeItems.ts'
import { mergedCard } from '../cards.ts'
import { exactAmount } from '../ledger.ts'

/** Whose count a move goes by; one that was merged is archived. */
export const cardOfCount = (move: Pick<ItemMove, 'store_item_id' | 'counted_on'>): StoreItem =>
  StoreItems.findOne(countedOn(move))!

/** All that goes by the count of a card, from one instant to another. */
function movesOn(card: string, $gte: Date, $lt: Date): ItemMove[] {
  const $or = [{ activity_from_date: { $gte, $lt } }, { activity_from_date: null, date: { $gte, $lt } }]
  const moves = ItemMoves.find(ownedWhere({ store_item_id: mergedCard(card), $or })).fetch()
  return moves.filter(move => countedOn(move) === card)
}

/**
 * A count lasts as long as the amount that was counted: it is of the same day, and ends once that is deleted or goes to
 * another card. Works and moves that are older than it then lose their part in the stock, or get one.
 */
export function followCount(id: string): void {
  const [move, card] = [ItemMoves.findOne(id), StoreItems.findOne(ownedWhere({ 'counted.move': id }))]
  if (!move || !card?.counted) return
  const ended = !!move.archived || countedOn(move) !== card._id
  const counted = { date: move.date, move: id, ...(ended && { ended }) }
  if (same(counted, card.counted)) return
  StoreItems.change(card._id, { $set: { counted } })
  const startOf = (count: NonNullable<StoreItem['counted']>) => (count.ended ? new Date(0) : startOfDay(count.date))
  const [from, to] = [startOf(card.counted), startOf(counted)].sort((a, b) => a.getTime() - b.getTime())
  for (const each of movesOn(card._id, from!, to!)) {
    const isBefore = each._id !== id && isBeforeCount({ counted }, dayOfMove(each))
    if (!each.activity_id) ItemMoves.update(each._id, { $set: { before_count: isBefore } })
    else if (standingOf(each) !== 'deleted') {
      const standing = each.withdrawn ? 'waits' : isBefore ? 'costs' : 'stock'
      ItemMoves.update(each._id, { $set: marksOf(standing, each, isBefore) })
    }
  }
}

/** What that would add to the stock if the amount that was counted were deleted. */
export function keptOut(id: string): number {
  const card = StoreItems.findOne(ownedWhere({ 'counted.move': id }))
  if (!card?.counted || card.counted.ended) return 0
  const older = movesOn(card._id, new Date(0), startOfDay(card.counted.date)).filter(
    move => standingOf(move) === 'costs',
  )
  return exactAmount(older.reduce((sum, { direction, amount }) => sum + direction * amount, 0))
}
