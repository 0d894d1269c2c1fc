/*
 * Runs the account methods against a live test server and checks who may see, change, enter,
 * invite or leave whom. One server and four signed-in clients serve all the tests, which run in
 * order and share their data: roles, names and rates that one test leaves behind are there for the
 * next. Most steps call a method through a client and then read Users or Companies directly, to
 * see what was really stored and not only what was answered. Tests that change shared settings put
 * them back before they end.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Users } from '../../platform/data.ts'
import { setPasswordMail, settings, unseal } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Companies } from '../data/companies.ts'
import { endingBefore, type HourlyPrice, HourlyPrices } from '../data/hourlyPrices.ts'
import './index.ts'
import '../../eagri/server/index.ts'
import '../../people/server/publicKeys.ts'

let server: Awaited<ReturnType<typeof testServer>>
let farm: string
/** Administrator, holder of "user_roles.edit", a worker, and the owner of another farm. */
let jana: Client, vera: Client, petr: Client, karel: Client

beforeAll(async () => {
  server = await testServer()
  // Without a second argument a person comes with a farm of his own, so jana and karel are on two
  // different farms. The farm's id has to be read before `into` can be used, since roles are keyed
  // by it.
  jana = await server.person('jana@farma.cz')
  farm = Users.findOne(jana.userId)!.companyId!
  const into = (...roles: string[]) => ({ companyId: farm, companyOwnerId: jana.userId, roles: { [farm]: roles } })
  vera = await server.person('vera@farma.cz', into('user_roles.edit'))
  petr = await server.person('petr@farma.cz', into('companyUser', 'business_economy.view'))
  karel = await server.person('karel@statek.cz')
})
afterAll(() => server.close())

/**
 * Compared with toMatchObject, so only the code counts here; a reason beside it is checked where
 * it matters.
 */
const refused = { error: 601 }
interface Invited {
  userId: string
  isMailed: boolean
  isLaidAside?: boolean
}
/**
 * Resolves to the state that holds afterwards: false once a right is taken, true once it is given.
 */
const setRole = (by: Client, of: Client, roleName: string, state: boolean) =>
  by.call('Orvana_Roles_SetRole', { userId: of.userId, roleName, state })

test('a right that is taken leaves the open page of who held it at once', async () => {
  await jana.call('Orvana_Users_SaveHourlyPrice', {
    user_id: jana.userId,
    price: 250,
    valid_from: new Date('2026-01-01'),
    valid_to: new Date('2026-12-31'),
  })
  const during = (from: string, to: string) =>
    jana.call('Orvana_Users_GetHourlyPricesByDate', { dateFrom: new Date(from), dateTo: new Date(to) })
  expect(await during('2026-03-01', '2026-03-31')).toHaveLength(1)
  // A rate counts as soon as the two periods touch: 15 to 31 December is covered, though the rest
  // of the asked period is not. The next period starts on 2 January, after the rate has ended, and
  // finds nothing.
  expect(await during('2026-12-15', '2027-01-15')).toHaveLength(1)
  expect(await during('2027-01-02', '2027-01-10')).toHaveLength(0)
  await petr.follow('Orvana_Users_AllHourlyPrices')
  expect(petr.all('Orvana.Users.HourlyPrices')).toMatchObject([{ price: 250 }])

  expect(await setRole(jana, petr, 'business_economy.view', false)).toBe(false)
  // petr doesn't subscribe again. The rows have to vanish from the subscription that he already
  // has, and come back to the same one when the right is returned below.
  await petr.until(() => petr.all('Orvana.Users.HourlyPrices').length === 0)
  await expect(petr.call('Orvana_Users_GetHourlyPrices', { user_id: jana.userId })).rejects.toMatchObject(refused)
  // His own rates he may ask for without the right; he merely has none.
  expect(await petr.call('Orvana_Users_GetHourlyPrices', { user_id: petr.userId })).toEqual([])

  // vera is no administrator; "user_roles.edit" is enough to give an ordinary right.
  expect(await setRole(vera, petr, 'business_economy.view', true)).toBe(true)
  await petr.until(() => petr.all('Orvana.Users.HourlyPrices').length === 1)
})

