import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, list, number, record, text } from '../../../platform/data.ts'
import { FUELS, ITEM_TYPES, MOVE_TYPES } from '../tables/types.ts'

/** A stock card: one product in one unit, with the amount that is left. */
export const StoreItemsSchema = record({
  ...SchemaDefs.base(),
  /** Empty for the default branch. */
  company_branch_id: text().optional(),
  store_id: text(),
  name: text().max(200),
  /** The farm's own code. */
  custom_id: text().max(200).optional(),
  type: text().allowed(ITEM_TYPES).optional(),
  unit: text().max(20).optional(),
  note: text().optional(),
  /** Written by the ledger alone. */
  current_amount: number().default(0),
  /** What the moves have brought in so far, in Kč. Written by the ledger alone. */
  current_price: number().default(0),
  product_name: text().max(200).optional(),
  /** Presets for the next receipt and the next issue. */
  move_defaults: record({
    move_in_default_type: text().allowed(MOVE_TYPES).optional(),
    move_out_default_type: text().allowed(MOVE_TYPES).optional(),
  }).optional(),
  order: number().default(0),
  fuel: text().allowed(FUELS).optional(),
  fertilizer_id: text().optional(),
  /** The field that a heap lies on. */
  land_area_id: text().optional(),
  crop_id: text().optional(),
  varieties: list(record({ variety: text().max(200).optional(), share: number().optional() }))
    .max(20)
    .optional(),
  seeds_count: number().optional(),
  plants_protection_id: text().optional(),
  /** The card that took over its moves. */
  merged_into: text().optional(),
  /**
   * When somebody counted what was there: what is of days before has no part in the stock. `move` holds the amount, and
   * without it the count has ended.
   */
  counted: record({ date: date(), move: text().optional(), ended: flag().optional() }).optional(),
})

/** What the form of a card may change. */
export const StoreItemForm = StoreItemsSchema.omit(
  'user_id',
  'company_id',
  'created',
  'updated',
  'archived',
  'current_amount',
  'current_price',
  'order',
  'merged_into',
  'counted',
)

/** What a card has in common with the one of the same product in another store. */
export const ProductOfCard = StoreItemForm.omit('_id', 'store_id', 'land_area_id')

/** A new card is told at once how much is there. */
export const NewStoreItemForm = StoreItemForm.extend({
  opening_amount: number().min(0).max(100_000_000).optional(),
  /** Kč for a unit: what is used up of it has cost that. */
  opening_price: number().min(0).max(10_000_000).optional(),
  /** Since when it is there; today, if nobody says. */
  opening_date: date().optional(),
})
