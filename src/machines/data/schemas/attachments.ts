/*
 * Describes a paper kept with a machine, its kind being one of a fixed table.
 */
import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { record, text } from '../../../platform/data.ts'
import { attachmentTypes } from '../tables/attachmentTypes.ts'

/**
 * `custom_type` is demanded only for the type `CUSTOM`; papers of other types may go without it.
 */
export const MachinesAttachmentsSchema = record({
  ...SchemaDefs.base(),
  machine_id: text(),
  type: text()
    .allowed(Object.values(attachmentTypes))
    .label('packages.ui-machines.components.MachineAttachmentForm.labels.type'),
  /** The farm's own name of a paper. */
  custom_type: text()
    .max(200)
    .label('packages.ui-machines.components.MachineAttachmentForm.labels.custom_type')
    .requiredWhen<{ type?: string }>(({ type }) => type === attachmentTypes.CUSTOM),
})
