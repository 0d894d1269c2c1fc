import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { ProductQualitySchema } from '../../../core/data/schemas/productQuality.ts'
import { date, flag, list, number, record, text } from '../../../platform/data.ts'
import { DIRECTIONS, MOVE_TYPES } from '../tables/types.ts'

/** One movement of stock. Its sign comes from the direction, the type is a label. */
export const ItemMovesSchema = record({
  ...SchemaDefs.base(),
  store_item_id: text(),
  direction: number().allowed(DIRECTIONS),
  /** In the unit of the card. A barcode read into the field would spoil the sum for good: it has no digits to spare. */
  amount: number().max(100_000_000).default(0),
  type: text().allowed(MOVE_TYPES).optional(),
  date: date().default(() => new Date()),
  note: text().optional(),
  unit_price: number().max(10_000_000).optional(),
  vat: number().optional(),
  supplier_id: text().optional(),
  receipt_id: text().max(200).optional(),
  /** The work that made the move. */
  activity_id: text().optional(),
  activity_from_date: date().optional(),
  /** Which product of that work it is, as `partsOf` names them. */
  activity_part: text().optional(),
  /** Archived because its work doesn't count at the moment, and comes back with it. What was deleted here doesn't. */
  withdrawn: flag().optional(),
  /**
   * Archived with its card, or of work from before the card's stock was counted: it shows nowhere, but what it cost and
   * brought stays in the economics.
   */
  with_card: flag().optional(),
  /**
   * Written down by hand for a day before the card's stock was counted. What was counted has it in it, so it changes no
   * stock; what it cost and brought stays.
   */
  before_count: flag().optional(),
  /** The card that it was written on, once that was merged: by its count the move goes on counting or not. */
  counted_on: text().optional(),
  machine_id: text().optional(),
  product_quality: ProductQualitySchema.optional(),
  /** What grew on the land of that work; `crop_id` names the record of the field's crop. */
  crop_areas: list(record({ crop_id: text(), crop_name: text(), covered_area: number() })).optional(),
})

/** What the form of a move may change. */
export const ItemMoveForm = ItemMovesSchema.pick(
  '_id',
  'store_item_id',
  'direction',
  'amount',
  'type',
  'date',
  'note',
  'unit_price',
  'vat',
  'supplier_id',
  'receipt_id',
  'machine_id',
  'product_quality',
)
