import { as, FileCollection, type FileRights, method, ownedWhere, type StoredFile, text } from '../../platform/data.ts'

const rights = new Map<string, FileRights>()

/** An area names here the kinds of its records that files hang on, and what it takes to see and change them. */
export function attachesFiles(context: string, needed: FileRights): void {
  rights.set(context, needed)
}

/** Files attached to a record: `meta.context` names the kind of record and `meta.context_id` the record. */
export const Attachments = Object.assign(new FileCollection('Orvana.FS.Attachments', '/attachments', rights), {
  CONTEXT: { MACHINE_ATTACHMENT: 'machine_attachment' } as const,

  /** Files of the caller's farm; without a context those of every kind, without an id those of every record. */
  findByContextAndContextId: (context?: string, contextId?: string) =>
    Attachments.find(ownedWhere(Attachments.visible(context, contextId))),
})

export const AttachmentsApi = {
  findByContextAndContextId: method('Orvana_FS_AttachmentsFindByContextAndContextId', {
    args: [text().max(100).optional(), text().max(100).optional()],
    may: 'signedIn',
    on: 'server',
    gives: as<StoredFile[]>(),
  }),
}
