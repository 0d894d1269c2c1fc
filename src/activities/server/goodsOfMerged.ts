import { EconomicsApi } from '../../crops/data/economics/economicsApi.ts'
import { Failure, owned, t } from '../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../../stores/data/itemMoves.ts'
import { inEconomics, standingOf } from '../../stores/data/standing.ts'
import { countedOn, StoreItems } from '../../stores/data/storeItems.ts'
import type { Activity } from '../data/activities.ts'
import type { CropsByField } from './cropsByHectares.ts'

const refused = (card: string, why: string) =>
  new Failure('incorect_stock', `${StoreItems.findOne(owned(card))?.name ?? ''}: ${why}`)

/** What was counted takes the place of all that was there before, so one move can't lie on both sides of it. */
function mustLieTogether(moves: readonly Readonly<ItemMove>[]): void {
  const known = new Map<string, Readonly<ItemMove>>()
  for (const move of moves) {
    const card = move.store_item_id
    const other = known.get(card) ?? move
    known.set(card, other)
    if (standingOf(move) !== standingOf(other)) throw refused(card, t('activities.merge.counted'))
    // they were on two cards that somebody has merged since
    if (countedOn(move) !== countedOn(other)) throw refused(card, t('activities.merge.otherPrice'))
  }
}

/** A single record takes all its goods when it begins, and all its crops pay the same for them. */
export async function mustLeaveGoodsTheirPrice(works: readonly Activity[], all: CropsByField): Promise<void> {
  const ids = works.map(({ _id }) => _id)
  const moves = ItemMoves.find({ activity_id: { $in: ids }, ...inEconomics }).frozen()
  mustLieTogether(moves)
  if (!moves.length) return
  const begun = new Date(Math.min(...works.map(({ from_date }) => from_date.getTime())))
  const crops = new Set(Object.values(all).flatMap(onField => onField.map(({ crop_id }) => crop_id)))
  const [card] = await EconomicsApi.getCardsOfOtherPrice.call({ ids, begun, areOfOneCrop: crops.size < 2 })
  if (card) throw refused(card, t('activities.merge.otherPrice'))
}
