import { owned, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { Attachments } from '../../widgets/data/attachments.ts'
import { MachinesAttachments, MachinesAttachmentsApi } from '../data/attachments.ts'
import { InsurancePricesApi, pricesOf } from '../data/insurancePrices.ts'
import { allowedMachines, Machines } from '../data/machineRecords.ts'

/** Whose roles name the machines that he may see learns nothing of the others. */
const isSeen = (machine_id: string) => !!Machines.findOne({ $and: [owned(machine_id), allowedMachines()] })

// with their files at once: asking for those of each paper takes too long where the signal is weak
answer(MachinesAttachmentsApi.getAttachments, ({ machine_id }) => {
  const papers = MachinesAttachments.getAttachments(machine_id).filter(paper => isSeen(paper.machine_id))
  const theirs = { 'meta.context_id': { $in: papers.map(({ _id }) => _id) } }
  const files = Attachments.find(ownedWhere({ 'meta.context': Attachments.CONTEXT.MACHINE_ATTACHMENT, ...theirs }), {
    sort: { 'meta.uploaded': 1 },
  }).fetch()
  return papers.map(paper => ({ ...paper, files: files.filter(({ meta }) => meta.context_id === paper._id) }))
})

answer(InsurancePricesApi.getByMachineId, ({ machine_id }) => (isSeen(machine_id) ? pricesOf(machine_id) : []))