test('nobody gives himself or others more than he may', async () => {
  // Each refusal has its own cause: petr may give no rights at all, vera may give rights but can't
  // make an administrator or touch one, and karel belongs to another farm.
  await expect(setRole(petr, petr, 'fields.edit', true)).rejects.toMatchObject(refused)
  await expect(setRole(petr, petr, 'companyAdmin', true)).rejects.toMatchObject(refused)
  await expect(setRole(vera, vera, 'companyAdmin', true)).rejects.toMatchObject(refused)
  await expect(setRole(vera, jana, 'fields.edit', false)).rejects.toMatchObject(refused)
  await expect(setRole(karel, petr, 'fields.edit', true)).rejects.toMatchObject(refused)
  // These two end with 400 and not 601, because jana does have the right to set roles. The first
  // role is not one that a farm gives, and the second call would leave the farm without an
  // administrator.
  await expect(setRole(jana, petr, 'admins', true)).rejects.toMatchObject({ error: 400 })
  await expect(setRole(jana, jana, 'companyAdmin', false)).rejects.toMatchObject({ error: 400 })
  // A reminder is the exception: petr switches it on for himself, although he was just refused
  // "fields.edit".
  expect(await setRole(petr, petr, 'machines_inspection_notification.view', true)).toBe(true)

  // a template says nothing of administrators and of reminders
  const roles = ['companyAdmin', 'notes.view', 'machine.without_machine']
  // The list replaces the rights but not quite everything. "business_economy.view" goes because
  // the template lacks it, "companyUser" and the reminder stay although it lacks them too, and
  // "companyAdmin" is left out although it is asked for.
  await jana.call('Orvana_Roles_SetRoles', { userId: petr.userId, roles })
  expect(Users.findOne(petr.userId)!.roles![farm]).toEqual([
    'companyUser',
    'machines_inspection_notification.view',
    'notes.view',
    'machine.without_machine',
  ])
})

test('an administrator enters the account of a colleague and gets back; the colleague gets nowhere', async () => {
  // Only hands out a token. The caller's own connection stays in his own account until some
  // connection logs in with it.
  const enter = (by: Client, id: string | undefined) =>
    by.call<{ token: string; userId: string }>('Orvana_User_SwitchUser', id)
  await expect(enter(petr, jana.userId)).rejects.toMatchObject(refused)
  await expect(enter(jana, karel.userId)).rejects.toMatchObject(refused)

  // A connection of its own, so that jana's and petr's clients keep their accounts for the
  // comparisons below.
  const device = await server.connect()
  await device.call('login', { resume: (await enter(jana, petr.userId)).token })
  expect(await device.call('Orvana_User_Me')).toMatchObject({ _id: petr.userId })
  // the way back belongs to that login, not to the account
  await expect(enter(petr, jana.userId)).rejects.toMatchObject(refused)
  await expect(enter(device, karel.userId)).rejects.toMatchObject(refused)

  // The way back outlasts a second step: the device goes from petr to vera, and from there still
  // reaches jana, who is an administrator.
  await device.call('login', { resume: (await enter(device, vera.userId)).token })
  await device.call('login', { resume: (await enter(device, jana.userId)).token })
  expect(await device.call('Orvana_User_Me')).toMatchObject({ _id: jana.userId })
})

test('a login in another account ends with the right or the login that it came from', async () => {
  // The promise is set up before anything is taken away, so a connection that closes at once is
  // not missed.
  const enter = async (by: Client, id: string | undefined) => {
    const device = await server.connect()
    const { token } = await by.call<{ token: string }>('Orvana_User_SwitchUser', id)
    await device.call('login', { resume: token })
    return { token, closed: new Promise(resolve => device.socket.on('close', resolve)) }
  }
  // A closed connection alone proves little, since a browser would simply connect again. The token
  // itself must be refused too.
  const mustSignIn = async (token: string) => {
    const device = await server.connect()
    await expect(device.call('login', { resume: token })).rejects.toMatchObject({ error: 403 })
  }
  const adam = await server.person('adam@farma.cz', { companyId: farm, roles: { [farm]: ['companyAdmin'] } })
  const before = await enter(adam, petr.userId)
  // A second device of adam's own, signed in by password. Changing the password must end it
  // together with the entered account, while the connection that made the change stays signed in.
  const other = await server.connect()
  await other.signIn('adam@farma.cz', 'jaro-na-poli')
  const left = new Promise(resolve => other.socket.on('close', resolve))
  await adam.call('changePassword', 'jaro-na-poli', 'podzim-na-poli')
  await Promise.all([before.closed, left])
  await mustSignIn(before.token)
  expect(await adam.call('Orvana_User_Me')).toMatchObject({ _id: adam.userId })

  // This time the password stays and only the right goes. The login in petr's account rested on
  // that right and ends with it.
  const during = await enter(adam, petr.userId)
  await setRole(jana, adam, 'companyAdmin', false)
  await during.closed
  await mustSignIn(during.token)
  // adam has to go again, because a later test counts the people of this farm.
  await jana.call('Orvana_Users_DeleteUserInCompany', { _id: adam.userId })
})

