import { Units } from '../../core/data/units.ts'
import { t } from '../../platform/data.ts'
import { type StoreItem, StoreItems } from './storeItems.ts'

// What the form of a new card fills in by itself.

/** The type of most cards in a store. Some that older cards have can't be chosen any more. */
export function mostCommonType(cards: readonly Pick<StoreItem, 'type'>[]): StoreItem['type'] {
  const types = cards.map(card => card.type).filter(type => StoreItems.getStoreItemUnitsOptions(type).length)
  const count = (type: StoreItem['type']) => types.filter(each => each === type).length
  return types.reduce((most, type) => (count(type) > count(most) ? type : most), types[0])
}

/** The unit that the form has filled in, and the one that stood there before the product was chosen. */
export interface FilledUnit {
  unit: string | undefined
  before?: string | undefined
}

/**
 * The unit to fill in once the registers say in what the chosen product is kept; nothing where the card's unit stays. It does
 * when somebody has chosen it, or has typed an amount: ten tonnes are not ten kilograms.
 *
 * For example a card of fertiliser begins in tonnes. Saltpetre makes that kilograms, and manure chosen in its place tonnes.
 */
export function unitForProduct(
  productUnit: string | undefined,
  filled: FilledUnit,
  card: { unit?: string | null | undefined; opening_amount?: number | null | undefined },
): FilledUnit | undefined {
  const isTyped = card.unit !== filled.unit || !!card.opening_amount
  return !productUnit || productUnit === filled.unit || isTyped ? undefined : { unit: productUnit, before: filled.unit }
}

/** What is said below a card's unit: that its product is kept in quite another one, or that the form has changed it. */
export function unitHint(
  unit: string | null | undefined,
  productUnit: string | undefined,
  filled: FilledUnit,
): string | undefined {
  const isOther = unit && productUnit && Units.convert(unit, productUnit, 1) === undefined
  if (isOther) return t('stores.card.usualUnit', { unit: productUnit })
  return filled.before && unit === filled.unit
    ? t('stores.card.unitReplaced', { from: filled.before, to: unit })
    : undefined
}
