/*
 * Registers the one function that writes password mails: invitations, forgotten passwords and
 * moved addresses. It picks a text by the reason, in the language of the account's holder, and
 * takes the farm's name from namingFarm. An address with several accounts gets a single mail with
 * one link for each.
 */
import { currentCaller, hasProvedAddress, isNamedByOthers, textIn } from '../../platform/data.ts'
import { plainName, sendMail, setPasswordMail, settings } from '../../platform/server.ts'
import { hasBeenIn } from '../data/colleagues.ts'
import { Companies } from '../data/companies.ts'
import { getUserLanguage } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'
import { nameInMail } from './mailer.ts'
import { namingFarm } from './passwordLinks.ts'

setPasswordMail((to, token, asked, userId, others = []) => {
  const person = Users.findOne(userId)
  // Somebody who has never been in has no password to forget, so he reads the invitation.
  // `isKnown` below still goes by `asked`, so his farm's name stays out unless its founder has
  // proved his address.
  const reason = asked === 'forgotten' && person && !hasBeenIn(person) ? 'invited' : asked
  const language = getUserLanguage(person)
  const link = (account: string, key: string) => {
    const page = isNamedByOthers(Users.findOne(account)) ? 'novy-uzivatel' : 'nastavit-heslo'
    return `${settings.rootUrl}/${page}/${key}`
  }
  // whoever names strangers and asks for their passwords has them read what his farm is called
  const isKnown = (founder: User | undefined) => asked !== 'forgotten' || hasProvedAddress(founder)
  // Gives "name (founder)", the founder alone when the name is withheld, or an empty string when
  // nobody else named the account. The empty string is what makes `||` below fall through to
  // ownFarm.
  const nameOf = (account: string) => {
    const { name, founder = '', isUnproved } = namingFarm(account, isKnown) ?? {}
    const whose = isUnproved ? textIn(language, 'accounts.mail.unproved', { founder }) : founder
    return name ? `${name} (${whose})` : whose
  }
  /** Of one where he has proved his address he knows the name; another may have founded one with it. */
  const ownFarm = (account: string) =>
    hasProvedAddress(Users.findOne(account))
      ? (plainName(Companies.findUserCompany(account)?.name) ?? to)
      : textIn(language, 'accounts.mail.severalFarms.founded')
  // only he knows which is his: a stranger may have named him first
  if (others.length) {
    const farms = [{ userId, token }, ...others].map(
      each => `${nameOf(each.userId) || ownFarm(each.userId)}\n${link(each.userId, each.token)}`,
    )
    return sendMail({
      to,
      subject: textIn(language, 'accounts.mail.severalFarms.subject'),
      text: textIn(language, 'accounts.mail.severalFarms.text', { farms: farms.join('\n\n') }),
    })
  }
  const named = nameOf(userId)
  // Stays empty for an account that nobody else named, so the text gets no stray blank lines.
  const whose = named && `${textIn(language, 'accounts.mail.ofFarm', { named })}\n\n`
  const farm = namingFarm(userId, isKnown)?.name
  const who = nameInMail(Users.findOne(currentCaller().userId))
  const params = { link: link(userId, token), farm, who, whose }
  if (reason === 'forgotten')
    return sendMail({
      to,
      subject: textIn(language, 'accounts.mail.forgotten.subject'),
      text: textIn(language, 'accounts.mail.forgotten.text', params),
    })
  if (reason === 'moved')
    return sendMail({
      to,
      subject: textIn(language, 'accounts.mail.moved.subject'),
      text: textIn(language, 'accounts.mail.moved.text', params),
    })
  // What is left is an invitation; its subject mentions the farm only where the name may be told.
  return sendMail({
    to,
    subject: textIn(language, farm ? 'accounts.mail.invited.subjectOfFarm' : 'accounts.mail.invited.subject', params),
    text: textIn(language, 'accounts.mail.invited.text', params),
  })
})