test('connected systems: the password stays here, and colleagues learn only that there is one', async () => {
  const evotech = { enabled: true, branch_id: '12', name: 'farma', password: 'nafta', petrol_station_id: '3' }
  // Reads the document anew each time, so it shows what the last call has stored.
  const stored = () => Companies.findOne(farm)!.profile!.integrations!
  await jana.call('Orvana_User_SaveCompanyIntegrations', { integrations: { evotech } })
  expect(stored().evotech!.password).not.toContain('nafta')

  const seen = await jana.call<ReturnType<typeof Companies.findOne>>('Orvana_User_GetMyCompany')
  const { integrations } = seen!.profile!
  // Neither the password nor its sealed form goes out, not even to the administrator who typed it
  // in.
  expect(JSON.stringify(integrations)).not.toMatch(/nafta|sealed/)
  await jana.call('Orvana_PublicApi_EnableOrCreate')
  const myocto = { enabled: true }
  // The integrations go back just as jana got them, without the password. Saving them must keep
  // the stored one and not blank it, which the unsealing below proves.
  await jana.call('Orvana_User_SaveCompanyIntegrations', { integrations: { ...integrations, myocto } })
  expect(unseal(stored().evotech!.password!)).toBe('nafta')
  // Saves another part of the profile, to see below that the integrations outlive it.
  await jana.call('Orvana_User_SaveCompanyProfile', { profile: { view_settings: { wide: true } } })

  expect(await petr.call('Orvana_User_GetMyCompany')).toMatchObject({
    profile: {
      integrations: { evotech: { enabled: true }, myocto: { enabled: true } },
      view_settings: { wide: true },
    },
  })
  // The closing quote matters: it matches the value "farma", which is the name stored for evotech,
  // but not an address that ends in farma.cz.
  expect(JSON.stringify(await petr.call('Orvana_User_GetMyCompany'))).not.toContain('farma"')
  await expect(petr.call('Orvana_User_SaveCompanyIntegrations', { integrations: {} })).rejects.toMatchObject(refused)
})

test('people: what is saved of a colleague, and what is not', async () => {
  // The capitals are deliberate; the address is expected in lower case below.
  const person = { emails: [{ address: 'Eva@Farma.cz', verified: false }], profile: { name: 'Eva', role_id: 'r1' } }
  const _id = await jana.call<string>('Orvana_Users_CreateOrUpdateUserInCompany', person)
  // Written past the methods, as a field that the saved form doesn't send. It has to survive the
  // save.
  Users.update(_id, { $set: { 'profile.homepage': { path: '/pole/' } } })
  // screens send back the whole document as they got it
  const found = (await jana.call<Record<string, unknown>[]>('Orvana_Users_InCompany', false)).find(u => u._id === _id)!
  // Rights and farm are changed in what is sent back, and neither may be taken over. The profile
  // comes without `role_id`, which clears it, and without `homepage`, which doesn't.
  const changed = { ...found, roles: { [farm]: ['companyAdmin'] }, companyId: 'x', profile: { name: 'Eva Malá' } }
  await jana.call('Orvana_Users_CreateOrUpdateUserInCompany', changed)
  expect(Users.findOne(_id)).toMatchObject({
    companyId: farm,
    roles: { [farm]: ['companyUser'] },
    profile: { name: 'Eva Malá', homepage: { path: '/pole/' } },
    emails: [{ address: 'eva@farma.cz' }],
  })
  expect(Users.findOne(_id)!.profile).not.toHaveProperty('role_id')

  // whoever looks after machines adds people, but takes over nobody's account
  await setRole(jana, petr, 'machines.edit', true)
  const takeOver = { _id: vera.userId, emails: [{ address: 'petr2@farma.cz' }] }
  await expect(petr.call('Orvana_Users_CreateOrUpdateUserInCompany', takeOver)).rejects.toMatchObject(refused)
  // petr may remove people, so this is no 601; the farm's owner just can't be removed.
  await expect(petr.call('Orvana_Users_DeleteUserInCompany', { _id: jana.userId })).rejects.toMatchObject({
    error: 400,
  })
  // rights in the whole service are not the farm's to take over
  const staff = { companyId: farm, roles: { __global_roles__: ['admins'] } }
  const { userId } = await server.person('obchod@orvana.cz', staff)
  const takeStaff = { _id: userId, emails: [{ address: 'jana2@farma.cz' }] }
  await expect(jana.call('Orvana_Users_CreateOrUpdateUserInCompany', takeStaff)).rejects.toMatchObject(refused)
  // Removing such a person from the farm is still allowed; only changing his address was refused.
  await jana.call('Orvana_Users_DeleteUserInCompany', { _id: userId })
  await petr.call('Orvana_Users_DeleteUserInCompany', { _id })
  // jana, vera and petr are left. The count holds only as long as earlier tests remove whoever
  // they add.
  expect(await jana.call('Orvana_Users_InCompany', true)).toHaveLength(3)
})

