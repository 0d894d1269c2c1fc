import { currentCaller, publicSettings, textIn } from '../../platform/data.ts'
import { sendMail } from '../../platform/server.ts'
import { getUserLanguage, getUserName, userEmailByUser } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'

/**
 * Whoever has lost his account to another learns it where he still reads his mail. The change stands whether it arrives or
 * not: the former address may never have been anybody's.
 */
export function tellFormerAddress(person: User, email: string): () => Promise<void> {
  const language = getUserLanguage(person)
  const former = userEmailByUser(person)
  const support = publicSettings.supportEmail
  const { userId } = currentCaller()
  const who = getUserName(Users.findOne(userId))
  // others end the password along with the address
  const text = userId === person._id ? 'accounts.mail.addressChanged.text' : 'accounts.mail.addressChanged.byOthers'
  return () =>
    sendMail({
      to: former,
      replyTo: support,
      subject: textIn(language, 'accounts.mail.addressChanged.subject'),
      text: textIn(language, text, { former, email, who, support }),
    }).catch((failure: unknown) => console.error(`${person._id} was not told of his new address:`, failure))
}
