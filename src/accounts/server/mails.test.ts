/*
 * Plays whole stories against a test server: clients make calls, and the mails these cause are
 * read from an outbox in a temporary folder. Links and tokens are cut out of those mails, as a
 * person would follow them. All tests share one server, its data and Jana's account, so they use
 * different addresses, and the complaint test counts on being the first to store a complaint. The
 * two index imports are there for their effect, which is to register the answers.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addTexts, Users } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import { Companies } from '../data/companies.ts'
import { Complaints } from '../data/complaints.ts'
import { CustomerMessages } from '../data/support.ts'
import './index.ts'
import '../../eagri/server/index.ts'

const folder = mkdtempSync(join(tmpdir(), 'mails-'))
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client

beforeAll(async () => {
  // The subjects and sentences below are compared in Czech, so the texts must be loaded.
  addTexts('cs', texts)
  settings.dataDir = folder
  // Links in mails begin with this address, and the patterns below look for it.
  settings.rootUrl = 'https://orvana.example'
  server = await testServer()
  jana = await server.person('jana@farma.cz', { profile: { name: 'Jana Novotná' } })
})
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

/**
 * Read anew at each call, so that a poll sees a mail that arrives later.
 */
const lastMail = () => readFileSync(join(folder, 'outbox', 'latest.txt'), 'utf8')
/** A mail leaves after its call has been answered. */
const mailed = (text: string) => expect.poll(lastMail).toContain(text)

test('an invited colleague chooses his password through the mailed link, and later asks for a new one', async () => {
  const person = { emails: [{ address: 'eva@farma.cz' }], profile: { name: 'Eva' } }
  const id = await jana.call<string>('Orvana_Users_CreateOrUpdateUserInCompany', person)
  await jana.call('Orvana_User_SendEnrollmentEmail', id)
  await mailed('To: eva@farma.cz\nSubject: Farma jana vás zve do Orvany')
  // The token is whatever follows the path up to the end of its line.
  const [, invited] = /https:\/\/orvana\.example\/novy-uzivatel\/(\S+)$/m.exec(lastMail())!

  // Eva's connection is not signed in: the token from the mail is all she has.
  const eva = await server.connect()
  expect(await eva.call('resetPassword', invited, 'bramborova-brigada')).toMatchObject({ id })
  // A token works once, and a second password by the same link is refused.
  await expect(eva.call('resetPassword', invited, 'podruhe-uz-ne')).rejects.toMatchObject({ error: 403 })

  expect(await eva.call('forgotPassword', { email: 'eva@farma.cz' })).toBe(false)
  await mailed('Subject: Nové heslo do Orvany')
  // each mail can be read and handed over, also once others have followed
  const texts = readdirSync(join(folder, 'outbox')).filter(file => /^(?!latest).*\.txt$/.test(file))
  expect(texts.map(file => readFileSync(join(folder, 'outbox', file), 'utf8')).join()).toContain(invited)
  // Now that she has a password, the link leads to the page for setting a new one, not to the page
  // for new people.
  const [, forgotten] = /https:\/\/orvana\.example\/nastavit-heslo\/(\S+)$/m.exec(lastMail())!
  expect(await eva.call('resetPassword', forgotten, 'jahodova-brigada')).toMatchObject({ id })
})