test('who edits a colleague stores what he has changed, and is asked where somebody else was quicker', async () => {
  const person = { _id: petr.userId, emails: [{ address: 'petr@farma.cz' }], profile: { name: 'Petr Skála' } }
  // `before` carries the values that the form started from. It tells the server which fields were
  // changed and lets it notice that somebody else has stored another value since.
  const save = (changed: object) => jana.call('Orvana_Users_CreateOrUpdateUserInCompany', { ...person, ...changed })
  Users.update(petr.userId, { $set: { note: 'řidičák na traktor', 'profile.role_id': 'r1', 'profile.name': 'Petr' } })

  // the form still holds an address that he has had
  await save({ emails: [{ address: 'p.skala@farma.cz' }], before: { 'profile.name': 'Petr' } })
  expect(Users.findOne(petr.userId)).toMatchObject({
    emails: [{ address: 'petr@farma.cz' }],
    note: 'řidičák na traktor',
    profile: { name: 'Petr Skála', role_id: 'r1' },
  })
  // The form started from "Petr", but the save above has already stored "Petr Skála". The call is
  // turned down and hands over the present value, so the person can decide.
  await expect(save({ profile: { name: 'P. Skála' }, before: { 'profile.name': 'Petr' } })).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
    details: { now: { 'profile.name': 'Petr Skála' } },
  })
  // a conflict tells nothing that no form shows
  Users.update(petr.userId, { $set: { 'profile.cuzk.password': 'tajné' } })
  // The stored value differs from "x", which for an ordinary field would be a conflict. Here the
  // call goes through, since an error would confirm that the guess was wrong or show the value
  // itself.
  await save({ before: { 'profile.cuzk.password': 'x' } })
})

test('an invitation brings a colleague his rights and the way in, or nothing of it at all', async () => {
  // Takes the place of the function that sends password mails, so calls can be counted and
  // failures staged.
  const mailed = vi.fn()
  setPasswordMail(mailed)
  const invite = (by: Client, address: string, roles: string[], sendsMail = true) =>
    by.call<Invited>('Orvana_Users_Invite', { person: { emails: [{ address }] }, roles, sendsMail })
  const { userId: ota, ...mail } = await invite(jana, 'ota@farma.cz', ['fields.view', 'companyAdmin'])
  // this server has no way to send mails
  expect(mail).toEqual({ isMailed: false, isLaidAside: true })
  // "companyAdmin" was asked for and is missing: an invitation gives ordinary rights only, and
  // "companyUser" comes by itself.
  expect(Users.findOne(ota)!.roles![farm]).toEqual(['companyUser', 'fields.view'])
  expect(mailed).toHaveBeenCalledExactlyOnceWith('ota@farma.cz', expect.any(String), 'invited', ota)
  await invite(jana, 'bez-mobilu@farma.cz', [], false)
  expect(mailed).toHaveBeenCalledOnce()

  // told at the field of the form
  const taken = { details: [{ name: 'emails.0.address' }] }
  // Karel has this address on another farm. The differing capitals don't hide that, and the error
  // names the field so that the form can show it there.
  await expect(invite(jana, 'Karel@Statek.cz', [])).rejects.toMatchObject(taken)
  const here = { details: [{ message: 'accounts.people.alreadyHere' }] }
  await expect(invite(jana, 'Ota@Farma.cz', [])).rejects.toMatchObject(here)
  const renamed = { _id: ota, emails: [{ address: 'karel@statek.cz' }] }
  await expect(jana.call('Orvana_Users_CreateOrUpdateUserInCompany', renamed)).rejects.toMatchObject(taken)

  // who looks after machines adds people, their rights are given by others
  await setRole(jana, petr, 'machines.edit', true)
  await expect(invite(petr, 'iva@farma.cz', ['fields.edit'])).rejects.toMatchObject(refused)
  // The refusal must come before the account is created, otherwise the address would be taken by
  // somebody without rights.
  expect(Users.findOne({ 'emails.address': 'iva@farma.cz' })).toBeUndefined()
  await invite(petr, 'iva@farma.cz', [])

  // he is there, and whoever invited him learns that no mail has left
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // From here on sending fails. The invitation still succeeds and says isMailed: false, whereas
  // sending the link again is an error, because the mail is all that was asked for.
  mailed.mockRejectedValue(new Error('connect ECONNREFUSED 127.0.0.1:1'))
  const eva = await invite(jana, 'hana@farma.cz', [])
  expect(eva).toEqual({ userId: expect.any(String) as string, isMailed: false })
  const again = () => jana.call('Orvana_User_SendEnrollmentEmail', eva.userId)
  await expect(again()).rejects.toMatchObject({ reason: 'accounts.people.notMailed' })
  mailed.mockResolvedValue(undefined)
  // The sender works again, but without an SMTP url nothing counts as mailed.
  expect(await again()).toBe(false)
  settings.smtpUrl = 'smtp://127.0.0.1:1'
  // anybody may sign up, with any address: a few leave, a flood doesn't
  const flood: unknown[] = []
  // One after another, so the order is certain: the invitations 0 to 9 are mailed, 10 and 11 are
  // not. All twelve people are created either way.
  for (let i = 0; i < 12; i++) flood.push((await invite(jana, `brigadnik${i}@farma.cz`, [])).isMailed)
  expect(flood).toEqual(Array.from({ length: 12 }, (_, i) => i < 10))
  // Once the inviter has proved her own address, a mail goes out although the ten are used up. The
  // url is reset in `finally`, so a failure here doesn't carry over into the next tests.
  Users.update(jana.userId, { $set: { 'emails.0.verified': true } })
  expect(await again().finally(() => (settings.smtpUrl = ''))).toBe(true)
})

