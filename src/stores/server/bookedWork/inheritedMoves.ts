import type { Activity } from '../../../activities/data/activityRecords.ts'
import { type ItemMove, ItemMoves } from '../../data/itemMoves.ts'
import { standingOf } from '../../data/standing.ts'
import { StoreItems } from '../../data/storeItems.ts'
import { exactAmount } from '../ledger.ts'
import { amountOn } from './cardOfPart.ts'
import type { MovedProduct } from './movedProducts.ts'

export type Inherited = Pick<ItemMove, 'amount'> &
  Partial<Pick<ItemMove, 'unit_price' | 'note' | 'supplier_id' | 'receipt_id' | 'with_card' | 'counted_on'>>

/** What the moves of the joined records come to on one card, with the storekeeper's prices and notes. */
function together(moves: readonly ItemMove[]): Inherited {
  const amount = exactAmount(moves.reduce((sum, move) => sum + move.amount, 0))
  const price = moves.reduce((sum, move) => sum + move.amount * (move.unit_price ?? 0), 0)
  const notes = [...new Set(moves.flatMap(move => move.note ?? []))]
  const { supplier_id, receipt_id, counted_on } = moves[0] ?? {}
  return {
    amount,
    supplier_id,
    receipt_id,
    counted_on,
    ...(price && { unit_price: price / amount }),
    ...(notes.length && { note: notes.join('\n') }),
  }
}

/**
 * What the parts of joined work take over from the records that were joined. Joining moves no stock, so it is exactly
 * what these had booked, whatever rounded doses add up to; parts that share a card share it by their amounts.
 */
export function inherited(
  work: Activity,
  parts: ReadonlyMap<string, MovedProduct>,
  area: number,
): Map<string, Inherited> {
  const taken = new Map<string, Inherited>()
  if (!work.merged_from?.length) return taken
  const former = ItemMoves.find({ activity_id: { $in: work.merged_from } }, { sort: { created: 1 } }).fetch()
  const onCard = ({ card, direction }: MovedProduct) =>
    former.filter(move => move.store_item_id === card && move.direction === direction)

  for (const [name, part] of parts) {
    const [moves, card] = [onCard(part), StoreItems.findOne(part.card)]
    if (taken.has(name) || !moves.length || !card) continue
    const standing = moves.filter(move => ['stock', 'waits'].includes(standingOf(move)))
    // of work from before the stock was counted the card knows nothing; none is joined with later work
    const sum = { ...together(standing), with_card: !!standing[0]?.with_card }
    const sharing = [...parts].filter(([, other]) => other.card === part.card && other.direction === part.direction)
    const sizes = sharing.map(([, other]) => amountOn(card, other, area))
    const whole = sizes.reduce((all, size) => all + size, 0)
    let left = sum.amount
    sharing.forEach(([other], i) => {
      const share = i === sharing.length - 1 ? left : exactAmount(whole ? (sum.amount * sizes[i]!) / whole : 0)
      taken.set(other, { ...sum, amount: share })
      left = exactAmount(left - share)
    })
  }
  return taken
}
