import { textIn } from '../../platform/data.ts'
import { CustomObjectTypes } from '../../definitions/data/customObjectTypes.ts'
import { NoteLists } from '../../notes/data/noteLists.ts'
import { RoleTemplates } from '../../people/data/roleTemplates.ts'
import { onSignUp, setSignUpProfile, settings, transact } from '../../platform/server.ts'
import { Companies } from '../data/companies.ts'
import { OTHER } from '../data/roles.ts'
import { getUserLanguage, getUserName, userEmailByUser } from '../data/userNames.ts'
import { Users } from '../data/users.ts'
import { MailerApi } from './mailer.ts'

/** What the sign-up form may bring along, and what every profile begins with. */
setSignUpProfile(({ name, phone, language, settings, layers }) => ({
  ...(typeof name === 'string' && { name }),
  ...(typeof phone === 'string' && { phone }),
  ...(typeof language === 'string' && { language }),
  settings: settings ?? {},
  layers: layers ?? { customObjects: true, lpisFields: true, customerFields: true },
}))

/**
 * Gives a new account its farm. All of it is one transaction, and it is taken again at the next sign-in if it failed;
 * whoever has a company by then, as an invited colleague does, keeps it.
 */
onSignUp(userId => {
  try {
    transact(() => giveFarm(userId))
  } catch (error) {
    void report(userId, error)
    throw error
  }
})

function giveFarm(userId: string): void {
  const user = Users.findOne(userId)
  if (!user || user.companyId) return
  const companyId = Companies.createNew(userId)
  // its people read it in their invitations, long before he thinks of naming it
  const name = textIn(getUserLanguage(user), 'accounts.farmOf', { name: getUserName(user) })
  Companies.update(companyId, { $set: { name } })
  Users.update(userId, {
    $set: {
      companyId,
      'profile.badges': {},
      roles: { ...user.roles, [companyId]: [OTHER.COMPANY_ADMIN] },
      ...(settings.public.instance === 'city' && { instance: 'city' }),
    },
  })
  CustomObjectTypes.createDefaults(userId, companyId, getUserLanguage(user))
  RoleTemplates.createDefaults(userId, companyId, getUserLanguage(user))
  NoteLists.createBaseNotesLists(userId, companyId)
}

/** Whoever has just signed up is alone with it, so those who run the service are told. */
async function report(userId: string, error: unknown): Promise<void> {
  const { message, stack = message } = error instanceof Error ? error : new Error(String(error))
  const email = userEmailByUser(Users.findOne(userId))
  await MailerApi.sendError({ email, subject: `Registrace: ${message}`, message: stack }).catch(console.error)
}