test('whoever comes back for another season is the same person, with new rights', async () => {
  const person = { emails: [{ address: 'brigada@farma.cz' }], profile: { name: 'Jiří Brigádník', role_id: 'r1' } }
  const invite = (by: Client, roles: string[], given: object = person) =>
    by.call<Invited>('Orvana_Users_Invite', { person: given, roles, sendsMail: false })
  const { userId } = await invite(jana, ['fields.view', 'stores.edit'])
  // Makes him somebody who has signed in and proved his address, which an invitation alone
  // doesn't.
  Users.update(userId, { $set: { lastLoginAt: new Date(), 'emails.0.verified': true } })
  await jana.call('Orvana_Users_DeleteUserInCompany', { _id: userId })
  // another farm takes in somebody else, and lets him go again
  const elsewhere = await invite(karel, [])
  expect(elsewhere.userId).not.toBe(userId)
  await karel.call('Orvana_Users_DeleteUserInCompany', { _id: elsewhere.userId })

  const emails = [{ address: 'Brigada@farma.cz' }]
  // Written differently on purpose: a capital in the address, and a name without its capitals and
  // one accent. He must be recognised all the same.
  const again = { emails, note: 'od května', profile: { name: 'jiří brigadnik' } }
  expect(await invite(jana, ['map.view'], again)).toMatchObject({ userId })
  const back = Users.findOne(userId)!
  // He starts over as somebody invited: no longer deleted, and not yet signed in.
  for (const gone of ['deleted', 'lastLoginAt']) expect(back).not.toHaveProperty(gone)
  // The new rights replace the old ones; "fields.view" and "stores.edit" from last season don't
  // come back. Neither does the old `role_id`, as the profile shows.
  expect(back).toMatchObject({ roles: { [farm]: ['companyUser', 'map.view'] }, note: 'od května' })
  expect(back.profile).toEqual({ name: 'jiří brigadnik' })
  // Now that he is here again, a second invitation is an error as for any colleague.
  await expect(invite(jana, [])).rejects.toMatchObject({ details: [{ name: 'emails.0.address' }] })
  // what he kept here from before is no more open to others than it was
  await setRole(jana, petr, 'machines.edit', true)
  const readdressed = { _id: userId, emails: [{ address: 'petr3@farma.cz' }] }
  await expect(petr.call('Orvana_Users_CreateOrUpdateUserInCompany', readdressed)).rejects.toMatchObject(refused)
  await jana.call('Orvana_Users_DeleteUserInCompany', { _id: userId })

  // the work that he did still names him
  await petr.follow('Orvana_Users_CompanyAll')
  const named = petr.all('users').find(({ _id }) => _id === userId)
  expect(named).toMatchObject({ profile: { name: 'jiří brigadnik' }, deleted: expect.any(Date) as Date })
})

test('what is kept of people is for those who look after them, and an administrator’s for administrators', async () => {
  const pavel = await server.person('pavel@farma.cz', { companyId: farm, roles: { [farm]: ['fields.view'] } })
  Users.update(vera.userId, { $set: { 'profile.custom_attributes': { wage: 'měsíční' } } })
  // Searches the whole answer as text, so the wage would be found wherever in the document it
  // turned up.
  const seen = async (by: Client) => JSON.stringify(await by.call('Orvana_Users_InCompany', true)).includes('měsíční')
  expect([await seen(jana), await seen(pavel)]).toEqual([true, false])

  await setRole(jana, pavel, 'machines.edit', true)
  // `before` matches the name that jana really has, so the refusal comes from the missing right
  // and not from a conflict.
  const rename = { _id: jana.userId, profile: { name: 'Šéfová' }, before: { 'profile.name': 'jana' } }
  await expect(pavel.call('Orvana_Users_CreateOrUpdateUserInCompany', rename)).rejects.toMatchObject(refused)

  // who looks after people but not after their wages doesn't set by what he is paid himself
  await setRole(jana, pavel, 'machines.edit', false)
  await setRole(jana, pavel, 'real_estate.edit', true)
  const paid = { _id: pavel.userId, note: 'má klíče', profile: { custom_attributes: { wage: 'denní' } } }
  // The call succeeds: the note is stored, and the wage is dropped without an error.
  await pavel.call('Orvana_Users_CreateOrUpdateUserInCompany', paid)
  expect(await seen(pavel)).toBe(false)
  expect(Users.findOne(pavel.userId)).toMatchObject({ note: 'má klíče' })
  expect(Users.findOne(pavel.userId)!.profile?.custom_attributes).toBeUndefined()
  await jana.call('Orvana_Users_DeleteUserInCompany', { _id: pavel.userId })
})

