import { watch } from 'vue'
import { inKeptUnit } from '../../../core/data/productUnit.ts'
import { t } from '../../../platform/data.ts'
import { type CardOption, usualCard } from '../../../stores/data/storeHelpers.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'
import { editedActivity } from '../editedActivity.ts'

/** Of the offered cards the one that is usually booked in this way; without one a harvest gets a new card, and a use none. */
export function usualOption(
  options: readonly CardOption[],
  booking: 'use' | 'harvest',
  unit: string | null | undefined,
  /** Kilograms in a litre. */
  density?: number,
): string {
  const cards = StoreItems.find({ _id: { $in: options.map(({ value }) => value) } }).frozen()
  const inOrder = options
    .flatMap(({ value, isElsewhere }) => (isElsewhere ? [] : (cards.find(({ _id }) => _id === value) ?? [])))
    .filter(card => !unit || !card.unit || inKeptUnit(unit, card.unit, 1, 1, density) !== undefined)
  // a card that only gives would owe more with each work
  const none = booking === 'use' ? StoreItems.DO_NOT_USE_STORE : StoreItems.CREATE_NEW_STORE_SELECT_VALUE
  return usualCard(inOrder, booking)?._id ?? none
}

type Value = string | null | undefined

/**
 * Keeps what nobody has chosen in step with what it was preset for. Where nothing stands yet, the usual is filled in as
 * soon as it `isWanted`. An empty text takes the preset out again: there is nothing usual, and somebody has to choose.
 */
export function usePreset(
  usual: () => Value,
  chosen: () => Value,
  choose: (value: string) => void,
  isWanted: () => boolean = () => true,
): void {
  let former: Value
  watch(
    [usual, isWanted],
    ([now, wanted]) => {
      // not known yet
      if (typeof now !== 'string') return
      const current = chosen() || ''
      if (now !== current && (current ? current === former : wanted)) choose(now)
      former = now
    },
    { immediate: true },
  )
}

/** A heap lies on one field: whoever has chosen it for that, and then takes another field, doesn't mean it any more. */
export function whenHeapIsLeft(chosen: () => Value, leave: () => void): void {
  watch(
    () => editedActivity().land_areas?.map(row => row.land_area_id) ?? [],
    (fields, before) => {
      const place = StoreItems.findOne(chosen() ?? '')?.land_area_id
      if (place && before.includes(place) && !fields.includes(place)) leave()
    },
  )
}

/** Work is read also by people who may not see the stores; the card it names has no name for them. */
export const withChosen = <O extends { label: string; value: string }>(
  options: readonly O[],
  chosen: string | null | undefined,
): (O | { label: string; value: string })[] =>
  !chosen || options.some(({ value }) => value === chosen)
    ? [...options]
    : [...options, { label: t('activities.form.hiddenCard'), value: chosen }]
