import { dayOf, startOfDay } from '../../core/data/dates.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { Units, type UnitOption } from '../../core/data/units.ts'
import {
  collection,
  type DocumentOf,
  latinise,
  ownedWhere,
  publication,
  securityQueryWrapper,
  t,
  text,
  textTable,
  userIsInGroup,
} from '../../platform/data.ts'
import type { ItemMove } from './itemMoves.ts'
import { byBranch, type StoreItemFilters, storeItemFilters } from './storeItemFilters.ts'
import { NAME_CARDS } from './permissions.ts'
import { StoreItemsSchema } from './schemas/storeItems.ts'
import type { StoreItemType } from './tables/types.ts'

const TYPE = {
  FUEL: 'fuel',
  CROP: 'crop',
  PRODUCT: 'no_crop_product',
  PLANTS_PROTECTION: 'plants_protection',
  FERTILIZER: 'fertilizer',
  FEEDS: 'feeds',
  BEDDINGS: 'beddings',
  OTHER: 'other',
} as const satisfies Record<string, StoreItemType>

const typeName = textTable('packages.stores.storeItemType.', [
  'fuel',
  'crop',
  'no_crop_product',
  'plants_protection',
  'fertilizer',
  'feeds',
  'beddings',
  'other',
])
/** What forms offer; products of no crop come from the farm's own kinds of work. */
const ALL_TYPES = Object.values(TYPE).filter(type => type !== TYPE.PRODUCT)

const { T, KG, G, L, ML, ITEMS, VJ, ALL_STORE } = Units
const UNIT: Readonly<Record<StoreItemType, readonly UnitOption[]>> = {
  fuel: [L],
  crop: [T, KG, G, ITEMS, VJ],
  no_crop_product: [],
  plants_protection: [KG, G, L, ML],
  fertilizer: [T, KG, G, L, ML],
  feeds: [T, KG, G, ITEMS],
  beddings: [T, KG, G, L, ML, ITEMS],
  other: ALL_STORE,
}
const isType = (type: string | null | undefined): type is StoreItemType => !!type && Object.hasOwn(UNIT, type)

/** By which field two cards of a type are known to hold the same. */
export const productField = {
  fuel: 'fuel',
  crop: 'crop_id',
  plants_protection: 'plants_protection_id',
  fertilizer: 'fertilizer_id',
  feeds: 'name',
  beddings: 'name',
  other: 'name',
} as const
/** Two people write the same goods with a capital and without. */
export const isSameName = (one: string | null | undefined, other: string | null | undefined): boolean =>
  (one ?? '').toLowerCase() === (other ?? '').toLowerCase()
/** It comes from the field of its grain, and its card may name that crop too: the name alone tells them apart. */
export const isStraw = (name: string | null | undefined): boolean => /sl[aá]m/i.test(name ?? '')
/** The crop that a card holds; straw is none. */
export const cropOfCard = ({ name, crop_id }: Pick<StoreItem, 'name' | 'crop_id'>): string | undefined =>
  isStraw(name) ? undefined : crop_id
type Product = Partial<Record<'type' | 'unit' | (typeof productField)[keyof typeof productField], string | null>>

