import { ProductQualitySchema } from '../../../core/data/schemas/productQuality.ts'
import { UnitTable } from '../../../core/data/tables/units.ts'
import { flag, list, newId, number, record, text } from '../../../platform/data.ts'
import { stallTypes } from '../tables/stallTypes.ts'

const ANIMALS = ['pasture', 'stalling', 'work_with_animals']
const ids = () => list(text()).optional()

/** A product used up, or animals taking part. */
export const ActivityInputSchema = record({
  id: text().default(() => newId()),
  input_type: text(),
  /** The product's entry in its register. */
  input_id: text().optional(),
  input_name: text().optional(),
  dose: number().min(0).optional().label('activities.form.dose'),
  dose_unit: text().allowed(UnitTable.ALL_VALUES).optional(),
  store_item_id: text().requiredWhen(({ input_type }: { input_type?: string }) => !ANIMALS.includes(input_type ?? '')),
  /** The stock move that the warehouses keep for it. */
  item_move_id: text().optional(),
  /** What was added to the dose since, in its unit, by the ids that it came with. */
  added: list(record({ id: text(), dose: number() })).optional(),
  fertilizer: record({ selected_rules: ids() }).optional(),
  seed: record({
    varieties: list(record({ variety: text().optional(), share: number().min(0).optional() }))
      .max(20)
      .optional(),
  }).optional(),
  protection: record({
    reason: text().optional(),
    targetOrganism: text().optional(),
    selected_rules: ids(),
    is_efficient: flag().optional(),
  }).optional(),
  livestock: record({
    stalling_type: number().optional().hint({ options: stallTypes, firstOption: '(vyberte typ ustájení)' }),
    feeding_category_id: text().optional().hint({ firstOption: '(vyberte krmnou kategorii)' }),
    feeding_category_name: text().optional().hint({ firstOption: '(vyberte krmnou kategorii)' }),
    number: number().min(0).optional().label('activities.form.animals'),
    number_unit: text().optional(),
  }).optional(),
})

/** Those of one work. So many are booked in a tenth of a second, in which everybody else waits. */
export const ActivityInputsSchema = list(ActivityInputSchema).max(100)

export const ActivityOutputSchema = record({
  amount: number().min(0.01).optional().label('Výnos'),
  unit: text().allowed(UnitTable.SOLID_VALUES).default(UnitTable.T_HA.value),
  product_name: text().optional(),
  store_item_id: text(),
  item_move_id: text().optional(),
})

/**
 * The form has filled in the store, and nobody has chosen it. Without a signal it couldn't know what colleagues have written
 * down, so whether the store holds is settled once the work has arrived and is done. False where somebody without a signal has
 * chosen it, and so couldn't know of theirs.
 */
export const store_filled_in = flag().optional()
const stock = { store_item_id: text().optional(), store_filled_in, item_move_id: text().optional() }
const quality = ProductQualitySchema.optional()
/** What was taken from fields that no crop is recorded on. */
const crop = { crop_id: text().optional(), crop_name: text().optional() }
/** The store in which the crop gets its card, if it has none. */
const new_in = text().optional()
/** The card that a form has filled in, while another work has brought the same crop to the stores. */
const gave_way = text().optional()

export const HarvestingSchema = record({
  yield: number().min(0.01).optional(),
  yield_unit: text().allowed(UnitTable.SOLID_VALUES).optional(),
  product_name: text().optional(),
  ...crop,
  ...stock,
  store_item_id: text().requiredWhen((harvest: { yield?: number | null }) => !!harvest.yield),
  new_in,
  gave_way,
  product_quality: quality,
})

/** A product taken from the field. */
export const MovingSchema = record({
  amount: number().min(0).optional().label('activities.form.amount'),
  unit: text()
    .optional()
    .hint({ options: [...UnitTable.AMOUNT_UNITS].reverse() }),
  product_name: text().optional(),
  ...crop,
  ...stock,
  new_in,
  gave_way,
  product_quality: quality,
})

/** Manure taken to the field. */
export const MovingToFieldSchema = record({
  fertilizer_id: text().optional(),
  fertilizer_name: text().optional().hint({ hidden: true }),
  amount: number().min(0.01).optional(),
  unit: text().allowed(UnitTable.ABSOLUTE_UNIT_VALUES).optional().hint({ options: UnitTable.ALL_STORE }),
  ...stock,
  store_item_id: text(),
})
