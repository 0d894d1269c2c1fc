import {
  as,
  collection,
  type Doc,
  type DocumentOf,
  Failure,
  free,
  method,
  owned,
  ownedWhere,
  record,
  text,
  textTable,
} from '../../platform/data.ts'
import { Attachments, attachesFiles } from '../../widgets/data/attachments.ts'
import { Machines } from './machineRecords.ts'
import { ownedKept } from './ownership.ts'
import { Refusals } from './refusals.ts'
import { MachinesAttachmentsSchema } from './schemas/attachments.ts'
import { attachmentTypes } from './tables/attachmentTypes.ts'

attachesFiles(Attachments.CONTEXT.MACHINE_ATTACHMENT, { see: 'machines.view', change: 'machines.edit' })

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

/** Papers of machines. Their files lie in `Attachments`, under the paper's id. */
export const MachinesAttachments = collection('Orvana.Machines.Attachments', MachinesAttachmentsSchema, {
  indexes: ['machine_id'],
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
    createOrUpdate({ _id, ...given }: Attachment): string {
      if (!Machines.findOne(ownedKept(given.machine_id))) throw new Failure(404, 'common.notFound')
      if (!_id) return this.insert(given)
      this.change(owned(_id), { $set: given })
      return _id
    },
    delete(id: string): void {
      if (!this.remove(owned(id))) throw new Failure(404, 'common.notFound')
      const { MACHINE_ATTACHMENT } = Attachments.CONTEXT
      Attachments.documents.remove(ownedWhere({ 'meta.context': MACHINE_ATTACHMENT, 'meta.context_id': id }))
    },
    getAttachments(machineId?: string) {
      return this.find(ownedWhere(machineId ? { machine_id: machineId } : {}), { sort: { created: -1 } }).fetch()
    },
  },
})
export type MachineAttachment = DocumentOf<typeof MachinesAttachments>

export const MachinesAttachmentsApi = {
  createOrUpdate: method('Orvana_MachinesAttachments_CreateOrUpdate', {
    // the whole record comes back from the form; whose it is stays as it was
    args: [free<Attachment>()],
    may: 'machines.edit',
    refused: Refusals.save,
    run: sent => MachinesAttachments.createOrUpdate(Sent.clean(sent, { clearing: true })),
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
    gives: as<MachineAttachment[]>(),
  }),
}
