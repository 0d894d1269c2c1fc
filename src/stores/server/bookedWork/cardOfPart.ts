import { inKeptUnit, keptUnit } from '../../../core/data/productUnit.ts'
import { Units } from '../../../core/data/units.ts'
import { EagriFertilizersNitro } from '../../../eagri/data/codeLists/fertilizers.ts'
import { Failure, t } from '../../../platform/data.ts'
import { type StoreItem, StoreItems } from '../../data/storeItems.ts'
import { cardFor, liveCard } from '../cards.ts'
import { exactAmount } from '../ledger.ts'
import type { MovedProduct } from './movedProducts.ts'

/**
 * The card that a part is booked on. Nothing for one that was deleted after the work had been written down (`known`): its
 * stock is of no interest any more, and the record must stay editable.
 */
export function cardOf(part: MovedProduct, known: boolean): StoreItem | undefined {
  if (part.card === StoreItems.CREATE_NEW_STORE_SELECT_VALUE)
    return cardFor({ ...part.product(), unit: keptUnit(part.unit) }, part.type)
  if (known && StoreItems.findOne(part.card)?.archived) return undefined
  return liveCard(part.card)
}

/** Kilograms a litre, where the register knows them. */
const densityOf = ({ fertilizer_id }: StoreItem) =>
  Number((fertilizer_id ? EagriFertilizersNitro.findOne(fertilizer_id) : undefined)?.KOEFPREP)

const inUnitOf = (card: StoreItem, { amount, unit }: MovedProduct, area: number) =>
  inKeptUnit(unit, card.unit ?? Units.getAbsoluteUnit(unit), amount, area, densityOf(card))

/** The way back: an amount of the card as the work gives it, maybe for a hectare. Nothing where it can't be said. */
export function amountInWork(card: StoreItem, amount: number, given: string, area: number): number | undefined {
  const whole = Units.getAbsoluteUnit(given)
  const converted = inKeptUnit(card.unit ?? whole, whole, amount, area, densityOf(card))
  return converted === undefined ? undefined : Units.convert(whole, given, converted, area)
}

/** In the unit of the card. */
export function amountOn(card: StoreItem, part: MovedProduct, area: number): number {
  const converted = inUnitOf(card, part, area)
  if (converted === undefined)
    throw new Failure(422, t('stores.refusals.unit', { card: card.name, unit: card.unit, given: part.unit }))
  return exactAmount(converted)
}

/** The same for a card that was deleted: nothing where it can't be said, as nobody could correct the card. */
export function amountOnDeleted(part: MovedProduct, area: number): number | undefined {
  const card = StoreItems.findOne(part.card)
  const converted = card && inUnitOf(card, part, area)
  return converted && exactAmount(converted)
}
