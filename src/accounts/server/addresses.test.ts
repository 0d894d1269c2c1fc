/*
 * Three people of one farm, and some more made on the way, change addresses through the server's
 * real methods; the tests then read the stored user, the mails laid in the outbox folder and the
 * calls of the mocked password link. Server, folder and people are shared and never reset, so the
 * tests run in their order: later ones build on addresses, roles and mails that earlier ones have
 * left.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { CustomAttributes } from '../../definitions/data/customAttributes.ts'
import { addTexts, Users } from '../../platform/data.ts'
import { setPasswordMail, settings } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { NOT_MAILED } from '../data/colleagues.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import './index.ts'

/**
 * Nobody here is given a password explicitly, so this must be the one that server.person sets;
 * otherwise each change of one's own address would be refused.
 */
const PASSWORD = 'jaro-na-poli'
const folder = mkdtempSync(join(tmpdir(), 'addresses-'))
/**
 * Takes the place of the mail with a password link. The tests read its arguments by position: the
 * address first, the reason third, the user's id fourth.
 */
const link = vi.fn()
let server: Awaited<ReturnType<typeof testServer>>
let farm: string
/** The founder, an administrator whom she has invited, and who looks after the machines. */
let jana: Client, adam: Client, petr: Client

beforeAll(async () => {
  addTexts('cs', texts)
  settings.dataDir = folder
  setPasswordMail(link)
  server = await testServer()
  jana = await server.person('jana@farma.cz', { profile: { name: 'Jana Nová' } })
  // Jana comes without a company and gets one of her own, which makes her its founder; the other
  // two are put into it by its id.
  farm = Users.findOne(jana.userId)!.companyId!
  const colleague = (email: string, ...roles: string[]) =>
    server.person(email, { companyId: farm, companyOwnerId: jana.userId, roles: { [farm]: roles } })
  adam = await colleague('adam@farma.cz', 'companyAdmin')
  petr = await colleague('petr@farma.cz', 'machines.edit')
})
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

/**
 * The first client asks, the second is the one changed. No earlier values are sent along, so the
 * server takes the address as meant and doesn't look for changes made meanwhile.
 */
const change = (by: Client, of: Client, address: string, more: object = {}) =>
  by.call('Orvana_Users_CreateOrUpdateUserInCompany', { _id: of.userId, emails: [{ address }], ...more })
const addressOf = ({ userId }: Client) => Users.findOne(userId)!.emails![0]!.address
/** Without the wrapping of lines and letters that mails travel in. */
const unwrapped = (mail: string) =>
  Buffer.from(
    mail.replace(/=\r?\n/g, '').replace(/=([\dA-F]{2})/g, (_, code: string) => String.fromCharCode(parseInt(code, 16))),
    'latin1',
  ).toString()
/**
 * Read as latin1, each byte stays one character, so that unwrapped can put the bytes of Czech
 * letters together again as UTF-8.
 */
const mailsTo = (address: string) =>
  readdirSync(join(folder, 'outbox'))
    .filter(name => name.endsWith('.eml'))
    .map(name => unwrapped(readFileSync(join(folder, 'outbox', name), 'latin1')))
    .filter(mail => mail.includes(`To: ${address}\n`))

test('whoever comes upon an open page does not make the account his own by another address', async () => {
  // The refusal names the password field, where a form can show it; no password at all is refused
  // like a wrong one.
  const wrong = { error: 403, details: [{ name: 'password' }] }
  await expect(change(petr, petr, 'cizi@farma.cz', { note: 'nic' })).rejects.toMatchObject(wrong)
  // what else was typed waits for the right one
  expect(Users.findOne(petr.userId)).not.toHaveProperty('note')
  await change(petr, petr, 'Petr@farma.cz', { note: 'má klíče' })

  await change(petr, petr, 'p.skala@farma.cz', { password: PASSWORD })
  expect(addressOf(petr)).toBe('p.skala@farma.cz')
  // The mail leaves after the commit and the call doesn't wait for it, hence the polling. Exactly
  // one may be there: the change of capitals before must not have sent any.
  await expect.poll(() => mailsTo('petr@farma.cz')).toEqual([expect.stringMatching(/p\.skala@farma\.cz[^]*petr/)])
  await (await server.connect()).signIn('p.skala@farma.cz', PASSWORD)

  // Sent all at once, so that guesses can't slip past the limit side by side. Some must be refused
  // as wrong and some as too many; a single success would put false into the set.
  const guesses = Array.from({ length: 20 }, () => change(petr, petr, 'cizi@farma.cz', { password: 'podzim' }))
  const refusals = (await Promise.allSettled(guesses)).map(guess => guess.status === 'rejected' && guess.reason.error)
  expect(new Set(refusals)).toEqual(new Set([403, 429]))
  expect(addressOf(petr)).toBe('p.skala@farma.cz')
})

