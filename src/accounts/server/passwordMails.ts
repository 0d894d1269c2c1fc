import { currentCaller, textIn } from '../../platform/data.ts'
import { sendMail, setPasswordMail, settings } from '../../platform/server.ts'
import { hasBeenIn } from '../data/colleagues.ts'
import { Companies } from '../data/companies.ts'
import { getUserLanguage, getUserName, userEmailByUser } from '../data/userNames.ts'
import { Users } from '../data/users.ts'
import { plainName } from './mailer.ts'

setPasswordMail((to, token, asked, userId) => {
  const person = Users.findOne(userId)
  // whoever asks himself may not know yet that another's farm has named him, and would take it for his own
  const reason = asked === 'forgotten' && person && !hasBeenIn(person) ? 'invited' : asked
  const language = getUserLanguage(person)
  const farm = plainName(Companies.findUserCompany(userId)?.name)
  const page = reason === 'invited' ? 'novy-uzivatel' : 'nastavit-heslo'
  const caller = Users.findOne(currentCaller().userId)
  const who = plainName(getUserName(caller)) ?? userEmailByUser(caller)
  const params = { link: `${settings.rootUrl}/${page}/${token}`, farm, who }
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