test('nobody gets into an account by taking its rights away first', async () => {
  const mailed = vi.fn()
  setPasswordMail(mailed)
  // A single right, so that taking it leaves an account that looks harmless to take over.
  const iva = await server.person('ida@farma.cz', { companyId: farm, roles: { [farm]: ['fields.view'] } })
  await setRole(jana, vera, 'machines.edit', true)
  const readdress = (by: Client, _id: string | undefined, address: string) =>
    by.call('Orvana_Users_CreateOrUpdateUserInCompany', { _id, emails: [{ address }] })
  await setRole(vera, iva, 'fields.view', false)
  await expect(readdress(vera, iva.userId, 'vera2@farma.cz')).rejects.toMatchObject(refused)

  // nor by a new invitation that goes elsewhere
  const invitation = { person: { emails: [{ address: 'jiri@frama.cz' }] }, roles: ['fields.view'], sendsMail: false }
  // vera has made this account herself and still can't send it elsewhere, because somebody holding
  // rights that she gave could then be replaced by her.
  const { userId: jiri } = await vera.call<Invited>('Orvana_Users_Invite', invitation)
  await expect(readdress(vera, jiri, 'vera2@farma.cz')).rejects.toMatchObject(refused)
  await readdress(jana, jiri, 'jiri@farma.cz')
  await vera.call('Orvana_User_SendEnrollmentEmail', jiri)
  // The arguments are address, token, reason and account, so the second one is what the link would
  // carry.
  const [, token] = mailed.mock.lastCall as string[]
  const elsewhere = await server.connect()
  expect(await elsewhere.call('addressOfLink', token)).toBe('jiri@farma.cz')
  const stranger = await elsewhere.call<{ token: string }>('resetPassword', token, 'jaro-na-poli')
  // A link works once: after the password is set, the token leads to no address.
  expect(await elsewhere.call('addressOfLink', token)).toBeUndefined()
  expect(Users.findOne(jiri)).toMatchObject({ lastLoginAt: expect.any(Date) as Date })
  await expect(readdress(vera, jiri, 'vera2@farma.cz')).rejects.toMatchObject(refused)

  // whoever has got in by a wrong address is out once it is put right, and its owner is sent a link
  // nor does a password that he sets at that very moment
  elsewhere.call('changePassword', 'jaro-na-poli', 'jaro-na-poli').catch(() => {})
  await readdress(jana, jiri, 'j.maly@farma.cz')
  expect(mailed.mock.lastCall).toMatchObject(['j.maly@farma.cz', expect.any(String), 'moved', jiri])
  // Both things the stranger holds are tried: the login from his reset, and the password he knows
  // together with the corrected address.
  const ways = [{ resume: stranger.token }, { user: { email: 'j.maly@farma.cz' }, password: 'jaro-na-poli' }]
  for (const way of ways)
    await expect((await server.connect()).call('login', way)).rejects.toMatchObject({ error: 403 })
  await expect(readdress(vera, jiri, 'vera2@farma.cz')).rejects.toMatchObject(refused)
})

test('a farm keeps an administrator who can sign in', async () => {
  const invitation = { person: { emails: [{ address: 'spravce@farma.cz' }] }, roles: [], sendsMail: false }
  const { userId: _id } = await jana.call<Invited>('Orvana_Users_Invite', invitation)
  // Has to be a separate call, since an invitation doesn't make anybody an administrator.
  await jana.call('Orvana_Roles_SetRole', { userId: _id, roleName: 'companyAdmin', state: true })
  const giveUp = () => setRole(jana, jana, 'companyAdmin', false)
  // There are two administrators by now, but nobody has ever signed in to the new one's account,
  // so jana still counts as the last.
  await expect(giveUp()).rejects.toMatchObject({ reason: 'accounts.roles.lastAdministrator' })
  /** In the account that nobody has signed in to yet. */
  const inThere = async (by: Client) => {
    const device = await server.connect()
    const { token } = await by.call<{ token: string }>('Orvana_User_SwitchUser', _id)
    await device.call('login', { resume: token })
    // Tries to make the account look used. A sign-in recorded by somebody who entered from his own
    // account must not count.
    await device.call('Orvana_User_UpdateLastLogin')
    return device
  }
  const refusal = { reason: 'accounts.roles.lastAdministrator' }
  await expect(setRole(await inThere(jana), jana, 'companyAdmin', false)).rejects.toMatchObject(refusal)

  const adam = await server.person('adam2@farma.cz', { companyId: farm, roles: { [farm]: ['companyAdmin'] } })
  // adam2 has a password of his own, so now jana can step down. That leaves him as the one
  // administrator who can sign in.
  expect(await giveUp()).toBe(false)
  const entered = await inThere(adam)
  const remove = entered.call('Orvana_Users_DeleteUserInCompany', { _id: adam.userId })
  await expect(remove).rejects.toMatchObject(refusal)
  // A mistyped address would lock him out just as surely as removing him, so it gets the same
  // refusal.
  const misspelt = { _id: adam.userId, emails: [{ address: 'preklep@farma.cz' }] }
  const readdress = entered.call('Orvana_Users_CreateOrUpdateUserInCompany', misspelt)
  await expect(readdress).rejects.toMatchObject(refusal)
  // Puts the roles back, jana first: in the other order the farm would have had nobody, and the
  // later tests need her as administrator.
  await setRole(adam, jana, 'companyAdmin', true)
  expect(await setRole(jana, adam, 'companyAdmin', false)).toBe(false)
})

