import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, record, text } from '../../../platform/data.ts'

const { _id, user_id, company_id, created } = SchemaDefs.base()

/** Whom the farm buys from or sells to. */
export const SuppliersSchema = record({
  _id,
  name: text().max(200),
  user_id,
  company_id,
  created,
  last_update: date()
    .optional()
    .onSave(() => new Date()),
})
