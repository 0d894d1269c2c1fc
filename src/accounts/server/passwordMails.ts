import { currentCaller, hasProvedAddress, isNamedByOthers, textIn } from '../../platform/data.ts'
import { sendMail, setPasswordMail, settings } from '../../platform/server.ts'
import { hasBeenIn } from '../data/colleagues.ts'
import { Companies } from '../data/companies.ts'
import { getUserLanguage, userEmailByUser } from '../data/userNames.ts'
import { Users } from '../data/users.ts'
import { nameInMail, plainName } from './mailer.ts'

setPasswordMail((to, token, asked, userId) => {
  const person = Users.findOne(userId)
  const reason = asked === 'forgotten' && person && !hasBeenIn(person) ? 'invited' : asked
  const language = getUserLanguage(person)
  const isNamed = isNamedByOthers(person)
  const founder = Users.findOne(person?.companyOwnerId)
  // whoever names strangers and asks for their passwords has them read what his farm is called
  const isKnown = asked !== 'forgotten' || !isNamed || hasProvedAddress(founder)
  const farm = isKnown ? plainName(Companies.findUserCompany(userId)?.name) : undefined
  const page = isNamed ? 'novy-uzivatel' : 'nastavit-heslo'
  const who = nameInMail(Users.findOne(currentCaller().userId))
  // whoever asks himself may not know yet that another's farm has named him, and would take it for his own. Anybody calls that as
  // he likes, so the address of its founder says whose it is.
  const whose = isNamed ? `${textIn(language, 'accounts.mail.ofFarm', { founder: userEmailByUser(founder) })}\n\n` : ''
  const params = { link: `${settings.rootUrl}/${page}/${token}`, farm, who, whose }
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
  return sendMail({
    to,
    subject: textIn(language, farm ? 'accounts.mail.invited.subjectOfFarm' : 'accounts.mail.invited.subject', params),
    text: textIn(language, 'accounts.mail.invited.text', params),
  })
})
