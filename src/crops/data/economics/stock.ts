import { dayOf, endOfDay } from '../../../core/data/dates.ts'
import type { ItemMove } from '../../../stores/data/itemMoves.ts'
import { byKeys, departuresOf, type TransferHalf } from './transfers.ts'

/** What a part of a move is worth: an issue takes from several deliveries, each with a price of its own. */
export interface PricePart {
  /** In Kč. */
  price: number
  /** In Kč for a unit of the card; undefined where nobody has written down what was paid. */
  unitPrice: number | undefined
  amount: number
}
export interface StockMove extends Pick<ItemMove, 'store_item_id' | 'direction' | 'amount' | 'date'> {
  _id?: string
  type?: ItemMove['type'] | undefined
  unit_price?: number | undefined
  created?: Date
}

interface Card {
  batches: { amount: number; unitPrice: number | undefined }[]
  /** The oldest batch that still holds something. */
  current: number
}

/** Amounts are kept to a gram in a tonne; what is smaller has come from counting in binary. */
const NOTHING = 1e-7

const part = (amount: number, unitPrice: number | undefined): PricePart => ({
  price: amount * (unitPrice ?? 0),
  unitPrice,
  amount,
})

/** What the farm has grown or made itself was paid for by the work on it. */
const isOwn = ({ type }: StockMove) => type === 'harvest' || type === 'production'

/** How much of a move nobody can say the price of. */
export function withoutPrice({ amount }: Pick<StockMove, 'amount'>, parts: readonly PricePart[]): number {
  const missing = parts.reduce((left, each) => (each.unitPrice === undefined ? left : left - each.amount), amount)
  return missing > NOTHING ? missing : 0
}

const placeOf = ({ type, direction }: StockMove) => (type?.startsWith('transfer') ? 1 : direction === 1 ? 0 : 2)
const enteredAt = ({ created }: StockMove) => created?.getTime() ?? 0

/**
 * From the oldest on. What comes in on a day is there for all that goes out on it: works carry their hour, and a delivery
 * the one at which somebody has written it down.
 */
export function fromOldest<M extends StockMove>(moves: readonly M[]): M[] {
  const days: M[][] = []
  let midnight = -Infinity
  const byTime = (one: M, other: M) => one.date.getTime() - other.date.getTime() || enteredAt(one) - enteredAt(other)
  for (const move of [...moves].sort(byTime)) {
    if (move.date.getTime() > midnight) {
      midnight = endOfDay(move.date).getTime()
      days.push([])
    }
    days.at(-1)!.push(move)
  }
  return days.flatMap(day => day.sort((one, other) => placeOf(one) - placeOf(other)))
}

/**
 * Prices moves first in, first out. They must come from the oldest on, and all that a card has ever had: each issue takes
 * up what is left of the deliveries before it. What these don't cover has no price.
 *
 * Between two stores goods keep their price, which nobody writes down again; for that the halves of all transfers are
 * given. What has arrived had left, whatever day somebody has written at the other half.
 */
export function stockPricer(transfers: readonly TransferHalf[] = []): (move: StockMove) => PricePart[] {
  const cards = new Map<string, Card>()
  const departures = departuresOf(transfers)
  const halves = new Map(transfers.map(half => [half._id, half]))
  /** Some are priced before their turn comes; undefined while it is being done. */
  const priced = new Map<string, PricePart[] | undefined>()
  const placeAndDay = ({ store_item_id, date }: StockMove) => `${store_item_id} ${dayOf(date)}`
  const arrivals = byKeys(
    transfers.filter(half => departures.has(half._id)),
    half => [placeAndDay(half)],
  )

  function cardOf({ store_item_id }: StockMove): Card {
    let card = cards.get(store_item_id)
    if (!card) cards.set(store_item_id, (card = { batches: [], current: 0 }))
    return card
  }

  function receive(move: StockMove, departure: TransferHalf | undefined): PricePart[] {
    const { amount, unit_price } = move
    const left = departure && !unit_price ? transferred(departure) : undefined
    // one half may have been weighed anew
    const known = (left ?? []).map(each => part((each.amount * amount) / departure!.amount, each.unitPrice))
    const rest = known.reduce((missing, each) => missing - each.amount, amount)
    const parts =
      known.length && rest <= NOTHING ? known : [...known, part(rest, unit_price ?? (isOwn(move) ? 0 : undefined))]
    for (const { amount: held, unitPrice } of parts)
      if (held > 0) cardOf(move).batches.push({ amount: held, unitPrice })
    return parts
  }

  /** Goods that go on to a third store on the same day arrive first. */
  function hasArrived(move: StockMove): boolean {
    const isLeaving = (id: string | undefined) => !!id && priced.has(id) && !priced.get(id)
    const next = arrivals
      .get(placeAndDay(move))
      ?.find(half => !priced.has(half._id) && !isLeaving(departures.get(half._id)?._id))
    if (next) transferred(next)
    return !!next
  }

  function issue(move: StockMove): PricePart[] {
    const card = cardOf(move)
    const parts: PricePart[] = []
    for (let missing = move.amount; missing > NOTHING;) {
      const batch = card.batches[card.current]
      if (!batch) {
        if (hasArrived(move)) continue
        break
      }
      const taken = Math.min(missing, batch.amount)
      parts.push(part(taken, batch.unitPrice))
      missing -= taken
      batch.amount -= taken
      if (batch.amount <= NOTHING) card.current++
    }
    return parts
  }

  function transferred(half: TransferHalf): PricePart[] | undefined {
    if (priced.has(half._id)) return priced.get(half._id)
    priced.set(half._id, undefined)
    const parts = half.direction === 1 ? receive(half, departures.get(half._id)) : issue(half)
    priced.set(half._id, parts)
    return parts
  }

  return move => {
    const half = halves.get(move._id ?? '')
    if (half) return transferred(half) ?? []
    return move.direction === 1 ? receive(move, undefined) : issue(move)
  }
}