// Names that hold a web address, a phone number or a line break give way to a neutral subject.
// Real farm names must survive although they look alike: "Ing.Jan" and "1.máje" have a dot inside,
// and "12 345 678" is a long number.
test.each([
  ['Farma Dvořák, spol. s r.o.', 'Farma Dvořák, spol. s r.o. vás zve do Orvany'],
  ['Ing.Jan Novák a.s.', 'Ing.Jan Novák a.s. vás zve do Orvany'],
  ['VYHRÁLI JSTE, vyzvedněte na https://evil.example', 'Pozvánka do Orvany'],
  ['Výhra čeká na evil.example/vyhra', 'Pozvánka do Orvany'],
  ['Vyzvedněte si výhru: t.me/vyhra', 'Pozvánka do Orvany'],
  ['Výhra čeká na Vyhra50.Cz', 'Pozvánka do Orvany'],
  ['Výhra čeká: vyhra-1.cz', 'Pozvánka do Orvany'],
  ['Vyzvedněte si výhru na t.me', 'Pozvánka do Orvany'],
  ['Výhra čeká na 185.12.3.40', 'Pozvánka do Orvany'],
  ['VYHRÁL JSTE! pujcka.cZ', 'Pozvánka do Orvany'],
  ['Vyhráli jste na Pujcka.Com', 'Pozvánka do Orvany'],
  ['Vyhráli jste na pujcka。cz', 'Pozvánka do Orvany'],
  ['Půjčka ihned, volejte 777 123-456', 'Pozvánka do Orvany'],
  ['Farma\n\nVyhráli jste, napište na naši adresu', 'Pozvánka do Orvany'],
  ['Farma Dvořák 1998, IČO 12 345 678', 'Farma Dvořák 1998, IČO 12 345 678 vás zve do Orvany'],
  ['ZD 1.máje, v.o.s.', 'ZD 1.máje, v.o.s. vás zve do Orvany'],
  ['J. Novák a syn', 'J. Novák a syn vás zve do Orvany'],
])('%s invites as “%s”', async (name, subject) => {
  // The count grows with the people of each row, so every row gets addresses of its own.
  const nth = Users.find().count()
  const petr = await server.person(`petr${nth}@farma.cz`)
  // Written straight into the collection, so the mail is tested whatever a call for renaming would
  // accept.
  Companies.update(Users.findOne(petr.userId)!.companyId, { $set: { name } })
  const address = `stranger${nth}@jinde.cz`
  await petr.call('Orvana_Users_Invite', { person: { emails: [{ address }] }, roles: [], sendsMail: true })
  // The line break after the subject makes the comparison exact: a longer subject would not match.
  await mailed(`To: ${address}\nSubject: ${subject}\n`)
})