test('nobody takes the farm from its founder', async () => {
  const reason = 'accounts.people.addressByFounder'
  await expect(change(adam, jana, 'adam2@farma.cz')).rejects.toMatchObject({ error: 601, reason })
  await change(jana, jana, 'j.nova@farma.cz', { password: PASSWORD })
  expect(addressOf(jana)).toBe('j.nova@farma.cz')

  const take = (by: Client) =>
    by.call('Orvana_Roles_SetRole', { userId: jana.userId, roleName: 'companyAdmin', state: false })
  const founderStays = { error: 601, reason: 'accounts.roles.founderStays' }
  await expect(take(adam)).rejects.toMatchObject(founderStays)
  // Adam enters Jana's account by a token. The caller's id is then hers, yet the server still
  // knows through whom he came, and refuses him what she alone may do.
  const entered = await server.connect()
  const { token } = await adam.call<{ token: string }>('Orvana_User_SwitchUser', jana.userId)
  await entered.call('login', { resume: token })
  await expect(take(entered)).rejects.toMatchObject(founderStays)
  await expect(change(entered, jana, 'adam2@farma.cz')).rejects.toMatchObject({ error: 601, reason })
  // templates and columns of switches leave it as it is
  for (const [name, given] of [
    ['SetRoles', { roles: [] }],
    ['ChangeRoles', { granted: [], taken: ['fields.view'] }],
  ] as const)
    expect(await adam.call(`Orvana_Roles_${name}`, { userId: jana.userId, ...given })).toContain('companyAdmin')
  // Only Jana herself can lay the role down. Adam gives it back at once, because the last test has
  // her change him, an administrator, which takes an administrator.
  expect(await take(jana)).toBe(false)
  await adam.call('Orvana_Roles_SetRole', { userId: jana.userId, roleName: 'companyAdmin', state: true })
})

test('a colleague whose address others have changed reads what has become of his account', async () => {
  const tom = await server.person('tom@farma.cz', { companyId: farm, roles: { [farm]: [] } })
  Users.update(tom.userId, { $unset: { lastLoginAt: true } })
  // The mock is shared by all tests, so only the calls for Tom count.
  const told = () => link.mock.calls.filter(([, , , userId]) => userId === tom.userId).map(([to, , why]) => [to, why])
  await change(adam, tom, 'preklep@farma.cz')
  await expect.poll(() => mailsTo('tom@farma.cz')).toEqual([expect.stringMatching(/Dosavadní heslo už neplatí/)])
  // nor has he got in by the wrong one
  await change(adam, tom, 'tomas@farma.cz')
  // The second change finds him without password and last login. It still says 'moved' and not
  // 'invited', because the first one has stored hadPassword.
  expect(told()).toEqual([
    ['preklep@farma.cz', 'moved'],
    ['tomas@farma.cz', 'moved'],
  ])
  // his own change leaves his password as it is
  expect(mailsTo('petr@farma.cz')[0]).not.toContain('Dosavadní heslo')
})

test.each([
  ['has a password', {}, 'forgotten'],
  ['has lost it with his former address', { withoutPassword: true, lastLoginAt: new Date() }, 'moved'],
  ['has never been in', { withoutPassword: true }, 'invited'],
])('a link for who %s says so, whatever the button was called', async (_, state, why) => {
  // The number of users makes each address a new one, as every row adds a person.
  const { userId } = await server.person(`link${Users.find().count()}@farma.cz`, { companyId: farm })
  Users.update(userId, { $unset: { lastLoginAt: true } })
  Users.update(userId, { $set: state })
  for (const button of ['Enrollment', 'PasswordReset']) {
    await adam.call(`Orvana_User_Send${button}Email`, userId)
    expect(link.mock.lastCall).toMatchObject([expect.any(String), expect.any(String), why, userId])
  }
})

