import { farmTime } from '../../../core/data/clock.ts'
import { dayOf } from '../../../core/data/dates.ts'
import type { ItemMove } from '../../../stores/data/itemMoves.ts'
import { countedOn } from '../../../stores/data/storeItems.ts'
import { byKeys, departuresOf, type TransferHalf } from './transfers.ts'

/** What a part of a move is worth: an issue takes from several deliveries, each with a price of its own. */
export interface PricePart {
  /** In Kč. */
  price: number
  /** In Kč for a unit of the card; undefined where nobody has written down what was paid. */
  unitPrice: number | undefined
  amount: number
  /** The delivery at which the price is to be written down, where it is missing. */
  unpricedAt?: string | undefined
}
export interface StockMove extends Pick<ItemMove, 'store_item_id' | 'direction' | 'amount' | 'date'> {
  _id?: string
  type?: ItemMove['type'] | undefined
  unit_price?: number | undefined
  created?: Date
  counted_on?: string | undefined
  /** Of a day before the card's stock was counted, whoever has written it down. */
  before_count?: boolean | undefined
}

/** A card whose goods lie with those of another since a day. */
export interface CardMerge {
  from: string
  into: string
  date: Date
}

interface Batch extends Omit<PricePart, 'price'> {
  day: number
}
/** What an issue took though the card held nothing any more. */
interface Gap {
  day: number
  amount: number
  /** Those of the issue, to which a merge may add. */
  parts: PricePart[]
}
/** What lies together: an issue takes from it what the deliveries before it have brought. */
interface Heap {
  batches: Batch[]
  /** The oldest batch that still holds something. */
  current: number
  /** What the batches hold together. */
  held: number
  gaps: Gap[]
}
const emptyHeap = (): Heap => ({ batches: [], current: 0, held: 0, gaps: [] })

/** Goods on their way between two cards. */
interface Way {
  departure: TransferHalf
  /** None where the goods arrive on a later day, or nobody knows where. */
  arrival: TransferHalf | undefined
  /** How much of the departure is still to be taken. */
  left: number
}

/** Amounts are kept to a gram in a tonne; what is smaller has come from counting in binary. */
const NOTHING = 1e-7

