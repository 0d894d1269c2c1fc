import type { Activity } from '../../../activities/data/activities.ts'
import type { StoreItem } from '../../../stores/data/storeItems.ts'
import type { ActivityToPrice } from './activityCosts.ts'
import type { SalesGroup } from './cropRows.ts'
import type { PricedMove } from './economicsApi.ts'

/** The cards from which works took goods, or the farm sold some, whose price nobody has written down. */
export function cardsWithoutPrice(
  works: readonly Pick<ActivityToPrice, 'fuel' | 'inputs'>[],
  moves: readonly PricedMove[],
  sales: ReadonlyMap<string | null, SalesGroup>,
): string[] {
  const taken = new Set(works.flatMap(({ fuel, inputs = [] }) => [fuel, ...inputs].map(each => each?.item_move_id)))
  const used = moves.filter(({ _id, unpriced, filled }) => unpriced && (filled || taken.has(_id)))
  return [...new Set([...used, ...soldWithoutPrice(sales)].map(({ store_item_id }) => store_item_id))]
}

const soldWithoutPrice = (sales: ReadonlyMap<string | null, SalesGroup>) =>
  [...sales.values()].flatMap(({ items }) => items).filter(sale => (sale.unit_price ?? null) === null)

/**
 * The delivery or the sale at which a price of the card is to be written down. None where more was taken than came in, or
 * where it is on a deleted card: nothing can be changed there any more.
 */
export const moveToPrice = (
  { _id, archived }: Pick<StoreItem, '_id' | 'archived'>,
  moves: readonly PricedMove[],
  sales: ReadonlyMap<string | null, SalesGroup>,
): string | undefined =>
  moves.find(({ store_item_id, unpricedAt }) => store_item_id === _id && unpricedAt)?.unpricedAt ??
  (archived ? undefined : soldWithoutPrice(sales).find(({ store_item_id }) => store_item_id === _id)?._id)

/** Kč of fuel that went into machines by hand. Which crop it was burnt for, nobody has written down. */
export const costOfFillings = (moves: readonly PricedMove[]): number =>
  moves.reduce((sum, { filled, prices }) => (filled ? prices.reduce((all, part) => all + part.price, sum) : sum), 0)

const BOUGHT = ['fertilizer', 'protection', 'crop']

/** How many works used goods that came from no store: what these have cost, nobody has written down. */
export const worksWithoutStore = (works: readonly Pick<Activity, 'fuel' | 'inputs'>[]): number =>
  works.filter(({ fuel, inputs = [] }) => {
    const bought = inputs.filter(({ input_type, dose }) => !!dose && BOUGHT.includes(input_type))
    return [...(fuel?.consumed ? [fuel] : []), ...bought].some(({ item_move_id }) => !item_move_id)
  }).length
