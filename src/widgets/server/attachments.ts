import { answer } from '../../platform/server.ts'
import { Attachments, AttachmentsApi } from '../data/attachments.ts'

answer(AttachmentsApi.findByContextAndContextId, (context, contextId) =>
  Attachments.findByContextAndContextId(context, contextId).fetch(),
)
