import { Activities } from '../../../activities/data/activityRecords.ts'
import { owned, ownedWhere } from '../../../platform/data.ts'
import { answer, turn } from '../../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../../../stores/data/itemMoves.ts'
import { inEconomics, standingOf } from '../../../stores/data/standing.ts'
import {
  countedOn,
  dayOfMove,
  isBeforeCount,
  productField,
  type StoreItem,
  StoreItems,
} from '../../../stores/data/storeItems.ts'
import { roundingOf, SMALL_SHARE } from '../../data/economics/activityCosts.ts'
import { EconomicsApi, type PricedMove } from '../../data/economics/economicsApi.ts'
import { fromOldest, type PricePart, stockPricer, withoutPrice } from '../../data/economics/stock.ts'
import type { TransferHalf } from '../../data/economics/transfers.ts'

/** So many moves are read or priced at once, in less than 20 milliseconds. */
const PORTION = 5000
const EVER = new Date(-8.64e15)

type Move = Readonly<ItemMove>
type Cards = ReadonlyMap<string, Readonly<StoreItem>>
type Period = Record<'dateFrom' | 'dateTo', Date>
/** Tells of a move what it would have been. */
type AsMade = (move: Move) => Move

const counts = (move: Move) => ['stock', 'costs'].includes(standingOf(move))

const TRANSFERS = ['transfer_in', 'transfer_out']
const isTransfer = ({ type }: Move) => !!type && TRANSFERS.includes(type)

/** Sold fuel has its price, and what went to another tank is still there. */
const isFilling = ({ activity_id, direction, type }: Move) =>
  !activity_id && direction < 0 && type !== 'sell' && type !== 'transfer_out'

/** Feed and straw are written down by the thousand, and no work takes any. */
function concernsWork({ _id: store_item_id, type }: Readonly<StoreItem>): boolean {
  if (type === StoreItems.TYPE.FUEL) return true
  const reasons = [{ activity_id: { $ne: null } }, { type: { $in: TRANSFERS } }]
  const newest = { sort: { date: -1 }, limit: 1, fields: { _id: 1 } } as const
  return ItemMoves.find({ store_item_id, $and: [inEconomics, { $or: reasons }] }, newest).frozen().length > 0
}

/** Where the next portion begins, if there is one. */
function endOfPortion(store_item_id: string, begin: Date): Date | undefined {
  const first = { sort: { date: 1 }, skip: PORTION, limit: 1 } as const
  const next = ItemMoves.find({ store_item_id, date: { $gte: begin } }, first).frozen()[0]
  return next && new Date(Math.max(next.date.getTime(), begin.getTime() + 1))
}

/**
 * The same move, marked if its work is from before the stock was counted: moves that are written down by hand say it by
 * themselves. While its card is there, a work that takes from the stock is none, whatever its day.
 */
function withCount(move: Move, cards: Cards): Move {
  if (!move.activity_id || !move.archived) return move
  const card = cards.get(countedOn(move))
  return card && isBeforeCount(card, dayOfMove(move)) ? { ...move, before_count: true } : move
}

/** All that one of the farm's cards has ever had, the oldest first; others get their turn after each portion. */
async function historyOf(store_item_id: string, cards: Cards, asMade: AsMade): Promise<Move[]> {
  const moves: Move[] = []
  for (let begin: Date | undefined = EVER; begin;) {
    const end = endOfPortion(store_item_id, begin)
    const date = { $gte: begin, ...(end && { $lt: end }) }
    // asked for more than its index tells, the database would open each move once before we do
    for (const move of ItemMoves.find({ store_item_id, date }, { sort: { date: 1 } }).frozen())
      if (counts(move)) moves.push(withCount(asMade(move), cards))
    begin = end
    await turn()
  }
  return fromOldest(moves)
}

function productOf(card: Readonly<StoreItem>): string {
  const field = productField[card.type as keyof typeof productField] as 'name' | undefined
  return [card.type, card.unit, field && card[field]].join('/').toLowerCase()
}

/** The cards on which goods of these may lie: where one of them got any from another store, or gave it away, all that did. */
function cardsWith(ids: ReadonlySet<string>): (store_item_id: string) => boolean {
  const hasTransfers = (store_item_id: string) =>
    ItemMoves.find({ store_item_id, type: { $in: TRANSFERS } }, { limit: 1, fields: { _id: 1 } }).frozen().length > 0
  const isLinked = [...ids].some(hasTransfers)
  return id => ids.has(id) || (isLinked && hasTransfers(id))
}

