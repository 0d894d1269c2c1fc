import { number } from '../../core/data/formatting.ts'
import { round } from '../../core/data/numbers.ts'
import { t } from '../../platform/data.ts'
import type { ItemMove } from './itemMoves.ts'

/** What a move does to the stock, in the card's unit: receipts are positive. */
export const changeOf = ({ amount, direction, before_count }: ItemMove): number =>
  amount && !before_count ? amount * direction : 0

/** The note, and what a move that changes no stock has brought or taken. */
export const noteOf = ({ note, before_count, amount, direction }: ItemMove, unit = ''): string | undefined =>
  before_count
    ? [t('stores.move.beforeCount', { amount: `${number(amount * direction)}\u00a0${unit}` }), note]
        .filter(Boolean)
        .join(' · ')
    : note

/** Kč that a move has brought in: a purchase is negative, a sale or a use positive. Without a price there is none. */
export const priceOf = (move: ItemMove): number | undefined =>
  move.unit_price ? round(move.amount * move.direction * move.unit_price * -1, 2) + 0 : undefined

/** "Pšenice ozimá, Hrách": what grew on the land of the move's work. */
export const cropsOf = ({ crop_areas }: ItemMove): string | undefined =>
  crop_areas?.length ? [...new Set(crop_areas.map(area => area.crop_name))].join(', ') : undefined

export const movesFeatures = (moves: readonly ItemMove[]) => ({
  hasActivityCrop: moves.some(move => move.crop_areas?.length),
  hasProductQuality: moves.some(move => move.product_quality),
  hasMoisture: moves.some(move => (move.product_quality?.moisture ?? undefined) !== undefined),
})
/** Which columns and filters the moves of a card call for. */
export type ItemMovesFeatures = ReturnType<typeof movesFeatures>
