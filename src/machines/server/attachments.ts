/*
 * Answers the attachments request with what is stored for the given machine.
 */
import { answer } from '../../platform/server.ts'
import { MachinesAttachments, MachinesAttachmentsApi } from '../data/attachments.ts'

answer(MachinesAttachmentsApi.getAttachments, ({ machine_id }) => MachinesAttachments.getAttachments(machine_id))
