import { Units } from '../../../core/data/units.ts'
import { t } from '../../../platform/data.ts'
import type { CardOption } from '../../../stores/data/storeHelpers.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'

/**
 * The card that a product is taken from or brought to, unless somebody chooses another. A crop has one for bought seed
 * and one in the granary: the card that is usually booked in this way is meant.
 */
export function usualCard(
  options: readonly CardOption[],
  booking: 'use' | 'harvest',
  unit: string | null | undefined,
): string {
  const cards = StoreItems.find({ _id: { $in: options.map(({ value }) => value) } }).frozen()
  const own = options
    .flatMap(({ value }) => cards.find(({ _id }) => _id === value) ?? [])
    .filter(card => !unit || !card.unit || Units.convert(unit, card.unit, 1) !== undefined)
  const usual = own.find(({ move_defaults: usually }) =>
    [usually?.move_in_default_type, usually?.move_out_default_type].includes(booking),
  )
  return (usual ?? own[0])?._id ?? StoreItems.CREATE_NEW_STORE_SELECT_VALUE
}

/** Work is read also by people who may not see the stores; the card it names has no name for them. */
export const withChosen = <O extends { label: string; value: string }>(
  options: readonly O[],
  chosen: string | null | undefined,
): (O | { label: string; value: string })[] =>
  !chosen || options.some(({ value }) => value === chosen)
    ? [...options]
    : [...options, { label: t('activities.form.hiddenCard'), value: chosen }]
