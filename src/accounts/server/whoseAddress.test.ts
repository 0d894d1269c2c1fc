import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { addTexts, Users } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import { isFounder } from '../data/companies.ts'
import './index.ts'

interface Mail {
  to: string
  subject: string
  text: string
}
const { mails } = vi.hoisted(() => ({ mails: [] as Mail[] }))
vi.mock('../../platform/mail/server/mail.ts', async original => ({
  ...(await original<object>()),
  sendMail: (mail: Mail) => Promise.resolve(void mails.push(mail)),
}))

const PASSWORD = 'jaro-na-poli'
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  addTexts('cs', texts)
  settings.smtpUrl = 'smtp://127.0.0.1:1'
  settings.behindProxy = true
  server = await testServer()
})
afterAll(() => {
  settings.smtpUrl = ''
  settings.behindProxy = false
  return server.close()
})

let places = 0
const visitor = () => server.connect({ 'x-forwarded-for': `10.1.1.${places++}` })
const mailTo = async (address: string, subject: RegExp) => {
  await expect.poll(() => mails.findLast(({ to }) => to === address)?.subject).toMatch(subject)
  const { text } = mails.findLast(({ to }) => to === address)!
  return { text, offersFarm: text.includes('Založit vlastní farmu'), link: /\/[a-z]+-[a-z]+\/(\S+)$/m.exec(text)![1]! }
}
const forgotten = async (email: string, subject = /./) => {
  mails.length = 0
  await (await visitor()).call('forgotPassword', { email })
  return mailTo(email, subject)
}
const signUp = async (email: string, link?: string) =>
  (await visitor())
    .call<{ id: string }>('createUser', { email, password: PASSWORD, ...(link && { link }) })
    .catch((failure: { reason: string }) => failure.reason)
const setPassword = async (link: string) => (await visitor()).call<{ id: string }>('resetPassword', link, PASSWORD)

const invite = async (by: Client, address: string, sendsMail = false, roles: string[] = []) => {
  const person = { emails: [{ address }], profile: { name: 'Karel' } }
  return (await by.call<{ userId: string }>('Orvana_Users_Invite', { person, roles, sendsMail })).userId
}
const readdress = (by: Client, _id: string, address: string) =>
  by.call('Orvana_Users_CreateOrUpdateUserInCompany', { _id, emails: [{ address }], password: PASSWORD })
/** Somebody who has proved his address, and may change it. */
const colleague = async (by: Client, address: string) => {
  const _id = await invite(by, address, false, ['machines.edit'])
  await setPassword((await forgotten(address)).link)
  const client = await visitor()
  await client.signIn(address, PASSWORD)
  return { _id, client }
}

/** How an address comes to an account of the stranger's farm, and what whoever reads its mail is told and may do then. */
test.each<[string, (stranger: Client, address: string) => Promise<string>, RegExp, 'founds his own farm' | 'gets in']>([
  ['a stranger has invited it', invite, /^Pozvánka do Orvany/, 'founds his own farm'],
  [
    'a colleague of the stranger’s has taken it, who has a password',
    async (stranger, address) => {
      const { _id, client } = await colleague(stranger, `a-${address}`)
      await readdress(client, _id, address)
      return _id
    },
    /^Nové heslo/,
    'founds his own farm',
  ],
  [
    'the stranger has given it to a colleague who has been in',
    async (stranger, address) => {
      const { _id } = await colleague(stranger, `b-${address}`)
      await readdress(stranger, _id, address)
      await mailTo(address, /teď přihlašujete/)
      return _id
    },
    /^Nové heslo/,
    'founds his own farm',
  ],
  [
    'a colleague has proved it',
    async (boss, address) => (await colleague(boss, address))._id,
    /^Nové heslo/,
    'gets in',
  ],
  [
    'a farm was founded with it, perhaps by himself today',
    async (_, address) => (await server.person(address)).userId!,
    /^Nové heslo/,
    'gets in',
  ],
  [
    'the founder of a farm has changed his own to it',
    async (founder, address) => {
      await readdress(founder, founder.userId!, address)
      return founder.userId!
    },
    /^Nové heslo/,
    'gets in',
  ],
])('an address belongs to whoever proves it: %s', async (_, give, subject, outcome) => {
  const place = places
  const address = `karel${place}@sedlak.cz`
  const founder = await server.person(`founder${place}@farma.cz`)
  const named = await give(founder, address)

  expect(await signUp(address)).toBe('common.emailTaken')
  const { text, link, offersFarm } = await forgotten(address, subject)
  expect(offersFarm).toBe(outcome === 'founds his own farm')
  const own = await signUp(address, link)
  if (outcome === 'gets in') {
    expect(own).toBe('common.emailTaken')
    expect(await setPassword(link)).toMatchObject({ id: named })
    return
  }
  expect(text).toContain(`founder${place}@farma.cz`)
  const { id } = own as { id: string }
  expect(isFounder(Users.findOne(id)!)).toBe(true)
  expect(Users.findOne(id)!.emails).toEqual([{ address, verified: true }])

  // the other farm keeps its colleague with his work, and gives him an address of his own
  await expect(founder.call('Orvana_User_SendPasswordResetEmail', named)).rejects.toMatchObject({
    reason: 'accounts.people.emailTaken',
  })
  await readdress(founder, named, `c-${address}`)
  expect(await setPassword((await forgotten(`c-${address}`)).link)).toMatchObject({ id: named })
  await (await visitor()).signIn(address, PASSWORD)
})

