import { FileCollection } from '../../platform/data.ts'

/** Files attached to a record: `meta.context` names the kind of record and `meta.context_id` the record. */
export const Attachments = new FileCollection('Orvana.FS.Attachments', '/attachments')
