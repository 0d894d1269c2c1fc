import { addDays, endOfDay } from '../../core/data/dates.ts'
import { ownedWhere } from '../../platform/data.ts'
import { turn } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'

const PORTION = 60
type Day = Date | undefined

/** The moves of many years are read by two months, oldest first, so that others get their turn in between. */
async function* inPortions(from: Day, to: Day): AsyncGenerator<readonly [first: Date, last: Date]> {
  const atEnd = (order: 1 | -1) => ItemMoves.find(ownedWhere(), { sort: { date: order }, limit: 1 }).frozen()[0]?.date
  const [earliest, latest] = [atEnd(1), atEnd(-1)]
  if (!earliest || !latest) return
  const last = to && to < latest ? to : latest
  for (
    let first = from && from > earliest ? from : earliest;
    first <= endOfDay(last);
    first = addDays(first, PORTION)
  ) {
    const end = addDays(first, PORTION - 1)
    yield [first, end < last ? end : last]
    await turn()
  }
}

export async function movesInPortions(cards: readonly string[] | undefined, from: Day, to: Day): Promise<ItemMove[]> {
  const found: ItemMove[] = []
  for await (const [first, last] of inPortions(from, to)) {
    const portion = ItemMoves.findByStoreItems(cards, first, last).fetch()
    found.push(...portion.sort((a, b) => a.date.getTime() - b.date.getTime()))
  }
  return found
}

/** In the order in which they were written down, as their prices are added up. */
export async function salesInPortions(from: Date, to: Date, userId: string | undefined): Promise<ItemMove[]> {
  const ids: string[] = []
  for await (const [first, last] of inPortions(from, to))
    ids.push(
      ...ItemMoves.getSales(first, last, userId)
        .frozen()
        .map(move => move._id),
    )
  return ItemMoves.find({ _id: { $in: ids } }).fetch()
}
