import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { flag, number, record, text } from '../../../platform/data.ts'

/** A named warehouse: a granary, a fuel tank, a manure heap. */
export const StoresSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200),
  /** The farm's own code. */
  custom_id: text().max(200).optional(),
  address: record({ street: text().max(200).optional(), city: text().max(200).optional() }).optional(),
  note: text().optional(),
  /** Colour of the store's cards; `dark` has the texts on it drawn white. */
  theme: record({ color: text().max(50), dark: flag() }),
  order: number().default(0),
})

/** What the form of a store may change. */
export const StoreForm = StoresSchema.pick('_id', 'name', 'custom_id', 'address', 'note', 'theme')
