import {
  afterCommit,
  currentCaller,
  hasProvedAddress,
  publicSettings,
  reminderAddress,
  textIn,
} from '../../platform/data.ts'
import { sendMail, settings } from '../../platform/server.ts'
import { isFounder } from '../data/companies.ts'
import { getUserLanguage, userEmailByUser } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'
import { nameInMail } from './mailer.ts'

/**
 * Whoever has lost his account to another learns it where he still reads his mail. The change stands whether it arrives or
 * not: the former address may never have been anybody's.
 */
export function tellFormerAddress(person: User, email: string): () => Promise<void> {
  const language = getUserLanguage(person)
  const former = userEmailByUser(person)
  const support = publicSettings.supportEmail
  const { userId } = currentCaller()
  const who = nameInMail(Users.findOne(userId))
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

/**
 * Anybody may have founded the farm with an address that isn't his, and have let others in. They stay there when its owner
 * gets the account by way of his mail: they may as well be the people of an honest farmer. So he reads who they are.
 */
Users.after.update.push((founder, before) => {
  if (hasProvedAddress(before) || !hasProvedAddress(founder) || !isFounder(founder)) return
  const language = getUserLanguage(founder)
  const email = userEmailByUser(founder)
  const others = Users.find({ companyId: founder.companyId, deleted: null, _id: { $ne: founder._id } }).map(person =>
    [...new Set([nameInMail(person), userEmailByUser(person)])].join(', '),
  )
  const reminded = reminderAddress(founder)
  if (reminded !== email) others.push(textIn(language, 'accounts.mail.insiders.reminders', { reminded }))
  if (!others.length) return
  const params = { email, others: others.join('\n'), link: `${settings.rootUrl}/lide/` }
  afterCommit(() =>
    sendMail({
      to: email,
      subject: textIn(language, 'accounts.mail.insiders.subject'),
      text: textIn(language, 'accounts.mail.insiders.text', params),
    }).catch((failure: unknown) => console.error(`${founder._id} was not told who sees his farm:`, failure)),
  )
})
