import { currentCaller, textIn } from '../../platform/data.ts'
import { sendMail, setPasswordMail, settings } from '../../platform/server.ts'
import { Companies } from '../data/companies.ts'
import { getUserEmail, getUserLanguage } from '../data/userNames.ts'
import { Users } from '../data/users.ts'
import { nameInMail, plainName } from './mailer.ts'

setPasswordMail((to, token, asked, userId) => {
  const person = Users.findOne(userId)
  // whoever asks himself may not know yet that another's farm has named him, and would take it for his own
  const reason = asked === 'forgotten' && person?.withoutPassword ? 'invited' : asked
  const language = getUserLanguage(person)
  const farm = plainName(Companies.findUserCompany(userId)?.name)
  const page = reason === 'invited' ? 'novy-uzivatel' : 'nastavit-heslo'
  const who = nameInMail(Users.findOne(currentCaller().userId))
  // anybody calls his farm as he likes
  const founder = getUserEmail(person?.companyOwnerId)
  const params = { link: `${settings.rootUrl}/${page}/${token}`, farm, who, founder }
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
