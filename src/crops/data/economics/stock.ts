import type { ItemMove } from '../../../stores/data/itemMoves.ts'

/** What a part of a move is worth: an issue takes from several deliveries, each with a price of its own. */
export interface PricePart {
  /** In Kč. */
  price: number
  /** In Kč for a unit of the card. */
  unitPrice: number
  amount: number
}
export type StockMove = Pick<ItemMove, 'store_item_id' | 'direction' | 'type' | 'amount' | 'unit_price' | 'date'>

interface Card {
  batches: { amount: number; unitPrice: number }[]
  /** The oldest batch that still holds something. */
  current: number
}

/** Amounts are kept to a gram in a tonne; what is smaller has come from counting in binary. */
const NOTHING = 1e-7

const part = (amount: number, unitPrice: number): PricePart => ({ price: amount * unitPrice, unitPrice, amount })

/** What comes in is there for what goes out at the same moment: people enter both by the day. */
const placeOf = ({ type, direction }: StockMove) =>
  type === 'transfer_out' ? 1 : type === 'transfer_in' ? 2 : direction === 1 ? 0 : 3
export const byAge = (one: StockMove, other: StockMove): number =>
  one.date.getTime() - other.date.getTime() || placeOf(one) - placeOf(other)

/**
 * Prices moves first in, first out. They must come from the oldest on, and all that a card has ever had: each issue takes
 * up what is left of the deliveries before it. What these don't cover has no price.
 */
export function stockPricer(): (move: StockMove) => PricePart[] {
  const cards = new Map<string, Card>()
  /** Between two stores goods keep their price, which nobody writes down again. */
  const onTheWay = new Map<string, PricePart[]>()
  const wayOf = ({ date, amount }: StockMove) => `${date.getTime()} ${amount}`

  function receive(card: Card, move: StockMove): PricePart[] {
    const { amount, unit_price, type } = move
    const moved = type === 'transfer_in' && !unit_price ? onTheWay.get(wayOf(move)) : undefined
    if (moved) onTheWay.delete(wayOf(move))
    const parts = moved ?? [part(amount, unit_price ?? 0)]
    for (const { amount: held, unitPrice } of parts) if (held > 0) card.batches.push({ amount: held, unitPrice })
    return parts
  }

  function issue(card: Card, move: StockMove): PricePart[] {
    const parts: PricePart[] = []
    for (let missing = move.amount; missing > NOTHING && card.current < card.batches.length;) {
      const batch = card.batches[card.current]!
      const taken = Math.min(missing, batch.amount)
      parts.push(part(taken, batch.unitPrice))
      missing -= taken
      batch.amount -= taken
      if (batch.amount <= NOTHING) card.current++
    }
    if (move.type === 'transfer_out') onTheWay.set(wayOf(move), parts)
    return parts
  }

  return move => {
    let card = cards.get(move.store_item_id)
    if (!card) cards.set(move.store_item_id, (card = { batches: [], current: 0 }))
    return move.direction === 1 ? receive(card, move) : issue(card, move)
  }
}
