import { currentCaller } from '../../platform/data.ts'
import { answer, rateLimit, settled, settings } from '../../platform/server.ts'
import { CustomerMessages, SupportApi } from '../data/support.ts'
import { userEmailByUser } from '../data/userNames.ts'
import { Users } from '../data/users.ts'
import { MailerApi } from './mailer.ts'

/** The page that support mails name as the one where the request was written. */
const supportPage = settings.public.supportUrl || `${settings.rootUrl}/podpora`

const mayWrite = rateLimit(10)

answer(SupportApi.submitRequest, given => {
  mayWrite()
  const user = Users.findOne(currentCaller().userId)
  // nobody who has signed in writes in another's name
  const mine = user && { email: userEmailByUser(user), name: user.profile?.name, phone: user.profile?.phone }
  const request = { ...given, ...mine }
  CustomerMessages.insert({ ...request, ...(user && { user_id: user._id }) })

  const { name, email, phone = '', message = '' } = request
  const text = `${message} (tel.: ${phone}, vyplnil: ${supportPage})`
  // the request is stored, so whoever wrote it need not learn of trouble with the mail
  settled(() => {
    MailerApi.sendInfo({ name, email, subject: 'Zpráva pro zákaznickou podporu', message: text }).then(
      () => console.log('support request sent'),
      (failure: unknown) => console.error('A support request could not be mailed:', failure),
    )
  })
  return !!settings.smtpUrl
})
