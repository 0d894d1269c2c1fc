import type { Selector } from '../../platform/data.ts'
import type { ItemMove } from './itemMoves.ts'

/**
 * What a move of goods counts for:
 * - `stock`: its card's stock, and the costs;
 * - `costs`: the costs alone, as its card was given up, or the stock counted since;
 * - `waits`: nothing, until its work counts again;
 * - `deleted`: nothing, whatever its work says.
 */
export type Standing = 'stock' | 'costs' | 'waits' | 'deleted'
type Marks = Pick<ItemMove, 'archived' | 'withdrawn' | 'with_card' | 'before_count'>

export function standingOf({ archived, withdrawn, with_card, before_count }: Readonly<Marks>): Standing {
  if (!archived) return before_count ? 'costs' : 'stock'
  if (withdrawn) return 'waits'
  return with_card ? 'costs' : 'deleted'
}

/**
 * How a move is marked for what it counts for, but for one that was written by hand for a day before a count: that has
 * `before_count`, and stays in sight. One that waits remembers whether its work is from before a count.
 */
export const marksOf = (standing: Standing, { archived }: Partial<Marks> = {}, isBefore = false) => ({
  archived: standing === 'stock' ? null : (archived ?? new Date()),
  withdrawn: standing === 'waits',
  with_card: standing === 'costs' || (standing === 'waits' && isBefore),
})

/**
 * Moves that count for the stock or the costs: what the farm's money is worked out from. Giving up an old store takes its
 * moves out of sight, not out of the years that they belong to.
 */
export const inEconomics: Selector = { $or: [{ archived: null }, { with_card: true, withdrawn: { $ne: true } }] }