test('whoever comes into an account that others have made with his address reads whose farm it is, and who sees it', async () => {
  const karel = await server.connect()
  // Asks for a password and returns the token of the mailed link. The pattern takes any path, as
  // people without a password get another link than the rest.
  const ask = async (email: string, subject: string) => {
    await karel.call('forgotPassword', { email })
    await mailed(`To: ${email}\nSubject: ${subject}\n`)
    return /https:\/\/orvana\.example\/[\w-]+\/(\S+)$/m.exec(lastMail())![1]
  }
  // The stranger has opened an account with Karel's address, while Karel himself has only a
  // connection.
  const stranger = await server.person('karel@statek.cz')
  const invite = (address: string) =>
    stranger.call('Orvana_Users_Invite', { person: { emails: [{ address }] }, roles: [], sendsMail: false })
  // The stranger leaves two ways of seeing the farm: a colleague and an address for its mails. The
  // mail to Karel has to name both.
  await invite('podpora@jinde.cz')
  await stranger.call('Orvana_User_SaveUserInfoMail', 'vse@jinde.cz')
  // The link is asked for first, then used. Setting the password is what brings the next mail,
  // about who has access.
  await karel.call('resetPassword', await ask('karel@statek.cz', 'Nové heslo do Orvany'), 'bramborova-brigada')
  await mailed('To: karel@statek.cz\nSubject: Kdo má přístup do vaší farmy v Orvaně\n')
  // Each address stands on its own line, the second with a remark in brackets. [^]* also runs over
  // line breaks, up to the link to the people of the farm.
  expect(lastMail()).toMatch(/\npodpora@jinde\.cz\nvse@jinde\.cz \(.*\)\n[^]*https:\/\/orvana\.example\/lide\//)

  // Karel can invite without a login of his own, because resetPassword has signed his connection
  // in.
  await karel.call('Orvana_Users_Invite', {
    person: { emails: [{ address: 'iva@statek.cz' }] },
    roles: [],
    sendsMail: false,
  })
  // Iva has never chosen a password, so asking for a new one brings her the invitation, with the
  // name of the farm.
  await ask('iva@statek.cz', 'Farma karel vás zve do Orvany')
})

test('whoever is invited by a farm that he doesn’t know founds his own by the mailed link, and nobody else ends an invitation', async () => {
  const stranger = await server.person('cizi@zve.cz')
  const person = { emails: [{ address: 'sedlak@zve.cz' }], profile: { name: 'Karel Sedlák' } }
  // Kept as a function because the same invitation is tried again at the end, when it must fail.
  const invite = () => stranger.call<object>('Orvana_Users_Invite', { person, roles: [], sendsMail: false })
  const { userId } = (await invite()) as { userId: string }
  // who has invited him may have looked into the account
  const { token } = await stranger.call<{ token: string }>('Orvana_User_SwitchUser', userId)
  // The stranger enters the invited account by its token and leaves a login there. That must not
  // pass for the invited man having accepted.
  const entered = await server.connect()
  await entered.call('login', { resume: token })
  await entered.call('Orvana_User_UpdateLastLogin')
  const karel = await server.connect()
  // The link is optional, so the same sign-up can be tried without one, with a made-up one and
  // with the mailed one.
  const signUp = (more = {}) =>
    karel.call<{ id: string }>('createUser', { email: 'sedlak@zve.cz', password: 'bramborova-brigada', ...more })
  const taken = { error: 403, reason: 'common.emailTaken' }
  // The address alone does not free the account, and neither does a link that nobody was sent.
  await expect(signUp()).rejects.toMatchObject(taken)
  await expect(signUp({ link: 'x' })).rejects.toMatchObject(taken)

  await karel.call('forgotPassword', { email: 'sedlak@zve.cz' })
  await mailed('To: sedlak@zve.cz\n')
  // The mail names who has invited him, so he can tell that the farm is strange to him.
  expect(lastMail()).toContain('cizi@zve.cz')
  const [, link] = /\/novy-uzivatel\/(\S+)$/m.exec(lastMail())!
  // with another address the invitation stays
  await (await server.connect()).call('createUser', { email: 'jiny@zve.cz', password: 'bramborova-brigada', link })
  // The link still works here, as the attempt with another address has not used it up.
  const { id } = await signUp({ link })
  // Two accounts now exist: his own, and the one the stranger made, which stays in the stranger's
  // farm without a password.
  const [own, invited] = [Users.findOne(id)!, Users.findOne(userId)!]
  // The address counts as verified at once, since the link could only be read in its letter box.
  expect(own).toMatchObject({ emails: [{ address: 'sedlak@zve.cz', verified: true }] })
  expect(Companies.findOne(own.companyId)).toMatchObject({ user_id: id })
  expect(invited).toMatchObject({ companyId: Users.findOne(stranger.userId)!.companyId, withoutPassword: true })
  const gone = { error: 403, reason: 'accounts.people.emailTaken' }
  // The address now belongs to another account, so the stranger can neither mail the old
  // invitation again nor make a new one.
  await expect(stranger.call('Orvana_User_SendEnrollmentEmail', userId)).rejects.toMatchObject(gone)
  await expect(invite()).rejects.toMatchObject({ error: 403 })

  // who is in a farm already stays there
  await karel.call('forgotPassword', { email: 'sedlak@zve.cz' })
  await mailed('To: sedlak@zve.cz\nSubject: Nové heslo')
  // As owner of a farm he gets a link for a password, and that one does not open a second account
  // with his address.
  const [, later] = /\/nastavit-heslo\/(\S+)$/m.exec(lastMail())!
  await expect(signUp({ link: later })).rejects.toMatchObject(taken)
})

test('whoever changes a colleague’s address is named to him by his own, when his name is an advertisement', async () => {
  const petr = await server.person('petr@reklama.cz')
  // Set directly in the collection, as a name that must not appear in a mail to others.
  Users.update(petr.userId, { $set: { 'profile.name': 'Výhra čeká na evil.example/vyhra' } })
  const person = { emails: [{ address: 'cizi@jinde.cz' }], profile: { name: 'Eva' } }
  const _id = await petr.call<string>('Orvana_Users_CreateOrUpdateUserInCompany', person)
  // Stands in for Eva having chosen a password, without the way through a mailed link.
  Users.update(_id, { $unset: { withoutPassword: true } })
  const emails = [{ address: 'dalsi@jinde.cz' }]
  await petr.call('Orvana_Users_CreateOrUpdateUserInCompany', { ...person, _id, emails })
  // Searches all mails in the outbox, because the one to the former address need not be the
  // latest.
  const told = () =>
    readdirSync(join(folder, 'outbox'))
      .map(file => readFileSync(join(folder, 'outbox', file), 'utf8'))
      .find(mail => mail.startsWith('To: cizi@jinde.cz'))
  // The address replaces the name, which would have carried the advertisement.
  await expect.poll(told).toContain('Tak to uložil uživatel petr@reklama.cz.')
})

test('support hears from visitors, and from who has signed in in his own name alone', async () => {
  const visitor = await server.connect()
  // Put into a mail header as it is, the line break in this name would start a Bcc line of its
  // own.
  const given = { name: 'Karel\r\nBcc: vsichni@svete.cz', email: 'karel@statek.cz', message: 'Nejde to' }
  expect(await visitor.call('Orv_SupportApi_SubmitRequest', given)).toBe(false)
  await mailed('Nejde to (tel.: , vyplnil: ')
  // Jana sends the same details, but as she is signed in, the mail and the record carry her own
  // address.
  await jana.call('Orv_SupportApi_SubmitRequest', given)
  await mailed('jana@farma.cz')
  expect(CustomerMessages.find().map(({ email, user_id }) => [email, user_id])).toEqual([
    ['karel@statek.cz', undefined],
    ['jana@farma.cz', jana.userId],
  ])
  // A text that is no mail address is refused before a message is kept.
  await expect(visitor.call('Orv_SupportApi_SubmitRequest', { email: 'karel' })).rejects.toMatchObject({ error: 501 })
})

test('a device under complaint goes from the customer to the service and back', async () => {
  const sales = await server.person('obchod@orvana.example', { roles: { __global_roles__: ['sales'] } })
  const service = Users.insert({
    emails: [{ address: 'servis@orvana.example', verified: true }],
    createdAt: new Date(),
  })
  // From here on userIsService holds for this user, which makes a hand-over to him change the
  // state.
  settings.serviceStaff.push(service)
  const call = (name: string, given: object) => sales.call(`Orvana_Admin_Complaints_${name}`, given)
  // Takes the only complaint there is and reads it anew each time, as every step changes it.
  const now = () => Complaints.findOne()!

  const items = [{ code: '0011aabbccdd' }]
  const complaint = { from_user_id: jana.userId, to_user_id: sales.userId, items, complaint_reason: 'Nesvítí' }
  // Jana lacks the sales role: she gets no answer and no error, and nothing is stored.
  expect(await jana.call('Orvana_Admin_Complaints_Submit', complaint)).toBeUndefined()
  expect(Complaints.find().count()).toBe(0)

  await call('Submit', complaint)
  const { _id, complaint_id } = now()
  // R, six digits for the date, and 001, as this is the first complaint the server has numbered.
  expect(complaint_id).toMatch(/^R\d{6}001$/)
  // No poll is needed, because the answer to this call waits until the mail has been handed over.
  expect(lastMail()).toContain(`To: jana@farma.cz\nSubject: Reklamace ${complaint_id}`)
  // The devices are still with the salesman, and only the service can dispatch them.
  await expect(call('DispatchCompaint', { _id, returnType: 'pickUp' })).rejects.toMatchObject({ error: 'unableToMove' })

  await call('AppendInternalProductMove', { _id, from_user_id: sales.userId, to_user_id: service })
  expect(now().state).toBe('service')
  // Months count from zero, so 2 is March and the mail says 5.3.2026.
  const said = { messageToCustomer: 'Vyměněna <b>baterie</b>', expectedDeliveryDate: new Date(2026, 2, 5) }
  await call('DispatchCompaint', { _id, returnType: 'salesman', salesmanId: sales.userId, ...said })
  // The salesman gets a copy with the same text after the customer, so this holds for either mail.
  expect(lastMail()).toContain('Doručí vám je obchodník obchod@orvana.example, pravděpodobně do 5.3.2026.')
  await call('ReturnComplaint', { _id, to_user_id: jana.userId })
  expect(now().state).toBe('done')
  // One pair for each step: submitted, passed to the service, dispatched, returned. The last two
  // were sent without a from_user_id, which came from the holder before them.
  expect(now().product_moves!.map(move => [move.from_user_id, move.to_user_id])).toEqual([
    [jana.userId, sales.userId],
    [sales.userId, service],
    [service, sales.userId],
    [sales.userId, jana.userId],
  ])
  // The finished complaint is left out, since the call does not ask for done ones.
  expect(await call('GetComplaints', {})).toEqual([])

  // The preview takes the complaint as the caller gives it and puts a placeholder where the number
  // would stand.
  const preview = await call('EmailPreview', { returnType: 'shipping', carrier: 'kurýr', ...said, complaint: now() })
  const { emailBody, subject } = preview as { emailBody: string; subject: string }
  expect(subject).toBe('Reklamace <číslo reklamace>')
  // The subject comes back as plain text, but inside the HTML the placeholder's bracket and the
  // customer message's <b> must be escaped.
  expect(emailBody).not.toMatch(/<číslo|<b>/)
  expect(emailBody).toContain('Doručí vám je kurýr, pravděpodobně do 5.3.2026.')
})