test.each([
  ['by himself, and it was the former address', 'self', 'eva0@farma.cz', undefined],
  ['by himself, and it is another', 'self', 'kancelar@farma.cz', 'kancelar@farma.cz'],
  ['by others, since whoever was in there may have set it', 'adam', 'cizi@jinde.cz', undefined],
])('where reminders go after an address is changed %s', async (_, by, info_email, wanted) => {
  // The table says eva0, which stands for her own address; it is replaced by this one below.
  const address = `eva${Users.find().count()}@farma.cz`
  const eva = await server.person(address, { companyId: farm, roles: { [farm]: ['machines.edit'] } })
  // The method stores nothing when the address is the one she signs in with, so the next line
  // writes the field directly to get that case too.
  await eva.call('Orvana_User_SaveUserInfoMail', info_email.replace('eva0@farma.cz', address))
  Users.update(eva.userId, { $set: { 'profile.info_email': info_email.replace('eva0@farma.cz', address) } })
  // Adam sends the password as well, but it is looked at only when somebody changes his own
  // address.
  await change(by === 'self' ? eva : adam, eva, `nova-${address}`, { password: PASSWORD })
  expect(Users.findOne(eva.userId)!.profile!.info_email).toBe(wanted)
})

test('reminders go wherever somebody signs in, unless he has chosen another address', async () => {
  const chosen = async (address: string) => {
    await adam.call('Orvana_User_SaveUserInfoMail', address)
    return Users.findOne(adam.userId)!.profile!.info_email
  }
  expect(await chosen('kancelar@farma.cz')).toBe('kancelar@farma.cz')
  // His own sign-in address is stored as no choice at all, so that reminders follow him when it
  // changes.
  expect(await chosen('adam@farma.cz')).toBeUndefined()
})

test('an administrator learns that the link to a new address has not left, and that all is stored', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Only the next link fails. The server turns that into NOT_MAILED after the change has been
  // committed, which is why the note and address stand.
  link.mockRejectedValueOnce(new Error('connect ECONNREFUSED 127.0.0.1:1'))
  // A link is sent only to somebody who has been in; without one there would be nothing to fail.
  Users.update(petr.userId, { $set: { lastLoginAt: new Date() } })
  await expect(change(adam, petr, 'skala@farma.cz', { note: 'traktor' })).rejects.toMatchObject({ error: NOT_MAILED })
  expect(Users.findOne(petr.userId)).toMatchObject({ note: 'traktor', emails: [{ address: 'skala@farma.cz' }] })
})

test('two who fill in different attributes of one person keep both', async () => {
  Users.update(adam.userId, { $set: { 'profile.custom_attributes': { wage: 'měsíční' } } })
  // Each call claims to have seen the wage alone, as a page would that was opened before the
  // others saved.
  const fill = (custom_attributes: object) =>
    jana.call('Orvana_Users_CreateOrUpdateUserInCompany', {
      _id: adam.userId,
      profile: { custom_attributes: { wage: 'měsíční', ...custom_attributes } },
      before: { 'profile.custom_attributes': { wage: 'měsíční' } },
    })
  await fill({ boots: '43' })
  // Boots are missing both from what was seen and from what is sent, so this call hasn't touched
  // them and the stored 43 stays.
  await fill({ number: '7' })
  expect(Users.findOne(adam.userId)!.profile!.custom_attributes).toEqual({ wage: 'měsíční', boots: '43', number: '7' })
  const whose = { user_id: jana.userId!, company_id: farm }
  // The refusal names the attribute as the farm calls it, so its definition must be there first.
  CustomAttributes.insert({ _id: 'boots', name: 'Velikost bot', type: 'text', context: ['user'], ...whose })
  // Seen was nothing, stored is 43, sent is 44: both sides have changed the same attribute, and
  // neither value may win silently.
  await expect(fill({ boots: '44' })).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
    details: {
      fields: ['profile.custom_attributes'],
      now: { 'profile.custom_attributes.boots': '43' },
      what: 'Velikost bot',
    },
  })
})
