import { round, roundFixed } from '../../core/data/numbers.ts'
import { collection, date, number, record, type Selector, text } from '../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { isBeforeCount, StoreItems } from '../data/storeItems.ts'

// What is left on a card is the sum of its live moves. It is written here and nowhere else, in the transaction of the
// move itself.

/** Pieces of the card's unit, and Kč that they have brought in: purchases count negative. */
export interface Stock {
  amount: number
  price: number
}

/** To a gram in a tonne. Sums of such amounts are exact however often they are changed. */
export const exactAmount = (amount: number): number => round(amount, 6)
const exactPrice = (price: number): number => Number(roundFixed(price, 2))

export function stockOf({ archived, direction, amount, unit_price, before_count }: Partial<ItemMove>): Stock {
  if (archived || !direction || !amount) return { amount: 0, price: 0 }
  return {
    amount: before_count ? 0 : direction * amount,
    price: unit_price ? exactPrice(amount * unit_price * -direction) : 0,
  }
}

export const add = (a: Stock | undefined, b: Stock, times = 1): Stock => ({
  amount: exactAmount((a?.amount ?? 0) + times * b.amount),
  price: exactPrice((a?.price ?? 0) + times * b.price),
})

/** What the moves of a month come to on each card, so that the stock of a day gone by needn't be counted from all moves. */
export const Turnovers = collection(
  'Orvana.StoreItems.Turnovers',
  record({ _id: text().optional(), store_item_id: text(), month: date(), amount: number(), price: number() }),
  { indexes: ['store_item_id,month'] },
)
export const monthOf = (day: Date): Date => new Date(day.getFullYear(), day.getMonth(), 1)

type Entry = readonly [move: ItemMove, times: 1 | -1]

/** Enters moves in the sums, or with -1 takes them out. */
export function post(entries: readonly Entry[]): void {
  const grouped = (keyOf: (move: ItemMove) => string) => {
    const sums = new Map<string, Stock & { move: ItemMove }>()
    for (const [move, times] of entries) {
      const key = keyOf(move)
      sums.set(key, { ...add(sums.get(key), stockOf(move), times), move })
    }
    return [...sums.values()]
  }
  // written also when the sum stays: by that the screens learn of another note or type
  for (const { move, ...change } of grouped(({ store_item_id }) => store_item_id)) {
    const card = StoreItems.findOne(move.store_item_id)
    const { amount, price } = add({ amount: card?.current_amount ?? 0, price: card?.current_price ?? 0 }, change)
    StoreItems.direct.update(card?._id, { $set: { current_amount: amount, current_price: price } })
  }
  for (const { move, ...change } of grouped(each => `${each.store_item_id} ${monthOf(each.date).getTime()}`)) {
    if (!change.amount && !change.price) continue
    const of = { store_item_id: move.store_item_id, month: monthOf(move.date) }
    const known = Turnovers.findOne(of)
    if (known) Turnovers.update(known._id, { $set: { ...add(known, change) } })
    else Turnovers.insert({ ...of, ...add(undefined, change) })
  }
}

/**
 * Changes many moves at once, and gives how many these were: one by one, each would be entered in the sums of its card
 * anew. Their amounts stay. Whoever takes them in portions names one of the farm's cards and not the farm: the oldest of a card
 * are found at once, however many it has.
 */
export function changeMoves(asked: Selector, change: Partial<ItemMove>, limit = 0): number {
  const before = ItemMoves.find(asked, { sort: { date: 1 }, limit }).fetch()
  ItemMoves.direct.update({ _id: { $in: before.map(move => move._id) } }, { $set: change }, { multi: true })
  post(
    before.flatMap(move => [
      [move, -1],
      [{ ...move, ...change }, 1],
    ]),
  )
  return before.length
}

ItemMoves.before.insert.push(draft => {
  draft.amount = exactAmount(draft.amount ?? 0)
  // works say so by themselves
  const card = draft.activity_id ? undefined : StoreItems.findOne(draft.store_item_id)
  if (card && isBeforeCount(card, draft.date)) draft.before_count = true
})
ItemMoves.before.update.push(draft => void (draft.amount = exactAmount(draft.amount ?? 0)))

ItemMoves.after.insert.push(move => post([[move, 1]]))
ItemMoves.after.update.push((move, before) =>
  post([
    [before, -1],
    [move, 1],
  ]),
)
ItemMoves.after.remove.push(move => post([[move, -1]]))

// whoever saves a card holds an older sum
StoreItems.before.insert.push(draft => void Object.assign(draft, { current_amount: 0, current_price: 0 }))
StoreItems.before.update.push((draft, { current_amount, current_price }) => {
  Object.assign(draft, { current_amount, current_price })
})
