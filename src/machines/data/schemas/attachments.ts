import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { record, text } from '../../../platform/data.ts'
import { attachmentTypes } from '../tables/attachmentTypes.ts'

export const MachinesAttachmentsSchema = record({
  ...SchemaDefs.base(),
  machine_id: text(),
  type: text().allowed(Object.values(attachmentTypes)),
  /** The farm's own name of a paper, of the type "custom". */
  custom_type: text().max(200).optional(),
})
