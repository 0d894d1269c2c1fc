/*
 * Takes in new, corrected and deleted moves and answers the questions about them. Writing runs in
 * one transaction, so a refusal halfway leaves nothing changed. A correction goes through the
 * checks first, then the other half of a transfer, then the move itself, and only after that the
 * count and the work that depend on it. Long lists are read in portions.
 */
import { rememberMove } from '../../activities/data/rewritten.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import {
  currentCaller,
  Failure,
  type Input,
  owned,
  ownedAlive,
  ownedWhere,
  unchangedSince,
} from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import { ItemMoveForm } from '../data/schemas/itemMoves.ts'
import { marksOf } from '../data/standing.ts'
import { isMoveBeforeCount, StoreItems } from '../data/storeItems.ts'
import { Stores } from '../data/stores.ts'
import { Suppliers } from '../data/suppliers.ts'
import { liveCard, mergedCard } from './cards.ts'
import { entered, mustBeOwn, mustBePositive, mustBeUnchanged } from './enteredValues.ts'
import { cardOfCount, followCount, keptOut } from './bookedWork/counted.ts'
import { unlink, writeBack } from './bookedWork/writeBack.ts'
import { asSeen } from './money.ts'
import { movesInPortions, salesInPortions } from './movesInPortions.ts'
import { otherHalf } from './transfers.ts'

export function createOrUpdateItemMove(given: unknown): string {
  const { _id, ...values } = entered(ItemMoveForm, given)
  // Replaced before anything else looks at it, so that the checks, the comparison with the old
  // card and the stored move all use the same id.
  if (values.store_item_id) values.store_item_id = mergedCard(values.store_item_id)
  const before = _id ? ItemMoves.findOne(ownedAlive(_id)) : undefined
  if (_id && !before) throw new Failure(404, 'common.notFound')
  // A correction may send only some fields; the rest come from the stored move. The checks below
  // see the move as it will be, not just what was sent.
  const move = { ...before, ...values }
  mustBePositive(move.amount)
  const card = liveCard(move.store_item_id)
  // Checked only when it changes, so an old move can still be corrected if its machine would no
  // longer pass.
  if (move.machine_id !== before?.machine_id) mustBeOwn(Machines, move.machine_id)
  if (move.supplier_id !== before?.supplier_id) mustBeOwn(Suppliers, move.supplier_id)
  // A new move ends here: it has no earlier state to compare, no other half and no work to write
  // back to.
  if (!before) return ItemMoves.insert(move as Input<typeof ItemMoveForm>)

  const moved = move.store_item_id !== before.store_item_id || move.direction !== before.direction
  // the next change of the work would move it back
  if (before.activity_id && moved) throw new Failure(422, 'stores.refusals.moveOfWork')
  // 3 t would turn into 3 kg
  if (moved && card.unit !== StoreItems.findOne(before.store_item_id)?.unit)
    throw new Failure(422, 'stores.refusals.otherUnit')
  mustBeUnchanged(before, given, values)
  const { both_halves, before: opened } = given as { both_halves?: unknown; before?: unknown }
  // Without before in the request the other half is changed without comparing its amount.
  if (both_halves === true) correctOtherHalf(before, card.unit, values, !opened)
  // The mark belongs to the card that the move was on, so it is dropped when the move goes to
  // another card.
  const counted_on = move.store_item_id === before.store_item_id ? before.counted_on : undefined
  const before_count = isMoveBeforeCount(
    cardOfCount({ store_item_id: card._id, counted_on }),
    move.date ?? before.date,
    before,
  )
  ItemMoves.change(before._id, { $set: { ...values, before_count, counted_on } })
  rememberMove(before)
  followCount(before._id)
  // Read again, because the work needs the new amount and before still holds the old one.
  if (move.amount !== before.amount) writeBack(ItemMoves.findOne(before._id)!)
  return before._id
}

function correctOtherHalf(
  before: ItemMove,
  unit: string | undefined,
  { amount, date }: Partial<Input<typeof ItemMoveForm>>,
  isSure: boolean,
) {
  const half = otherHalf(before._id)
  // Only amount and date are shared by both halves; correcting a note ends here.
  if (!half || (!amount && !date)) return
  // a colleague may have weighed the goods anew there since the form was opened
  if (amount && !isSure) unchangedSince(half, { amount: before.amount }, { amount })
  if (StoreItems.findOne(half.store_item_id)?.unit !== unit) throw new Failure(422, 'stores.refusals.otherUnit')
  // Worked out for this half by itself, since its card may have been counted on another day.
  const before_count = isMoveBeforeCount(cardOfCount(half), date ?? half.date, half)
  ItemMoves.change(half._id, { $set: { ...(amount && { amount }), ...(date && { date }), before_count } })
}

answer(ItemMovesApi.submitItemMove, given => transact(() => createOrUpdateItemMove(given)))
answer(ItemMovesApi.deleteItemMove, ({ _id }) =>
  transact(() => {
    // half of a transfer alone would make goods out of nothing, or lose them
    const half = otherHalf(_id)
    const gone = { $set: marksOf('deleted') }
    // Read before it is marked as deleted, so that the calls below get the move as it stood.
    const move = ItemMoves.findOne(ownedAlive(_id))
    ItemMoves.change(ownedAlive(_id), gone)
    if (move) {
      rememberMove(move)
      unlink(move)
      followCount(_id)
    }
    if (half) ItemMoves.change(half._id, gone)
  }),
)
answer(ItemMovesApi.getOtherHalf, ({ _id }) => {
  const half = otherHalf(_id)
  const card = half && StoreItems.findOne(half.store_item_id)
  if (!half || !card) return null
  return { card: card.name, store: Stores.findOne(card.store_id)?.name ?? '', amount: half.amount, unit: card.unit }
})
answer(ItemMovesApi.getKeptOut, ({ _id }) => keptOut(_id))
answer(ItemMovesApi.getItemMove, ({ _id }) => {
  const move = ItemMoves.findOne(owned(_id))
  // The prices are left out for callers without any of the rights in SEE_MOVES.
  return move ? asSeen(move) : null
})
answer(ItemMovesApi.getItemMoves, asked => ItemMoves.getItemMoves(asked).fetch())
answer(ItemMovesApi.getItemMovesForStores, async ({ stores, dateFrom, dateTo }) => {
  const storeItems = StoreItems.find(ownedWhere({ archived: null, store_id: { $in: stores } })).fetch()
  const ids = storeItems.map(item => item._id)
  return { itemMoves: await movesInPortions(ids, dateFrom, dateTo), storeItems }
})
// No cards and no dates: everything from the earliest move to the latest.
answer(ItemMovesApi.getAllItemMoves, () => movesInPortions(undefined, undefined, undefined))
answer(ItemMovesApi.getSales, ({ dateFrom, dateTo }) => salesInPortions(dateFrom, dateTo, currentCaller().userId))
