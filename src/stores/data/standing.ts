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
