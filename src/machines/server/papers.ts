import { answer } from '../../platform/server.ts'
import { InsurancePricesApi, pricesOf } from '../data/insurancePrices.ts'
import { MachinesAttachments, MachinesAttachmentsApi } from '../data/attachments.ts'

answer(MachinesAttachmentsApi.getAttachments, ({ machine_id }) => MachinesAttachments.getAttachments(machine_id))

answer(InsurancePricesApi.getByMachineId, ({ machine_id }) => pricesOf(machine_id))
