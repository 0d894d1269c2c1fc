/*
 * Publishes the whole log, and passes error reports on to the mailer; outside production settings
 * a report is dropped.
 */
import { inProductionSettings } from '../../core/data/instance.ts'
import { answer, publish } from '../../platform/server.ts'
import { CommLog, MessengerApi } from '../data/commLog.ts'
import { MailerApi } from './mailer.ts'

publish(CommLog.PUB.ADMIN_ALL, () => CommLog.find(), 'as asked')

answer(MessengerApi.sendError, async report => {
  if (inProductionSettings()) await MailerApi.sendError(report)
})