test('who may give no rights names no template for himself either', async () => {
  // petr still has "machines.edit", so he may save and invite people but give no rights. Both
  // calls go through and just leave the template out.
  const mine = { _id: petr.userId, profile: { name: 'Petr', role_id: 'agronomist' } }
  await petr.call('Orvana_Users_CreateOrUpdateUserInCompany', mine)
  const person = { emails: [{ address: 'novy@farma.cz' }], profile: { role_id: 'agronomist' } }
  const { userId: invited } = await petr.call<Invited>('Orvana_Users_Invite', { person, roles: [], sendsMail: false })
  // Checks only that the new value is not there, since petr was given another `role_id` in an
  // earlier test.
  for (const id of [petr.userId, invited]) expect(Users.findOne(id)!.profile?.['role_id']).not.toBe('agronomist')
})

test('a device that remembers accounts is told which of them open, and the way back', async () => {
  const ids = [jana, vera, petr, karel].map(({ userId }) => userId)
  // The asker's own account is not listed, nor is karel's, which belongs to another farm.
  expect(await jana.call('Orvana_Users_WaysIn', ids)).toEqual({ open: [vera.userId, petr.userId] })
  expect(await petr.call('Orvana_Users_WaysIn', ids)).toEqual({ open: [] })
  const { token } = await jana.call<{ token: string }>('Orvana_User_SwitchUser', petr.userId)
  const entered = await server.connect()
  await entered.call('login', { resume: token })
  // petr by himself has no way back; the same account entered from jana's login names her.
  expect(await entered.call('Orvana_Users_WaysIn', ids)).toMatchObject({ back: { _id: jana.userId, name: 'jana' } })
  // from there his address would change, and the password that somebody else may know would stay
  const readdressed = { _id: petr.userId, emails: [{ address: 'petr9@farma.cz' }] }
  await expect(entered.call('Orvana_Users_CreateOrUpdateUserInCompany', readdressed)).rejects.toMatchObject({
    ...refused,
    reason: 'accounts.people.addressFromOwn',
  })
  // alerts would go on to whoever has left the farm since
  const led = { ...refused, reason: 'accounts.people.remindedFromOwn' }
  await expect(entered.call('Orvana_User_SaveUserInfoMail', 'jana@jinde.cz')).rejects.toMatchObject(led)
  await expect(entered.call('Orvana_User_UpdateMe', { 'profile.phone': '603111222' })).rejects.toMatchObject(led)
  // His name may be changed from there; only where his reminders go is closed.
  await entered.call('Orvana_User_UpdateMe', { 'profile.name': 'Petr' })
})

test('whoever has come into a farm by mistake leaves it by himself, and his address is free', async () => {
  const worker = await server.person('omylem@farma.cz', { companyId: farm, roles: { [farm]: ['companyUser'] } })
  // The default is the password that people made by the test server sign in with.
  const leave = (by: Client, password = 'jaro-na-poli') => by.call('Orvana_Users_LeaveCompany', password)
  const { token } = await jana.call<{ token: string }>('Orvana_User_SwitchUser', worker.userId)
  const entered = await server.connect()
  await entered.call('login', { resume: token })
  // The password is right here, so what is refused is leaving on behalf of somebody whose account
  // one has merely entered.
  await expect(leave(entered)).rejects.toMatchObject(refused)
  await expect(leave(worker, 'podzim')).rejects.toMatchObject({ error: 403 })
  // jana's password is right as well, but the farm is hers and she stays.
  await expect(leave(jana)).rejects.toMatchObject({ reason: 'accounts.people.staysInCompany' })
  await leave(worker)
  const person = { emails: [{ address: 'omylem@farma.cz' }] }
  // Passes only if the address is free; while he was on the other farm this would have been
  // rejected as taken.
  await karel.call('Orvana_Users_Invite', { person, roles: [], sendsMail: false })
})

