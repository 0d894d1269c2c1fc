import { addDays, endOfDay } from '../../core/data/dates.ts'
import { ownedWhere } from '../../platform/data.ts'
import { turn } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'

const PORTION = 60

/** The moves of many years are read by two months, oldest first, so that others get their turn in between. */
export async function movesInPortions(
  cards: readonly string[] | undefined,
  from: Date | undefined,
  to: Date | undefined,
): Promise<ItemMove[]> {
  const alive = ownedWhere({ archived: null })
  const atEnd = (order: 1 | -1) => ItemMoves.find(alive, { sort: { date: order }, limit: 1 }).frozen()[0]?.date
  const last = to ?? atEnd(-1)
  const found: ItemMove[] = []
  for (let first = from ?? atEnd(1); first && last && first <= endOfDay(last); first = addDays(first, PORTION)) {
    const end = addDays(first, PORTION - 1)
    const portion = ItemMoves.findByStoreItems(cards, first, end < last ? end : last).fetch()
    found.push(...portion.sort((a, b) => a.date.getTime() - b.date.getTime()))
    await turn()
  }
  return found
}