const part = (amount: number, { unitPrice, unpricedAt }: Omit<PricePart, 'price' | 'amount'>): PricePart => ({
  price: amount * (unitPrice ?? 0),
  unitPrice,
  amount,
  ...(unpricedAt && { unpricedAt }),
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

const DAY = 86_400_000
const dayNumber = (date: Date) => Math.floor(farmTime(date).getTime() / DAY)
const byDay = (one: { day: number }, other: { day: number }) => one.day - other.day

/**
 * From the oldest on. What comes in on a day is there for all that goes out on it: works carry their hour, and a delivery
 * the one at which somebody has written it down.
 */
export function fromOldest<M extends StockMove>(moves: readonly M[]): M[] {
  const dated = moves.map(move => ({ move, day: dayNumber(move.date) }))
  dated.sort(
    (one, other) =>
      one.day - other.day ||
      placeOf(one.move) - placeOf(other.move) ||
      one.move.date.getTime() - other.move.date.getTime() ||
      enteredAt(one.move) - enteredAt(other.move),
  )
  return dated.map(({ move }) => move)
}

/**
 * Prices moves first in, first out. They must come from the oldest on, and all that a card has ever had: each issue takes
 * up what is left of the deliveries before it. What these don't cover has no price.
 *
 * Between two stores goods keep their price, which nobody writes down again; for that the halves of all transfers are
 * given. What has arrived had left, whatever day somebody has written at the other half.
 *
 * Until the day on which cards were merged each use is priced from its own. Then what one of them had lacked is taken from
 * what is left on the other: that is why somebody has merged them. So the parts of a move are whole after the `end`.
 */
export function stockPricer(
  transfers: readonly TransferHalf[] = [],
  merges: readonly CardMerge[] = [],
): { partsOf(move: StockMove): PricePart[]; end(): void } {
  const heaps = new Map<string, Heap>()
  const toCome = [...merges].sort((one, other) => one.date.getTime() - other.date.getTime())
  /** With which card the goods of each lie by now. */
  const joined = new Map<string, string>()
  const departures = departuresOf(transfers)
  const arrivals = new Map<string, TransferHalf>()
  for (const half of transfers) {
    const departure = departures.get(half._id)
    // a price that somebody has written at the arrival counts
    if (half.unit_price) departures.delete(half._id)
    else if (departure) arrivals.set(departure._id, half)
  }
  const days = byKeys(fromOldest(transfers), ({ date }) => [dayOf(date)])
  const ids = new Set(transfers.map(half => half._id))
  /** What each half of a transfer was worth, once its day has been settled. */
  const settled = new Map<string, PricePart[]>()

  function heapOn(card: string): Heap {
    const into = joined.get(card)
    if (into) return heapOn(into)
    let heap = heaps.get(card)
    if (!heap) heaps.set(card, (heap = emptyHeap()))
    return heap
  }
  /**
   * What was counted takes the place of all that was there, so deliveries of days before are there for the uses of these
   * days alone. They go by the count of the card that they were written on, also once that was merged.
   */
  const heapFor = (move: StockMove) => heapOn(move.before_count ? `before ${countedOn(move)}` : countedOn(move))

  function join({ from, into }: CardMerge): void {
    const [heap, other] = [heapOn(into), heapOn(from)]
    joined.set(from, into)
    heap.batches = [heap, other].flatMap(({ batches, current }) => batches.slice(current)).sort(byDay)
    heap.current = 0
    heap.held += other.held
    heap.gaps = [...heap.gaps, ...other.gaps].sort(byDay)
    for (const gap of heap.gaps) gap.amount = take(heap, gap.amount, gap.parts, gap.day)
  }

  function receive(move: StockMove, parts: PricePart[]): PricePart[] {
    const heap = heapFor(move)
    for (const { amount, unitPrice, unpricedAt } of parts) {
      if (!(amount > 0)) continue
      heap.batches.push({ amount, unitPrice, unpricedAt, day: dayNumber(move.date) })
      heap.held += amount
    }
    return parts
  }
  function priceOf(move: StockMove) {
    const unitPrice = move.unit_price ?? (isOwn(move) ? 0 : undefined)
    // what comes from another store has its price there
    const isMissing = unitPrice === undefined && !move.type?.startsWith('transfer')
    return { unitPrice, unpricedAt: isMissing ? move._id : undefined }
  }
  const deliver = (move: StockMove) => receive(move, [part(move.amount, priceOf(move))])

  /** Adds to `parts` what the oldest batches give, and tells what is still missing. */
  function take(heap: Heap, amount: number, parts: PricePart[], until = Infinity): number {
    let missing = amount
    while (missing > NOTHING) {
      const batch = heap.batches[heap.current]
      if (!batch || batch.day > until) break
      const taken = Math.min(missing, batch.amount)
      parts.push(part(taken, batch))
      missing -= taken
      batch.amount -= taken
      heap.held -= taken
      if (batch.amount <= NOTHING) heap.current++
    }
    return missing
  }
  function issue(move: StockMove): PricePart[] {
    const [heap, parts]: [Heap, PricePart[]] = [heapFor(move), []]
    const amount = take(heap, move.amount, parts)
    if (amount > NOTHING) heap.gaps.push({ day: dayNumber(move.date), amount, parts })
    return parts
  }

  /** What `amount` of a departure was worth comes to the other card; one half may have been weighed anew. */
  function arrive(arrival: TransferHalf, departure: TransferHalf, amount: number, left: readonly PricePart[]) {
    const weighed = arrival.amount / departure.amount
    const known = left.map(each => part(each.amount * weighed, each))
    const rest = known.reduce((missing, each) => missing - each.amount, amount * weighed)
    settled.set(arrival._id, receive(arrival, rest > NOTHING ? [...known, part(rest, priceOf(arrival))] : known))
  }

  function go({ departure, arrival, left }: Way): void {
    const parts: PricePart[] = []
    take(heapFor(departure), left, parts)
    settled.set(departure._id, parts)
    if (arrival) arrive(arrival, departure, left, parts)
  }

  /** All transfers of a day: at what hour somebody has written down each says little about which came first. */
  function settle(halves: readonly TransferHalf[]): void {
    const ways: Way[] = []
    for (const half of halves) {
      if (settled.has(half._id)) continue
      if (half.direction < 0) {
        const arrival = arrivals.get(half._id)
        if (!arrival || !halves.includes(arrival)) ways.push({ departure: half, arrival: undefined, left: half.amount })
        continue
      }
      const departure = departures.get(half._id)
      const gone = departure && settled.get(departure._id)
      if (!departure) settled.set(half._id, deliver(half))
      else if (gone) arrive(half, departure, departure.amount, gone)
      else ways.push({ departure, arrival: half, left: departure.amount })
    }
    while (ways.length) {
      const covered = ways.find(({ departure, left }) => left <= heapFor(departure).held + NOTHING)
      const next = covered ?? firstOf(ways, heapFor)
      if (next) go(...(ways.splice(ways.indexOf(next), 1) as [Way]))
    }
  }

  return {
    partsOf(move) {
      while (toCome[0] && dayNumber(toCome[0].date) <= dayNumber(move.date)) join(toCome.shift()!)
      if (!ids.has(move._id ?? '')) return move.direction === 1 ? deliver(move) : issue(move)
      if (!settled.has(move._id!)) settle(days.get(dayOf(move.date))!)
      return settled.get(move._id!)!
    },
    end: () => toCome.splice(0).forEach(join),
  }
}

/**
 * Of ways that no heap is enough for, one to whose heap nothing more comes. Goods that go round in a circle end where they
 * were: nothing is given then, and the circle is shorter.
 */
function firstOf(ways: readonly Way[], heapFor: (move: StockMove) => Heap): Way | undefined {
  const chain = [ways[0]!]
  for (;;) {
    const heap = heapFor(chain.at(-1)!.departure)
    const before = ways.find(({ arrival }) => arrival && heapFor(arrival) === heap)
    if (!before) return chain.at(-1)
    const begin = chain.indexOf(before)
    if (begin < 0) {
      chain.push(before)
      continue
    }
    const circle = chain.slice(begin)
    const least = Math.min(...circle.map(({ left }) => left))
    for (const way of circle) way.left -= least
    return undefined
  }
}
