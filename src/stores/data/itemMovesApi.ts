import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import { as, date, list, method, record, text } from '../../platform/data.ts'
import { type ItemMove, ItemMoveFiltersSchema } from './itemMoves.ts'
import type { ItemMovesFeatures } from './moveFigures.ts'
import { SEE_CARDS, SEE_MOVES } from './permissions.ts'
import type { ItemMoveForm } from './schemas/itemMoves.ts'
import type { StoreItem } from './storeItems.ts'
import { asHeld, onlyId, type Submitted } from './stores.ts'

/** A page of a card's moves, and what all that the filters leave come to. */
export interface ItemMovesFound {
  itemMoves: ItemMove[]
  totalItems: number
  amount: number
  price: number
  features: ItemMovesFeatures
  /** Each crop that they come from, once. */
  crop_areas: NonNullable<ItemMove['crop_areas']>
}

const reading = { clean: true, may: SEE_MOVES, on: 'server' } as const

export const ItemMovesApi = {
  /**
   * Gives the move's id. A slip in a transfer is corrected in both of its halves, if so wanted. By `name` people know it
   * while it waits for the signal.
   */
  submitItemMove: method('Orvana_ItemMoves_SubmitItemMove', {
    args: [asHeld<Submitted<typeof ItemMoveForm> & { both_halves?: boolean; name?: string }>()],
    may: 'stores.edit',
    on: 'server',
    gives: as<string>(),
  }),
  /** Where the other half of a transfer stands, and how much of what; it is deleted with this one. */
  getOtherHalf: method('Orvana_ItemMoves_GetOtherHalf', {
    args: [onlyId()],
    clean: true,
    may: 'stores.edit',
    on: 'server',
    gives: as<{ card: string; store: string; amount: number; unit: string | undefined } | null>(),
  }),
  /** What older works and moves add to the stock once the amount that was counted is deleted. */
  getKeptOut: method('Orvana_ItemMoves_GetKeptOut', {
    args: [onlyId()],
    clean: true,
    may: 'stores.edit',
    on: 'reader',
    gives: as<number>(),
  }),
  deleteItemMove: method('Orvana_ItemMoves_DeleteItemMove', {
    args: [onlyId()],
    clean: true,
    may: 'stores.edit',
    on: 'server',
    gives: as<void>(),
  }),

  getItemMove: method('Orvana_ItemMoves_GetItemMove', {
    args: [onlyId()],
    clean: true,
    may: SEE_CARDS,
    on: 'server',
    gives: as<ItemMove | null>(),
  }),
  getItemMoves: method('Orvana_ItemMoves_GetItemMoves', {
    args: [record({ store_item_id: text(), filters: ItemMoveFiltersSchema.optional() })],
    ...reading,
    on: 'reader',
    gives: as<ItemMove[]>(),
  }),
  /** A tank of diesel has tens of thousands: a screen shows them by pages, sorted by any of its columns. */
  getItemMovesPage: method('Orvana_ItemMoves_GetItemMovesPage', {
    args: [PaginationSchema.extend({ store_item_id: text(), filters: ItemMoveFiltersSchema.optional() })],
    ...reading,
    on: 'reader',
    gives: as<ItemMovesFound>(),
  }),
  getItemMovesForStores: method('Orvana_ItemMoves_GetItemMovesForStores', {
    args: [record({ stores: list(text()), dateFrom: date().optional(), dateTo: date().optional() })],
    ...reading,
    gives: as<{ itemMoves: ItemMove[]; storeItems: StoreItem[] }>(),
  }),
  /** Oldest first, as prices are worked out from them. */
  getAllItemMoves: method('Orvana_ItemMoves_GetAllItemMoves', { args: [], ...reading, gives: as<ItemMove[]>() }),
  getSales: method('Orvana_ItemMoves_GetSales', {
    args: [record({ dateFrom: date(), dateTo: date() })],
    ...reading,
    gives: as<ItemMove[]>(),
  }),
}
