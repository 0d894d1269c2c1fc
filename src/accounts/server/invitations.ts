import { currentCaller, t } from '../../platform/data.ts'
import { answer, sendMail, settings } from '../../platform/server.ts'
import { sendInvite } from '../data/invitations.ts'
import { getUserEmail } from '../data/userNames.ts'

answer(sendInvite, async ({ senderName, toEmail }) => {
  const email = getUserEmail(currentCaller().userId)
  const values = { name: senderName, email, address: settings.rootUrl }
  await sendMail({
    to: toEmail,
    replyTo: email,
    subject: t('accounts.invitation.subject', values),
    text: t('accounts.invitation.text', values),
  })
})
