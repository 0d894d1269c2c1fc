import { currentCaller, t } from '../../platform/data.ts'
import { answer, rateLimit, sendMail, settings } from '../../platform/server.ts'
import { sendInvite } from '../data/invitations.ts'
import { getUserEmail } from '../data/userNames.ts'
import { mailed, plainName } from './mailer.ts'

/** The mails go to strangers, in words that the sender has a part in. */
const mayInvite = rateLimit(20)

answer(sendInvite, ({ senderName, toEmail }) => {
  mayInvite()
  const email = getUserEmail(currentCaller().userId)
  const values = { name: plainName(senderName) ?? email, email, address: settings.rootUrl }
  const [subject, text] = [t('accounts.invitation.subject', values), t('accounts.invitation.text', values)]
  return mailed(() => sendMail({ to: toEmail, replyTo: email, subject, text }))
})
