import { orderOfRows } from '../../core/data/schemas/order.ts'
import { as, date, flag, free, method, number, record, text } from '../../platform/data.ts'
import { ADD_CARDS, SEE_CARDS } from './permissions.ts'
import type { StoreItemForm } from './schemas/storeItems.ts'
import { StoreItemFiltersSchema } from './storeItemFilters.ts'
import type { StoreItem } from './storeItems.ts'
import { asHeld, onlyId, onlyThese, type Submitted } from './stores.ts'

/** What a card's moves come to. */
export interface StoreItemStats {
  _id: string
  amount: number
  minDate: Date
  maxDate: Date
  /** Sales less purchases, in Kč, for those who may see them. */
  price?: number
  lastItemMove: { date: Date; total_amount: number }
}

/** What goes with a store or a card. */
export interface Contents {
  cards: number
  moves: number
  /** Regular moves that won't be booked any more. */
  rules: number
  /** What the cards still hold. */
  left: readonly { name: string; amount: number; unit: string | undefined }[]
}

/** A product to find or add a card for. */
export interface CardWanted {
  name?: string
  unit?: string
  type?: string
  fuel?: string
  crop_id?: string
  fertilizer_id?: string
  plants_protection_id?: string
  land_area_id?: string
  /** People have typed the name: goods of another name are something else. */
  isNamed?: boolean
  /** The store for a card that is new. */
  new_in?: string
}

const editing = { clean: true, may: 'stores.edit', on: 'server' } as const
const reading = { clean: true, may: SEE_CARDS, on: 'server' } as const

export const StoreItemsApi = {
  /** Gives the card's id. */
  submitStoreItem: method('Orvana_StoreItems_SubmitStoreItem', {
    args: [asHeld<Submitted<typeof StoreItemForm>>()],
    may: 'stores.edit',
    on: 'server',
    gives: as<string>(),
  }),
  /** Of a store, or of one card. */
  getContents: method('Orvana_StoreItems_GetContents', {
    args: [record({ store_id: text().optional(), _id: text().optional() })],
    ...editing,
    gives: as<Contents>(),
  }),
  /** Takes its moves and rules along. */
  deleteStoreItem: method('Orvana_StoreItems_DeleteStoreItem', { args: [onlyId()], ...editing, gives: as<void>() }),
  /** Another unit for amounts that stay as they are, in the card's moves and in the works that they belong to. */
  relabel: method('Orvana_StoreItems_Relabel', {
    args: [record({ _id: text(), unit: text() })],
    ...editing,
    gives: as<void>(),
  }),
  updateStoreItemOrder: method('Orvana_StoreItems_UpdateStoreItemOrder', {
    args: [orderOfRows],
    ...editing,
    gives: as<void>(),
  }),
  /** All that belongs to the source goes over to the destination, then the source is archived. */
  mergeStoreItems: method('Orvana_StoreItems_MergeStoreItems', {
    args: [record({ sourceItem: text(), destinationItem: text() })],
    ...editing,
    gives: as<void>(),
  }),
  /** The whole card, or an amount to a card of the other store; without such a card a new one is made. */
  transferStoreItem: method('Orvana_StoreItems_TransferStoreItem', {
    args: [
      record({
        complete_transfer: flag().default(false),
        source_store_item_id: text(),
        destination_store_id: text(),
        destination_store_item_id: text().optional(),
        amount: number().optional(),
        activity_from_date: date().optional(),
        note: text().optional(),
      }),
    ],
    ...editing,
    gives: as<void>(),
  }),

  getStoreItems: method('Orvana_StoreItems_GetStoreItems', {
    args: [
      onlyThese().extend({
        store_id: text().optional(),
        filters: StoreItemFiltersSchema.optional(),
        /** With those that were deleted: past years name them. */
        removed: flag().optional(),
      }),
    ],
    ...reading,
    gives: as<StoreItem[]>(),
  }),
  getStoreItem: method('Orvana_StoreItems_GetStoreItem', {
    args: [onlyId()],
    ...reading,
    gives: as<StoreItem | null>(),
  }),
  getSelectOptions: method('Orvana_StoreItems_GetSelectOptions', {
    args: [onlyThese()],
    ...reading,
    gives: as<{ text: string; value: string; store_id: string; unit: string | undefined }[]>(),
  }),
  /** Of one card, or of all at the end of a day; by the cards' ids. A card without moves has none. */
  getStats: method('Orvana_StoreItems_GetStats', {
    args: [record({ date_to: date().optional(), _id: text().optional() })],
    ...reading,
    gives: as<Record<string, StoreItemStats>>(),
  }),

  /** The id of the product's card; a new one, if the farm has none. */
  createStoreIfNoExists: method('Orvana_StoreManager_CreateStoreIfNoExists', {
    args: [record({ options: free<CardWanted>(), query: free<CardWanted>() })],
    clean: true,
    may: ADD_CARDS,
    on: 'server',
    gives: as<string>(),
  }),
}
