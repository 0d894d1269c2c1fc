import { startOfDay } from '../../../core/data/dates.ts'
import { ownedWhere, same, type Selector } from '../../../platform/data.ts'
import { inPortions, job, Places, transact } from '../../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../../data/itemMoves.ts'
import { marksOf, standingOf } from '../../data/standing.ts'
import { countedOn, dayOfMove, isBeforeCount, type StoreItem, StoreItems } from '../../data/storeItems.ts'
import { mergedCard } from '../cards.ts'
import { changeMoves, exactAmount } from '../ledger.ts'

/** Whose count a move goes by; one that was merged is archived. */
export const cardOfCount = (move: Pick<ItemMove, 'store_item_id' | 'counted_on'>): StoreItem =>
  StoreItems.findOne(countedOn(move))!

/** All that goes by the count of one of the caller's cards, from one instant to another. */
function movesOn(card: string, $gte: Date, $lt: Date): Selector {
  const into = mergedCard(card)
  const $or = [{ activity_from_date: { $gte, $lt } }, { activity_from_date: null, date: { $gte, $lt } }]
  return { store_item_id: into, counted_on: into === card ? { $in: [null, card] } : card, $or }
}

/** So many moves follow a count at once, as people read the stock right after saving. More of them do so in portions. */
const MOST_AT_ONCE = 2000
const PORTION = 200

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
  const [from, to] = [startOf(card.counted), startOf(counted)].sort((a, b) => a.getTime() - b.getTime()) as [Date, Date]
  const moves = ItemMoves.find(movesOn(card._id, from, to), { sort: { date: 1 }, limit: MOST_AT_ONCE + 1 }).fetch()
  if (moves.length > MOST_AT_ONCE) following.start({ card: card._id, from, to })
  else follow(card._id, moves)
}

const following = job<{ card: string; from: Date; to: Date }>(
  'stores.movesByCount',
  async ({ card, from, to }, running) => {
    const moves = ItemMoves.find(movesOn(card, from, to), { fields: { _id: 1 } }).frozen()
    for await (const portion of inPortions(moves, { items: PORTION })) {
      if (running.stopped()) return
      const _id = { $in: [...portion].map(move => move._id) }
      transact(() => follow(card, ItemMoves.find({ _id }).fetch()))
    }
  },
  { places: new Places(4) },
)

/** Moves count for the stock or not by what the card's count is now: it may have changed again since they were looked for. */
function follow(id: string, moves: readonly ItemMove[]): void {
  const card = StoreItems.findOne(id)
  // those of a card that was deleted meanwhile count for no stock
  if (!card?.counted || StoreItems.findOne(mergedCard(id))?.archived) return
  for (const isBefore of [true, false]) {
    const own = moves.filter(move => countedOn(move) === id && isBeforeCount(card, dayOfMove(move)) === isBefore)
    const mark = (which: (move: ItemMove) => boolean, marks: Partial<ItemMove>) =>
      changeMoves({ _id: { $in: own.filter(which).map(move => move._id) } }, marks)
    const [now, former] = isBefore ? (['costs', 'stock'] as const) : (['stock', 'costs'] as const)
    mark(move => !move.activity_id && !!move.before_count !== isBefore, { before_count: isBefore })
    mark(move => !!move.activity_id && standingOf(move) === former, marksOf(now))
    mark(move => !!move.activity_id && standingOf(move) === 'waits', { with_card: isBefore })
  }
}

/** What that would add to the stock if the amount that was counted were deleted. */
export function keptOut(id: string): number {
  const card = StoreItems.findOne(ownedWhere({ 'counted.move': id }))
  if (!card?.counted || card.counted.ended) return 0
  const older = ItemMoves.find(movesOn(card._id, new Date(0), startOfDay(card.counted.date)))
    .frozen()
    .filter(move => standingOf(move) === 'costs')
  return exactAmount(older.reduce((sum, { direction, amount }) => sum + direction * amount, 0))
}
