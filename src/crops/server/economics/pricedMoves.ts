import { setImmediate as turn } from 'node:timers/promises'
import { addDays } from '../../../core/data/dates.ts'
import { currentCaller, ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../../../stores/data/itemMoves.ts'
import { productField, StoreItems } from '../../../stores/data/storeItems.ts'
import { EconomicsApi, type PricedMove } from '../../data/economics/economicsApi.ts'
import { byAge, stockPricer } from '../../data/economics/stock.ts'
import type { TransferHalf } from '../../data/economics/transfers.ts'

const PORTION = 60
const AT_A_TIME = 20_000
const EVER = new Date(-8.64e15)

type Move = Pick<ItemMove, (typeof NEEDED)[number]>
const NEEDED = [
  ...(['_id', 'created', 'store_item_id', 'direction', 'type', 'amount', 'unit_price', 'date'] as const),
  ...(['activity_id', 'activity_from_date'] as const),
] as const
const fields = Object.fromEntries(NEEDED.map(name => [name, 1] as const))

/** All moves of the farm, the oldest first; others get their turn after every two months of them. */
async function history(): Promise<Move[]> {
  const during = (date: object) => ownedWhere({ archived: null, date })
  const firstSince = (day: Date) =>
    ItemMoves.find(during({ $gte: day }), { sort: { date: 1 }, limit: 1 }).frozen()[0]?.date
  const moves: Move[] = []
  for (let first = firstSince(EVER); first;) {
    const end = addDays(first, PORTION)
    for (const move of ItemMoves.find(during({ $gte: first, $lt: end }), { fields }).frozen()) moves.push(move)
    first = firstSince(end)
    await turn()
  }
  return moves.sort(byAge)
}

/** The halves of all transfers, with what their cards hold. */
function transfersAmong(moves: readonly Move[]): TransferHalf[] {
  const products = new Map(
    StoreItems.find(ownedWhere({}))
      .frozen()
      .map(card => {
        const field = productField[card.type as keyof typeof productField] as 'name' | undefined
        return [card._id, [card.type, card.unit, field && card[field]].join('/')] as const
      }),
  )
  return moves
    .filter(({ type }) => type === 'transfer_in' || type === 'transfer_out')
    .map(move => ({ ...move, product: products.get(move.store_item_id) ?? '' }))
}

answer(EconomicsApi.getPricedMoves, async ({ dateFrom, dateTo }) => {
  currentCaller().unblock()
  const moves = await history()
  const priced = stockPricer(transfersAmong(moves))
  const found: PricedMove[] = []
  for (const [index, move] of moves.entries()) {
    if (index % AT_A_TIME === AT_A_TIME - 1) await turn()
    const prices = priced(move)
    const { activity_id, activity_from_date: begun = move.date, direction } = move
    if (activity_id && direction < 0 && begun >= dateFrom && begun <= dateTo)
      found.push({ _id: move._id, prices: prices.map(({ price, unitPrice }) => ({ price, unitPrice })) })
  }
  return found
})
