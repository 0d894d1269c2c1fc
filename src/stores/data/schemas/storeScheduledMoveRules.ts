import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, number, record, text } from '../../../platform/data.ts'
import { DIRECTIONS, REPEAT_TYPES } from '../tables/types.ts'

/** A move that books itself, on a date or again and again. */
export const StoreScheduledMoveRulesSchema = record({
  ...SchemaDefs.base(),
  store_id: text(),
  store_item_id: text(),
  direction: number().allowed(DIRECTIONS),
  amount: number(),
  /** Of the first move; the others are counted from it. */
  date: date(),
  repeat_type: text().allowed(REPEAT_TYPES),
  /** Everything due up to this day has been booked. */
  booked_to: date().optional(),
})

export const StoreScheduledMoveRuleForm = StoreScheduledMoveRulesSchema.pick(
  '_id',
  'store_id',
  'store_item_id',
  'direction',
  'amount',
  'date',
  'repeat_type',
)
