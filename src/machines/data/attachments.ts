/*
 * Keeps the records of machines' papers and ties them to the files stored for them. The right to
 * change a paper comes from its machine, so the writing finders and the rule for files both go by
 * the machine and not by the paper alone. The methods at the end take what a form sends and hand
 * it to those finders. Deleting a paper also takes its files along.
 */
import {
  as,
  collection,
  type Doc,
  type DocumentOf,
  edited,
  Failure,
  free,
  method,
  owned,
  ownedWhere,
  record,
  type StoredFile,
  text,
  textTable,
} from '../../platform/data.ts'
import { Attachments, attachesFiles } from '../../widgets/data/attachments.ts'
import { seesAllMachines } from './roleLimits.ts'
import { allowedMachines, changeable, Machines, mustBeChangeable } from './machineRecords.ts'
import { Refusals } from './refusals.ts'
import { MachinesAttachmentsSchema } from './schemas/attachments.ts'
import { attachmentTypes } from './tables/attachmentTypes.ts'

attachesFiles(Attachments.CONTEXT.MACHINE_ATTACHMENT, {
  see: 'machines.view',
  change: 'machines.edit',
  // Whoever sees all machines gets undefined and no query is run. For others the ids are gathered
  // from the papers whose machine is among the allowed ones.
  only() {
    if (seesAllMachines()) return undefined
    return MachinesAttachments.find(ownedWhere(allowedMachines('machine_id'))).map(({ _id }) => _id)
  },
  // Two lookups in a row: a paper that is not found, or one whose machine may not be changed,
  // gives nothing.
  record(id) {
    const paper = MachinesAttachments.findOne(owned(id))
    return paper && Machines.findOne(changeable(paper.machine_id))
  },
})

const label = textTable('common.machineAttachmentsTypes.', [
  'smallTechnicalCard',
  'largeTechnicalCard',
  'greenCard',
  'purchaseContract',
  'leasingContract',
  'custom',
])

const Sent = MachinesAttachmentsSchema.pick('_id', 'machine_id', 'type', 'custom_type')
type Attachment = Doc<typeof Sent>
type Before = Partial<Attachment>

/** Papers of machines. Their files lie in `Attachments`, under the paper's id. */
export const MachinesAttachments = collection('Orvana.Machines.Attachments', MachinesAttachmentsSchema, {
  indexes: ['company_id', 'user_id', 'machine_id'],
  finders: {
    TYPES: attachmentTypes,
    getSelectOptions: () => [
      { text: label('smallTechnicalCard'), value: attachmentTypes.SMALL_TECHNICAL_CARD },
      { text: label('largeTechnicalCard'), value: attachmentTypes.LARGE_TECHNICAL_CARD },
      { text: label('greenCard'), value: attachmentTypes.GREEN_CARD },
      { text: label('purchaseContract'), value: attachmentTypes.PURCHASE_CONTRACT },
      { text: label('leasingContract'), value: attachmentTypes.LEASING_CONTRACT },
      { text: label('custom'), value: attachmentTypes.CUSTOM },
    ],
    createOrUpdate({ _id, ...given }: Attachment, before?: Before): string {
      // The machine that the paper is to belong to is checked before anything is written, for new
      // papers and stored ones alike.
      mustBeChangeable(given.machine_id)
      if (!_id) return this.insert(given)
      const stored = this.findOne(owned(_id))
      // Moving a paper takes the right to both machines: the one sent was checked above, this is
      // the one it belongs to now.
      if (stored) mustBeChangeable(stored.machine_id)
      // Where a stored record is found, it is compared with what was sent and with the earlier
      // values, rather than simply overwritten.
      this.change(owned(_id), { $set: stored ? edited(stored, given, before) : given })
      return _id
    },
    delete(id: string): void {
      const stored = this.findOne(owned(id))
      if (stored) mustBeChangeable(stored.machine_id)
      // The paper goes before its files. If nothing was removed, the 404 thrown here leaves the
      // files untouched.
      if (!this.remove(owned(id))) throw new Failure(404, 'common.notFound')
      const { MACHINE_ATTACHMENT } = Attachments.CONTEXT
      Attachments.documents.remove(ownedWhere({ 'meta.context': MACHINE_ATTACHMENT, 'meta.context_id': id }))
    },
    // Without a machine the condition is empty, so ownership alone limits the list; the newest
    // papers come first.
    getAttachments(machineId?: string) {
      return this.find(ownedWhere(machineId ? { machine_id: machineId } : {}), { sort: { created: -1 } }).fetch()
    },
  },
})
export type MachineAttachment = DocumentOf<typeof MachinesAttachments>
export type AttachmentWithFiles = MachineAttachment & { files: StoredFile[] }

/** What the paper is called in lists. */
export const attachmentName = ({ type, custom_type }: Pick<MachineAttachment, 'type' | 'custom_type'>): string =>
  (type === attachmentTypes.CUSTOM
    ? custom_type
    : MachinesAttachments.getSelectOptions().find(({ value }) => value === type)?.text) ?? ''

export const MachinesAttachmentsApi = {
  createOrUpdate: method('Orvana_MachinesAttachments_CreateOrUpdate', {
    // the whole record comes back from the form; whose it is stays as it was
    args: [free<Attachment & { before?: Before }>()],
    may: 'machines.edit',
    refused: Refusals.save,
    // The earlier values are split off first, so that only the record itself is cleaned and they
    // reach the finder as an argument of their own.
    run: ({ before, ...sent }) => MachinesAttachments.createOrUpdate(Sent.clean(sent, { clearing: true }), before),
  }),
  delete: method('Orvana_MachinesAttachments_Delete', {
    args: [record({ _id: text() })],
    clean: true,
    may: 'machines.edit',
    refused: Refusals.save,
    run: ({ _id }) => MachinesAttachments.delete(_id),
  }),
  getAttachments: method('Orvana_MachinesAttachments_GetAttachments', {
    args: [record({ machine_id: text().optional() })],
    clean: true,
    may: 'machines.view',
    on: 'server',
    gives: as<AttachmentWithFiles[]>(),
  }),
}
