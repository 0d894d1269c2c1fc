import { addUnder } from '../../../platform/data.ts'
import type { StockMove } from './stock.ts'

/** One half of a transfer between two stores, with what its card holds. */
export interface TransferHalf extends StockMove {
  _id: string
  created: Date
  product: string
}

/** Older halves were written one after the other, within one piece of work. */
const AT_ONCE = 1000

/** So they are once the cards between which goods went were merged. */
const isOnOneCard = (one: TransferHalf, other: TransferHalf) => one.store_item_id === other.store_item_id

/** How far two halves are from belonging together; undefined where they don't. */
function distance(departure: TransferHalf, arrival: TransferHalf): number | undefined {
  const apart = arrival.created.getTime() - departure.created.getTime()
  const isSame = departure.product === arrival.product
  const hasSameAmount = departure.amount === arrival.amount
  // whatever has been corrected in one of them since
  if (!apart) return isSame ? (hasSameAmount ? 0 : 0.1) : 0.5
  if (!isSame || isOnOneCard(departure, arrival)) return undefined
  if (apart > 0 && apart <= AT_ONCE) return apart
  // entered by hand, each on its own card
  return departure.date.getTime() === arrival.date.getTime() && hasSameAmount ? AT_ONCE + Math.abs(apart) : undefined
}

type Keys = (half: TransferHalf) => readonly string[]
export function byKeys(halves: readonly TransferHalf[], keysOf: Keys): Map<string, TransferHalf[]> {
  const found = new Map<string, TransferHalf[]>()
  for (const half of halves) for (const key of keysOf(half)) addUnder(found, key, half)
  return found
}

const secondOf = ({ created }: TransferHalf) => Math.floor(created.getTime() / AT_ONCE)
const entryOf = ({ created, amount, product }: TransferHalf) => `${created.getTime()} ${amount} ${product}`
const keysOf: Keys = half => [`${secondOf(half)}`, `${half.date.getTime()} ${half.amount} ${half.product}`]

/** From which departure each arrival has come, by the arrivals' ids. The closest find each other first. */
export function departuresOf(halves: readonly TransferHalf[]): Map<string, TransferHalf> {
  const departures = new Map<string, TransferHalf>()
  const taken = new Set<TransferHalf>()
  const isOpen = (half: TransferHalf) => !taken.has(half) && !departures.has(half._id)
  const join = (departure: TransferHalf, arrival: TransferHalf) => {
    taken.add(departure)
    departures.set(arrival._id, departure)
  }
  const leaving = halves.filter(({ direction }) => direction < 0)
  const arriving = halves.filter(({ direction }) => direction > 0)

  // nearly all are still as they were entered, and need no comparing with whatever else the second has brought
  const entered = byKeys(leaving, half => [entryOf(half)])
  for (const arrival of arriving) {
    const same = entered.get(entryOf(arrival)) ?? []
    const between = same.findIndex(departure => !isOnOneCard(departure, arrival))
    if (same.length) join(same.splice(Math.max(0, between), 1)[0]!, arrival)
  }

  const near = byKeys(leaving.filter(isOpen), half => [...keysOf(half), `${secondOf(half) + 1}`])
  const pairs = arriving
    .filter(isOpen)
    .flatMap(arrival => {
      const found = new Set(keysOf(arrival).flatMap(key => near.get(key) ?? []))
      return [...found].flatMap(departure => {
        const apart = distance(departure, arrival)
        return apart === undefined ? [] : [{ departure, arrival, apart }]
      })
    })
    .sort((one, other) => one.apart - other.apart)
  for (const { departure, arrival } of pairs) if (isOpen(departure) && isOpen(arrival)) join(departure, arrival)
  return departures
}
