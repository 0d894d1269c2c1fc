import type { StockMove } from './stock.ts'

/** One half of a transfer between two stores, with what its card holds. */
export interface TransferHalf extends StockMove {
  _id: string
  created: Date
  product: string
}

/** Older halves were written one after the other, within one piece of work. */
const AT_ONCE = 1000

/** How far two halves are from belonging together; undefined where they don't. */
function distance(departure: TransferHalf, arrival: TransferHalf): number | undefined {
  const apart = arrival.created.getTime() - departure.created.getTime()
  const isSame = departure.product === arrival.product
  const hasSameAmount = departure.amount === arrival.amount
  // whatever has been corrected in one of them since
  if (!apart) return isSame ? (hasSameAmount ? 0 : 0.1) : 0.5
  if (!isSame) return undefined
  if (apart > 0 && apart <= AT_ONCE) return apart
  // entered by hand, each on its own card
  return departure.date.getTime() === arrival.date.getTime() && hasSameAmount ? AT_ONCE + Math.abs(apart) : undefined
}

/** From which departure each arrival has come, by the arrivals' ids. The closest find each other first. */
export function departuresOf(halves: readonly TransferHalf[]): Map<string, TransferHalf> {
  const near = new Map<string, TransferHalf[]>()
  const keysOf = ({ created, date, amount, product }: TransferHalf) => {
    const second = Math.floor(created.getTime() / AT_ONCE)
    return [`${second}`, `${date.getTime()} ${amount} ${product}`]
  }
  const nextSecond = ({ created }: TransferHalf) => `${Math.floor(created.getTime() / AT_ONCE) + 1}`
  for (const half of halves)
    if (half.direction < 0)
      for (const key of [...keysOf(half), nextSecond(half)]) near.set(key, [...(near.get(key) ?? []), half])

  const pairs = halves
    .filter(({ direction }) => direction > 0)
    .flatMap(arrival => {
      const found = new Set(keysOf(arrival).flatMap(key => near.get(key) ?? []))
      return [...found].flatMap(departure => {
        const apart = departure.store_item_id === arrival.store_item_id ? undefined : distance(departure, arrival)
        return apart === undefined ? [] : [{ departure, arrival, apart }]
      })
    })
    .sort((one, other) => one.apart - other.apart)

  const taken = new Set<TransferHalf>()
  const departures = new Map<string, TransferHalf>()
  for (const { departure, arrival } of pairs) {
    if (taken.has(departure) || departures.has(arrival._id)) continue
    taken.add(departure)
    departures.set(arrival._id, departure)
  }
  return departures
}
