/*
 * Works out the stock of cards at an instant and the sums of their moves over a span. Nothing is
 * added up from the beginning: `stockAt` starts from the current stock and goes backwards, and
 * `getStats` takes the difference of two such stocks.
 */
import { addMonths } from 'date-fns/addMonths'
import { endOfDay } from '../../core/data/dates.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi, type StoreItemStats } from '../data/storeItemsApi.ts'
import { add, monthOf, type Stock, stockOf, Turnovers } from './ledger.ts'
import { asSeen } from './money.ts'

/** What the caller's cards held at an instant: what they hold now, without all that came later. */
export function stockAt(instant: Date | undefined, card: Selector): Map<string, Stock> {
  // Archived cards are included unless the selector rules them out.
  const cards = StoreItems.find(ownedWhere(card)).frozen()
  const stock = new Map(cards.map(item => [item._id, { amount: item.current_amount, price: item.current_price }]))
  if (!instant) return stock
  // For 10 May, the turnovers from June on come off as whole months, and the moves between 10 May
  // and 1 June one by one.
  const nextMonth = addMonths(monthOf(instant), 1)
  const store_item_id = { $in: [...stock.keys()] }
  const without = (id: string, later: Stock) => stock.set(id, add(stock.get(id), later, -1))
  for (const turnover of Turnovers.find({ store_item_id, month: { $gte: nextMonth } }).frozen())
    without(turnover.store_item_id, turnover)
  // A move at the very instant still counts as stock. The upper bound keeps moves out that the
  // turnovers have already taken off.
  const restOfMonth = { archived: null, store_item_id, date: { $gt: instant, $lt: nextMonth } }
  for (const move of ItemMoves.find(ownedWhere(restOfMonth)).frozen()) without(move.store_item_id, stockOf(move))
  return stock
}

/** What the caller's moves between two instants come to, for each card that has any. */
export function getStats(from?: Date, to?: Date, storeItemId?: string): StoreItemStats[] {
  const card = storeItemId ? { _id: storeItemId } : {}
  const stock = stockAt(to, card)
  if (from) {
    // One millisecond earlier, so that a move exactly at `from` belongs to the span. 130 at the
    // end and 100 before it give 30.
    const before = stockAt(new Date(from.getTime() - 1), card)
    for (const [id, sum] of stock) stock.set(id, add(sum, before.get(id)!, -1))
  }
  const within = from || to ? { date: { ...(from && { $gte: from }), ...(to && { $lte: to }) } } : {}
  return [...stock].flatMap(([_id, sum]) => {
    const at = (date: 1 | -1) =>
      ItemMoves.findOne({ store_item_id: _id, archived: null, ...within }, { sort: { date } })
    const [first, last] = [at(1), at(-1)]
    // A card without moves in the span is left out, even if it holds stock.
    if (!first || !last) return []
    // The amount of the last move alone, not the balance after it.
    const lastItemMove = { date: last.date, total_amount: stockOf(last).amount }
    return [{ _id, ...sum, minDate: first.date, maxDate: last.date, lastItemMove }]
  })
}

answer(StoreItemsApi.getStats, ({ date_to, _id }) => {
  // a picked day counts whole
  const stats = getStats(undefined, date_to && endOfDay(date_to), _id)
  return Object.fromEntries(stats.map(stat => [stat._id, asSeen(stat)]))
})