async function pricedMoves(
  { dateFrom, dateTo }: Period,
  asMade: AsMade = move => move,
  isAsked: (store_item_id: string) => boolean = () => true,
): Promise<PricedMove[]> {
  const found: PricedMove[] = []
  const fuels = new Set<string>()
  /** On deleted cards, which take no price any more. */
  const closed = new Set<string>()
  async function price(moves: readonly Move[], transfers?: readonly TransferHalf[]) {
    const { partsOf, end } = stockPricer(transfers, merges)
    const asked: { move: Move; prices: PricePart[]; filled: boolean }[] = []
    for (const [index, move] of moves.entries()) {
      if (index % PORTION === PORTION - 1) await turn()
      const prices = partsOf(move)
      const { activity_id, activity_from_date: begun = move.date, direction } = move
      const filled = fuels.has(move.store_item_id) && isFilling(move)
      if ((activity_id || filled) && direction < 0 && begun >= dateFrom && begun <= dateTo)
        asked.push({ move, prices, filled })
    }
    end()
    for (const { move, prices, filled } of asked) {
      const unpricedAt = prices.find(part => part.unpricedAt && !closed.has(part.unpricedAt))?.unpricedAt
      found.push({
        _id: move._id,
        store_item_id: move.store_item_id,
        prices: prices.map(({ price, unitPrice }) => ({ price, unitPrice })),
        unpriced: withoutPrice(move, prices),
        ...(unpricedAt && { unpricedAt }),
        ...(filled && { filled }),
      })
    }
  }

  // each card by itself, but for those between which goods went
  const joined: Move[] = []
  const products = new Map<string, string>()
  const cards = new Map(
    StoreItems.find(ownedWhere())
      .frozen()
      .map(card => [card._id, card]),
  )
  const merges = [...cards.values()].flatMap(({ _id: from, merged_into: into, archived: date }) =>
    into && date ? [{ from, into, date }] : [],
  )
  for (const card of cards.values()) {
    if (!isAsked(card._id) || !concernsWork(card)) continue
    if (card.type === StoreItems.TYPE.FUEL) fuels.add(card._id)
    const moves = await historyOf(card._id, cards, asMade)
    if (card.archived) for (const { _id } of moves) closed.add(_id)
    if (!moves.some(isTransfer)) {
      await price(moves)
      continue
    }
    products.set(card._id, productOf(card))
    for (const move of moves) joined.push(move)
  }
  const inOrder = fromOldest(joined)
  const halves = inOrder.filter(isTransfer)
  await price(
    inOrder,
    halves.map(half => ({ ...half, product: products.get(half.store_item_id)! })),
  )
  return found
}

answer(EconomicsApi.getPricedMoves, period => pricedMoves(period))

const costOf = (moves: readonly PricedMove[]) =>
  moves.reduce((sum, { prices }) => sum + prices.reduce((all, { price }) => all + price, 0), 0)
const missingIn = (moves: readonly PricedMove[]) => moves.reduce((sum, { unpriced }) => sum + unpriced, 0)
const cardsOf = (moves: readonly PricedMove[]) => [...new Set(moves.map(move => move.store_item_id))]

const costAlike = (one: number, other: number) => Math.abs(one - other) <= roundingOf(Math.max(one, other))

answer(EconomicsApi.getCardsOfOtherPrice, async ({ ids, begun, areOfOneCrop }) => {
  // of a farm's moves the database would look at each
  const own = Activities.find(owned(ids), { fields: { _id: 1 } }).map(({ _id }) => _id)
  const taken = ItemMoves.find({ activity_id: { $in: own } }).frozen()
  const joined = new Set(taken.map(({ _id }) => _id))
  const last = Math.max(begun.getTime(), ...taken.map(move => dayOfMove(move).getTime()))
  const period = { dateFrom: begun, dateTo: new Date(last) }
  const isAsked = cardsWith(new Set(taken.map(move => move.store_item_id)))
  const asInOne: AsMade = move => (joined.has(move._id) ? { ...move, date: begun, activity_from_date: begun } : move)
  const moves = await pricedMoves(period, undefined, isAsked)
  const asOne = await pricedMoves(period, asInOne, isAsked)
  const inOne = new Map(asOne.map(move => [move._id, move]))
  const wouldDiffer = (some: readonly PricedMove[]) => {
    const then = some.flatMap(({ _id }) => inOne.get(_id) ?? [])
    return !costAlike(costOf(some), costOf(then)) || Math.abs(missingIn(some) - missingIn(then)) > 0.01
  }
  const ofWorks = moves.filter(({ _id }) => joined.has(_id))
  const isUnlike = (card: string) => {
    const onCard = ofWorks.filter(move => move.store_item_id === card)
    if (wouldDiffer(onCard)) return true
    if (areOfOneCrop) return false
    // what the store has never had is without any price, and gets the others' once its delivery is written down
    const prices = onCard.flatMap(move => move.prices.map(({ unitPrice = 0 }) => unitPrice))
    return Math.min(...prices) < (1 - SMALL_SHARE) * Math.max(...prices)
  }
  const ofOthers = moves.filter(move => !joined.has(move._id) && wouldDiffer([move]))
  return [...cardsOf(ofWorks).filter(isUnlike), ...cardsOf(ofOthers)]
})