/** Cards change only through the methods of `StoreItemsApi`, what is left on them through the ledger alone. */
export const StoreItems = collection('Orvana.StoreItems', StoreItemsSchema, {
  indexes: ['company_id', 'user_id', 'store_id'],
  finders: {
    PUB: {
      /** One card, or all that the farm has. */
      ALL: publication('Orvana_StoreItems_All', { args: [text().optional()], may: NAME_CARDS }),
      ADMIN_ALL: publication('Orvana_StoreItems_AdminAll', { args: [text()], may: () => userIsInGroup('admins') }),
    },
    TYPE,
    ALL_TYPES,
    UNIT,
    /** Choices in place of a card: none, and one that is added when the work is saved. */
    DO_NOT_USE_STORE: '-1',
    CREATE_NEW_STORE_SELECT_VALUE: '0',

    getStoreItemUnitsOptions: (type: string | null | undefined) =>
      (isType(type) ? UNIT[type] : []).map(({ label }) => ({ text: Units.getUnitTranslation(label), value: label })),
    getStoreItemTypeLabel: (type: string | null | undefined): string =>
      ALL_TYPES.some(known => known === type) ? typeName(type as StoreItemType) : '',
    getStoreItemTypesOptions: () => ALL_TYPES.map(value => ({ text: typeName(value), value })),
    getDoNotUseFuelStoreOption: () => ({ label: t('packages.stores.labels.fuelStation'), value: '-1' }),
    getFuelsOptions: Fuel.getFuelOptions,

    isSameType(a: Product, b: Product): boolean {
      if ((a.type ?? null) !== (b.type ?? null) || (a.unit ?? null) !== (b.unit ?? null)) return false
      const field = productField[a.type as keyof typeof productField]
      return !field || isSameName(a[field], b[field])
    },

    /** The caller's cards, those of the default branch first. */
    getStoreItems(
      asked: {
        list?: readonly string[] | null | undefined
        store_id?: string | null | undefined
        filters?: StoreItemFilters | null | undefined
        removed?: boolean | null | undefined
      } = {},
    ) {
      const { list, store_id, filters, removed } = asked
      const which = { ...(list && { _id: { $in: [...list] } }), ...(store_id && { store_id }) }
      const found = this.find(
        ownedWhere({ ...which, ...(!removed && { archived: null }), $and: storeItemFilters(filters) }),
      ).fetch()
      return found.sort(byBranch(filters?.defaultCompanyBranch))
    },
    /** Archived ones too: former work was fuelled from them. */
    getDieselItems() {
      return this.find(ownedWhere({ type: TYPE.FUEL, fuel: Fuel.TYPE.DIESEL })).fetch()
    },
    /** Cards of the type "other" whose names begin so, whatever the accents. */
    findOtherBySearch(search: string, userId: string | undefined, limit: number, skip: number) {
      const begins = latinise(search.trim()).toLowerCase()
      return this.find(securityQueryWrapper({ type: TYPE.OTHER, archived: null }, userId))
        .fetch()
        .filter(item => latinise(item.name).toLowerCase().startsWith(begins))
        .slice(skip, skip + limit)
    },
  },
})

export type StoreItem = DocumentOf<typeof StoreItems>

/** What was counted on a day holds for that day, so whatever is of earlier days neither takes from it nor adds to it. */
export const isBeforeCount = ({ counted }: Pick<StoreItem, 'counted'>, day: Date): boolean =>
  !!counted && !counted.ended && day < startOfDay(counted.date)

/** The day by which a move is older than a count: whatever is corrected in the move of a work, the work is of its own. */
export const dayOfMove = ({ activity_from_date, date }: Pick<ItemMove, 'activity_from_date' | 'date'>): Date =>
  activity_from_date ?? date

type Counted = Pick<ItemMove, 'store_item_id' | 'counted_on'>
/** By whose count a move goes: by that of the card it was written on, also once that was merged into another. */
export const countedOn = ({ store_item_id, counted_on }: Counted): string => counted_on ?? store_item_id

/** The same of a move that somebody types or corrects; `card` is the one whose count it goes by. */
export function isMoveBeforeCount(
  card: Pick<StoreItem, '_id' | 'counted'>,
  date: Date,
  before?: Counted & Pick<ItemMove, '_id' | 'date' | 'before_count' | 'activity_id'>,
): boolean {
  if (before?.activity_id || (before && card.counted?.move === before._id)) return false
  // a price or a note that is added later changes no stock
  const isSettled = before && countedOn(before) === card._id && dayOf(before.date) === dayOf(date)
  return isSettled ? !!before.before_count : isBeforeCount(card, date)
}
