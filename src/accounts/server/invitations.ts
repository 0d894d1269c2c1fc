/*
 * Mails an invitation in the name of whoever is signed in. The reply address is taken from his
 * account, and the senderEmail of the call is left unread.
 */
import { currentCaller, t } from '../../platform/data.ts'
import { answer, plainName, sendMail, settings } from '../../platform/server.ts'
import { sendInvite } from '../data/invitations.ts'
import { getUserEmail } from '../data/userNames.ts'
import { mailed } from './mailer.ts'

answer(sendInvite, ({ senderName, toEmail }) => {
  const email = getUserEmail(currentCaller().userId)
  // A name that plainName gives nothing for is replaced by the address.
  const values = { name: plainName(senderName) ?? email, email, address: settings.rootUrl }
  const [subject, text] = [t('accounts.invitation.subject', values), t('accounts.invitation.text', values)]
  return mailed(toEmail, () => sendMail({ to: toEmail, replyTo: email, subject, text }))
})