test('a new farm has the name of who founded it, and then that of his firm', async () => {
  const mine = () => Companies.findUserCompany(karel.userId)?.name
  expect(mine()).toBeTruthy()
  await karel.call('Orvana_User_SaveEagriAccount', { name: 'Statek Beneš', id: '76543218' })
  expect(mine()).toBe('Statek Beneš')
})

test('a user chooses a language that the program speaks; one that his browser brought long ago stays', async () => {
  const choose = (language: string) => karel.call('Orvana_User_UpdateMe', { 'profile.language': language })
  // Stored past the method, as a language that he never chose there.
  Users.direct.update(karel.userId, { $set: { 'profile.language': 'de-DE' } })
  // One is well formed but names no known language, the other is no language tag at all. Both must
  // end in the same readable error.
  for (const language of ['xx', 'c_s!!'])
    await expect(choose(language)).rejects.toMatchObject({ reason: 'accounts.languageUnknown' })
  // Saving something else goes through, although "de-DE" is still stored: the language is judged
  // only when it is sent.
  await karel.call('Orvana_User_UpdateMe', { 'profile.name': 'Karel' })
  for (const language of ['en', 'cs-CZ']) await choose(language)
  expect(Users.findOne(karel.userId)!.profile).toMatchObject({ name: 'Karel', language: 'cs-CZ' })
})

test('rates go on into a new year for all who still work here, once, and leave those that go on by themselves', async () => {
  const { companyId } = Users.findOne(karel.userId)!
  const into = { companyId: companyId!, roles: { [companyId!]: ['companyUser'] } }
  const [eva, left] = [await server.person('eva@statek.cz', into), await server.person('pryc@statek.cz', into)]
  const rate = (by: Client, price: number, from: string, to: string, activity_type?: string) =>
    karel.call('Orvana_Users_SaveHourlyPrice', {
      user_id: by.userId,
      price,
      valid_from: new Date(from),
      valid_to: new Date(to),
      ...(activity_type && { activity_type }),
    })
  // Runs to the end of 2031, so it needs no copy for that year.
  await rate(karel, 300, '2029-01-01', '2031-12-31')
  // Both of eva's general rates end with 2030. Only the one that started later goes on, so 200 is
  // carried and 180 is not.
  await rate(eva, 180, '2030-01-01', '2030-12-31')
  await rate(eva, 200, '2030-07-01', '2030-12-31')
  // Rates for an activity are carried separately: 250 goes on beside the general 200. The one for
  // tilling ended in March and is not extended.
  await rate(eva, 250, '2030-03-01', '2030-12-31', 'planting')
  await rate(eva, 90, '2030-01-01', '2030-03-31', 'tilling')
  await rate(left, 150, '2030-01-01', '2030-12-31')
  // Only marked as deleted, with the rate still there, so that carrying has to look at the person
  // and not just at the rates.
  Users.update(left.userId, { $set: { deleted: new Date() } })
  const carry = () => karel.call('Orvana_Users_CarryHourlyPrices', { year: 2031 })
  const [{ farmKindMegabytes }, insert] = [settings, vi.spyOn(HourlyPrices, 'insert')]
  // With no room allowed at all, the check has to refuse before the first insert. The old limit is
  // put back below, because settings are shared.
  settings.farmKindMegabytes = 0
  await expect(carry()).rejects.toMatchObject({ reason: 'common.farmKindFull' })
  // thousands would hold up everybody, only to be undone
  expect(insert).not.toHaveBeenCalled()
  settings.farmKindMegabytes = farmKindMegabytes
  insert.mockRestore()
  // Two rates are copied, eva's 200 and 250. The second run finds them already there and adds
  // nothing.
  expect([await carry(), await carry()]).toEqual([2, 0])
  const day = { dateFrom: new Date('2031-05-01'), dateTo: new Date('2031-05-01') }
  const rates = await karel.call<{ price: number }[]>('Orvana_Users_GetHourlyPricesByDate', day)
  // The 300 is karel's own long rate. Plain sort compares as text, which gives the right order
  // here because all the prices have three digits.
  expect(rates.map(({ price }) => price).sort()).toEqual([200, 250, 300])
})

test('of very many rates that end each is looked at a few times', () => {
  let looks = 0
  const ending = { valid_from: new Date('2030-01-01'), valid_to: new Date('2030-12-31') }
  const rates = Array.from({ length: 1000 }, (_, i) => ({
    ...ending,
    // Counts how often the user of a rate is read. Comparing every rate with every other would
    // take about a million reads for 1000 rates; the limit below allows fewer than ten for each.
    get user_id() {
      looks++
      return `${i}`
    },
  }))
  // Every rate has a user of its own, so none replaces another and all 1000 are returned.
  expect(endingBefore(2031, rates as HourlyPrice[])).toHaveLength(1000)
  expect(looks).toBeLessThan(10_000)
})
