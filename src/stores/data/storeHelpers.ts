import { UserActivities } from '../../activities/data/userActivities.ts'
import { formatDate } from '../../core/data/formatting.ts'
import { Units } from '../../core/data/units.ts'
import { asList } from '../../core/data/registry.ts'
import { type FieldCrop } from '../../fields/data/fieldCrops.ts'
import { currentCaller, ownedWhere, type Selector, t } from '../../platform/data.ts'
import { cropOfCard, isBeforeCount, type StoreItem, StoreItems } from './storeItems.ts'
import { Stores } from './stores.ts'
import type { ItemMoveType } from './tables/types.ts'

export interface CardOption {
  label: string
  value: string
  crop_id?: string | undefined
  /** It lies on another field: only who says so takes from there. */
  isElsewhere?: boolean
}
type Id = string | null | undefined

const { TYPE, CREATE_NEW_STORE_SELECT_VALUE, DO_NOT_USE_STORE } = StoreItems

/** The farm's cards that can still be booked on, and the one chosen already, though it may have gone since. */
export const cards = (which: Selector, chosen: Id): StoreItem[] =>
  StoreItems.find(ownedWhere({ $and: [which, { $or: [{ archived: null }, { _id: chosen ?? { $in: [] } }] }] })).fetch()

export function option({ _id, name, store_id }: StoreItem): CardOption {
  const store = Stores.findOne(store_id)
  return { label: store ? `${store.name} / ${name}` : name, value: _id }
}

const toCreate = (label: string): CardOption => ({ label, value: CREATE_NEW_STORE_SELECT_VALUE })
export const newCrop = () => toCreate(t('packages.extras-api.stores.StoreHelpers.newCropStore'))
export const newStore = () => toCreate(t('packages.extras-api.stores.StoreHelpers.newStore'))

/** Sowing units hold so many seeds, which is no weight: they match each other alone. */
const unitFits = (unit: Id, { unit: kept }: StoreItem): boolean => {
  const sowing = Units.VJ.value
  return !unit || unit === kept || (unit !== sowing && kept !== sowing)
}

export const onHeap = (landAreaId: Id, fertilizerId: Id): Selector => ({
  type: TYPE.FERTILIZER,
  ...(landAreaId && { land_area_id: landAreaId }),
  ...(fertilizerId && { fertilizer_id: fertilizerId }),
})

/**
 * Of the cards of a product the one that is meant unless somebody chooses another: it holds what is measured in `unit`.
 * Seed and harvest of one crop have a card each, so the one that is usually booked in this way is preferred.
 */
export function usualCard(cards: readonly StoreItem[], booking?: ItemMoveType, unit?: Id): StoreItem | undefined {
  const fitting = cards.filter(card => !unit || !card.unit || Units.convert(unit, card.unit, 1) !== undefined)
  const usual = fitting.find(({ move_defaults: usually }) =>
    [usually?.move_in_default_type, usually?.move_out_default_type].some(kind => kind && kind === booking),
  )
  return usual ?? fitting[0]
}

type Grown = Pick<FieldCrop, 'crop_id'> | null | undefined

/**
 * The cards that the forms of activities offer, from what the browser has of them. `chosen` is the card that the record
 * names already.
 */
export const StoreHelpers = {
  /** Says of the card chosen for work of a day that its stock stays as it is; nothing where the work counts in it. */
  beforeCount(chosen: Id, day: Date | null | undefined): string | undefined {
    const card = chosen ? StoreItems.findOne(chosen) : undefined
    if (!card?.counted || !day || !isBeforeCount(card, day)) return undefined
    return t('stores.card.beforeCount', { date: formatDate(card.counted.date) })
  },
  getSprayingStoresOptions: (id: Id, chosen?: Id): CardOption[] => [
    toCreate(t('packages.extras-api.stores.StoreHelpers.newMixStore')),
    ...cards({ type: TYPE.PLANTS_PROTECTION, plants_protection_id: id ?? null }, chosen).map(option),
  ],
  /** Manure is spread from the heap on the field while there is any, and from one on another field least of all. */
  getFertilizerStoresOptions(id: Id, chosen?: Id, fieldIds: readonly Id[] = []): CardOption[] {
    const distance = ({ _id, land_area_id, current_amount }: StoreItem) => {
      if (!land_area_id) return 1
      return fieldIds.includes(land_area_id) && (current_amount > 0 || _id === chosen) ? 0 : 2
    }
    const found = cards({ type: TYPE.FERTILIZER, fertilizer_id: id ?? null }, chosen)
    return [
      toCreate(t('packages.extras-api.stores.StoreHelpers.newFertilizerStore')),
      ...found
        .sort((one, other) => distance(one) - distance(other))
        .map(card => ({ ...option(card), ...(distance(card) > 1 && { isElsewhere: true }) })),
    ]
  },
  getCropStoresOptions(cropId: Id, unit?: Id, chosen?: Id): CardOption[] {
    const found = cropId ? cards({ type: TYPE.CROP, crop_id: cropId }, chosen) : []
    return [...found.filter(card => unitFits(unit, card)).map(option), newCrop()]
  },
  /** Where a harvest may go: cards of the crops that it comes from lead. */
  getYieldStoresOptions(activityType: Id, fieldCrops?: Grown | readonly Grown[], chosen?: Id): CardOption[] {
    const own = UserActivities.findOne({ type_id: activityType ?? { $in: [] }, user_id: currentCaller().userId })
    const types = own ? [own.store_item_type ?? null] : [TYPE.FEEDS, TYPE.BEDDINGS, TYPE.CROP]
    const found = cards({ type: { $in: types } }, chosen)
    for (const crop of asList(fieldCrops)) {
      const place = crop ? found.findIndex(card => cropOfCard(card) === crop.crop_id) : -1
      if (place > 0) found.unshift(...found.splice(place, 1))
    }
    const none = { label: t('packages.extras-api.stores.StoreHelpers.doNotUseStore'), value: DO_NOT_USE_STORE }
    return [newStore(), ...found.map(card => ({ ...option(card), crop_id: cropOfCard(card) })), none]
  },
  fertilizerMovingToFieldStoresOptions: (landAreaId?: Id, fertilizerId?: Id, chosen?: Id): CardOption[] => [
    ...cards(onHeap(landAreaId, fertilizerId), chosen).map(option),
    toCreate(t('packages.extras-api.stores.StoreHelpers.newManure')),
  ],
  getOtherStoresOptions: (id: Id, chosen?: Id): CardOption[] => [
    newStore(),
    ...cards({ type: TYPE.OTHER, _id: id ?? { $in: [] } }, chosen).map(option),
  ],
}
