/*
 * Defines the collection of stock moves, the texts of their types and the queries that read them.
 * The finders put a selector together from small parts, and a part whose filter isn't given is an
 * empty object, so spreading it adds no condition. The selector then goes through `ownedWhere`, or
 * through `securityQueryWrapper` where the caller hands in a user's id. Archived moves are left
 * out except by `getSales`, which follows the rule of the economics instead.
 */
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import {
  collection,
  type DocumentOf,
  list,
  ownedWhere,
  publication,
  record,
  securityQueryWrapper,
  type Selector,
  text,
  textTable,
  date,
  flag,
  whole,
} from '../../platform/data.ts'
import { SEE_MOVES } from './permissions.ts'
import { ItemMovesSchema } from './schemas/itemMoves.ts'
import { inEconomics } from './standing.ts'
import { DIRECTIONS, type ItemMoveType, MOVE_TYPES, MOVE_TYPES_IN, MOVE_TYPES_OUT } from './tables/types.ts'

const typeName = textTable('packages.stores.itemMoveType.', [
  'harvest',
  'production',
  'buy',
  'transfer_in',
  'use',
  'sell',
  'transfer_out',
])
const options = (types: readonly ItemMoveType[]) => types.map(value => ({ text: typeName(value), value }))

type Day = Date | null | undefined
/** From the beginning of the first day to the end of the last; either may be left out. */
function duringDays(from: Day, to: Day): Selector {
  // Without this an empty condition on `date` would be left, which asks for a date equal to an
  // empty object and so finds nothing.
  if (!from && !to) return {}
  return { date: { ...(from && { $gte: startOfDay(from) }), ...(to && { $lte: endOfDay(to) }) } }
}

export const ItemMoveFiltersSchema = record({
  itemMovesTypes: list(text()).optional(),
  /** Names of crops. */
  crops: list(text()).optional(),
  machines: list(text()).optional(),
  dateFrom: date().optional(),
  dateTo: date().optional(),
})
export interface ItemMoveFilters {
  itemMovesTypes?: readonly string[] | null | undefined
  crops?: readonly string[] | null | undefined
  machines?: readonly string[] | null | undefined
  dateFrom?: Day
  dateTo?: Day
}

/** One page of moves. With 0 or -1 entries on it a page holds all of them. */
const ItemMovesPageSchema = record({
  sortDesc: list(flag()).max(5).optional(),
  page: whole().min(1).default(1),
  itemsPerPage: whole().min(-1).max(1000).default(100),
  sortBy: list(text().allowed(['date', 'created', 'amount', 'type', 'unit_price', 'activity_from_date']))
    .max(5)
    .optional(),
  storeItemId: text().optional(),
  dateFrom: date().optional(),
  dateTo: date().optional(),
  activitiesIds: list(text()).max(1000).optional(),
})
export type ItemMovesPage = Partial<Omit<NonNullable<ReturnType<typeof ItemMovesPageSchema.clean>>, never>>

const alive = { archived: null } as const
/**
 * An empty list counts as no filter, whereas `$in` with an empty list would match nothing.
 */
const oneOf = (field: string, values: readonly string[] | null | undefined): Selector =>
  values?.length ? { [field]: { $in: [...values] } } : {}

/** Moves change through the methods of `ItemMovesApi` and with the work that they belong to. */
export const ItemMoves = collection('Orvana.ItemMoves', ItemMovesSchema, {
  grows: true,
  indexes: ['store_item_id,date', 'activity_id', 'company_id,date', 'user_id,date'],
  finders: {
    PUB: {
      /** Of one card. */
      ALL: publication('Orvana_ItemMoves_All', { args: [text()], may: SEE_MOVES }),
      FILTERED: publication('Orvana_ItemMoves_Filtered', { args: [ItemMovesPageSchema], clean: true, may: SEE_MOVES }),
    },
    DIRECTION_IN: DIRECTIONS[0],
    DIRECTION_OUT: DIRECTIONS[1],
    TYPE_IN: { HARVEST: 'harvest', BUY: 'buy', TRANSFER_IN: 'transfer_in', PRODUCTION: 'production' },
    TYPE_OUT: { USE: 'use', SELL: 'sell', TRANSFER_OUT: 'transfer_out' },
    TYPES_ALL: MOVE_TYPES,

    getTypesInOptions: () => options(MOVE_TYPES_IN),
    getTypesOutOptions: () => options(MOVE_TYPES_OUT),
    getTypesOptions: () => options(MOVE_TYPES),
    // The type is looked up before the cast, so an unknown or missing one gives an empty text
    // instead of reaching the table of names.
    getTypesOptionLabel: (type: string | null | undefined): string =>
      MOVE_TYPES.some(known => known === type) ? typeName(type as ItemMoveType) : '',

    // The filters narrow one another: a move must meet each that is given. For crops it is enough
    // that one of the move's areas has one of the names.
    getItemMoves(asked: { store_item_id?: string | null | undefined; filters?: ItemMoveFilters | null | undefined }) {
      const { itemMovesTypes, crops, machines, dateFrom, dateTo } = asked.filters ?? {}
      const query = {
        ...alive,
        ...(asked.store_item_id && { store_item_id: asked.store_item_id }),
        ...oneOf('type', itemMovesTypes),
        ...oneOf('crop_areas.crop_name', crops),
        ...oneOf('machine_id', machines),
        ...duringDays(dateFrom, dateTo),
      }
      return this.find(ownedWhere(query), { sort: { date: -1 } })
    },

    findFiltered(asked: ItemMovesPage, userId: string | undefined) {
      // These defaults are for callers that don't pass the page through its schema, and they
      // differ from it: the schema fills in 100 entries, while here a missing number means all of
      // them.
      const { sortDesc, page = 1, itemsPerPage = 0, sortBy, storeItemId, dateFrom, dateTo, activitiesIds } = asked
      const query = {
        ...alive,
        ...(storeItemId && { store_item_id: storeItemId }),
        ...oneOf('activity_id', activitiesIds),
        ...duringDays(dateFrom, dateTo),
      }
      // Only the first column and its direction are used, and both lists are needed: `amount` with
      // `false` sorts by amount upwards, but `amount` alone falls back to the newest first.
      const sort = sortBy?.length && sortDesc?.length ? { [sortBy[0]!]: sortDesc[0] ? -1 : 1 } : { date: -1 }
      // Pages count from 1: page 3 of 100 entries skips 200. With 0 or -1 this is `false`, and
      // spreading that adds neither a skip nor a limit.
      const paged = itemsPerPage > 0 && { skip: (page - 1) * itemsPerPage, limit: itemsPerPage }
      return this.find(securityQueryWrapper(query, userId), { sort: sort as Record<string, 1 | -1>, ...paged })
    },
    findByStoreItems(ids: readonly string[] | null | undefined, from: Day, to: Day) {
      // Unlike in `oneOf`, an empty list is kept as a condition and finds no moves; only a missing
      // list means the moves of all cards.
      const cards = ids ? { store_item_id: { $in: [...ids] } } : {}
      return this.find(ownedWhere({ ...alive, ...cards, ...duringDays(from, to) }))
    },
    getSales(from: Date, to: Date, userId: string | undefined) {
      // `alive` would be wrong here: a sale archived with its card still belongs to the year's
      // income. `$and` keeps the two selectors apart, so that no key of one can replace a key of
      // the other.
      return this.find(securityQueryWrapper({ type: 'sell', $and: [inEconomics, duringDays(from, to)] }, userId))
    },
  },
})

export type ItemMove = DocumentOf<typeof ItemMoves>