test('a farm invites its worker whoever else has named him, and he comes to where he chooses', async () => {
  const [stranger, boss] = [await server.person('cizi@jinde.cz'), await server.person('sef@farma.cz')]
  const there = await invite(stranger, 'petr@seznam.cz')
  const here = await invite(boss, 'petr@seznam.cz', true)
  const { link } = await mailTo('petr@seznam.cz', /zve do Orvany/)
  // another invitation of the stranger's ends none of the farm's
  await stranger.call('Orvana_Users_DeleteUserInCompany', { _id: there })
  await invite(stranger, 'petr@seznam.cz')
  await expect(invite(boss, 'petr@seznam.cz')).rejects.toMatchObject({ reason: /Karel/ })
  expect(await setPassword(link)).toMatchObject({ id: here })
  await (await visitor()).signIn('petr@seznam.cz', PASSWORD)
  const third = await server.person('treti@jinde.cz')
  await expect(invite(third, 'petr@seznam.cz')).rejects.toMatchObject({ reason: 'accounts.people.emailTaken' })
})

test('whoever has forgotten his password comes back to where he was, whoever names him meanwhile', async () => {
  const boss = await server.person('predseda@farma.cz')
  const { _id } = await colleague(boss, 'olga@seznam.cz')
  // the boss puts her address right, so that nobody has proved the new one yet
  await readdress(boss, _id, 'olga@dvur.cz')
  const stranger = await server.person('jiny@jinde.cz')
  await invite(stranger, 'olga@dvur.cz')
  expect(await setPassword((await forgotten('olga@dvur.cz')).link)).toMatchObject({ id: _id })
  // of two farms that have only named somebody the first one is asked
  const named = await invite(boss, 'ivo@seznam.cz')
  await invite(stranger, 'ivo@seznam.cz')
  expect(await setPassword((await forgotten('ivo@seznam.cz')).link)).toMatchObject({ id: named })
})

test('nobody uses up the mails to somebody by naming or asking for him', async () => {
  const stranger = await server.person('zahltit@jinde.cz')
  const ask = async (email: string) => (await visitor()).call('forgotPassword', { email })
  for (let i = 0; i < 5; i++) await ask('dana@seznam.cz')
  await expect(ask('dana@seznam.cz')).rejects.toMatchObject({ error: 429 })
  await invite(stranger, 'dana@seznam.cz')
  expect((await forgotten('dana@seznam.cz')).offersFarm).toBe(true)
  // she has founded a farm and proved no address yet
  await server.person('hana@seznam.cz')
  mails.length = 0
  for (let i = 0; i < 8; i++) {
    await invite(stranger, `hana+${i}@seznam.cz`)
    await ask(`hana+${i}@seznam.cz`).catch(() => {})
  }
  await expect.poll(() => mails.length).toBe(5)
  await forgotten('hana@seznam.cz', /^Nové heslo/)
})

test('nobody is told of an account of his that others have only looked into', async () => {
  const stranger = await server.person('zvedavy@jinde.cz')
  const userId = await invite(stranger, 'eva@seznam.cz')
  const { token } = await stranger.call<{ token: string }>('Orvana_User_SwitchUser', userId)
  const entered = await visitor()
  await entered.call('login', { resume: token })
  await entered.call('Orvana_User_UpdateLastLogin')
  await stranger.call('Orvana_User_SendEnrollmentEmail', userId)
  await mailTo('eva@seznam.cz', /zve do Orvany/)
})
