/*
 * Checks how a farm's firms are saved, recognised, refused, removed and gathered, by calling the
 * methods as signed-in people against one test server. The tests share its database, so nearly all
 * of them create people of their own and start from an empty list; only the tests of numbers and
 * of lengths use the same person. Where a state can't be reached through the methods, such as data
 * from before a rule, it is written straight into the profile.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Client, testServer } from '../../../platform/testing.ts'
import type { SavedCompany } from '../../data/portal/companiesApi.ts'
import { Users } from '../../../platform/data.ts'
import '../../../accounts/server/index.ts'
import { gatherFirms } from './companies.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('firma@farma.cz')
})
afterAll(() => server.close())

/**
 * The name is the same each time, so the number alone decides whether a firm is added or an
 * earlier one is found again.
 */
const save = (id: string) => jana.call<SavedCompany>('Orvana_User_SaveEagriAccount', { name: 'Farma', id })

// The last of the eight digits is a check digit. For 00027006 the weights 8 down to 2 give 2·5 +
// 7·4 = 38, the remainder by 11 is 5, and 11 − 5 = 6 fits; 27016 would need a 4 at its end.
test.each([
  ['as the register has it', '27082440', '27082440'],
  ['without its zeros', '27006', '00027006'],
  ['with a digit mistyped', '27016', undefined],
  ['as people write it', '270 82 440', '27082440'],
  ['none', '', ''],
  ['a word', 'nevím', undefined],
  ['too long', '270824401', undefined],
])('the number of a firm, %s: %s', async (_, typed, stored) => {
  if (stored === undefined) return expect(save(typed)).rejects.toMatchObject({ error: 400 })
  const { savedCompanyId, companies } = await save(typed)
  // An empty number may be stored as '' or not at all; both count as none.
  expect(companies.find(({ _id }) => _id === savedCompanyId)!.id ?? '').toBe(stored)
})

// Neither entry has an `_id`, so isSameFirm() decides whether the second changes the first. Names
// must agree, then two numbers decide, then the subject, then the username. That is why 'jnaa' is
// mended to 'jana' under subject 1, while 'tata' with subjects 7001 and 7002 makes two firms. If
// only one side has an account or a number, they stay apart; with neither on both sides, name and
// details must all be equal.
test.each([
  ['without a number is entered twice', { name: 'Statek' }, { name: 'statek ' }, [['statek', undefined]]],
  [
    'without a number gets another login',
    { name: 'Statek', eagri: { username: 'jnaa', subjectId: '1' } },
    { name: 'Statek', eagri: { username: 'jana', subjectId: '1' } },
    [['Statek', 'jana']],
  ],
  [
    'with a number gets another login',
    { name: 'Statek', id: '27082440', eagri: { username: 'jnaa', subjectId: '1' } },
    { name: 'Statek', id: '27082440', eagri: { username: 'jana', subjectId: '1' } },
    [['Statek', 'jana']],
  ],
  [
    'gets another login in the guide, which knows no name',
    { name: 'Statek', eagri: { username: 'jnaa', subjectId: '1' } },
    { eagri: { username: 'jana', subjectId: '1' } },
    [['Statek', 'jana']],
  ],
  [
    'has its father’s name and an account of its own',
    { name: 'Petr Malý', eagri: { username: 'tata', subjectId: '7001' } },
    { name: 'Petr Malý', eagri: { username: 'syn7', subjectId: '7002' } },
    [
      ['Petr Malý', 'tata'],
      ['Petr Malý', 'syn7'],
    ],
  ],
  [
    'has its father’s name, and the father looks after both at the portal',
    { name: 'Petr Malý', eagri: { username: 'tata', subjectId: '7001' } },
    { name: 'Petr Malý', eagri: { username: 'tata', subjectId: '7002' } },
    [
      ['Petr Malý', 'tata'],
      ['Petr Malý', 'tata'],
    ],
  ],
  [
    'has its father’s name and nothing at the portal yet',
    { name: 'Petr Malý', eagri: { username: 'tata', subjectId: '7001' } },
    { name: 'Petr Malý' },
    [
      ['Petr Malý', 'tata'],
      ['Petr Malý', undefined],
    ],
  ],
  [
    'has its father’s name and lives elsewhere',
    { name: 'Petr Malý', street: 'Dolní 1' },
    { name: 'Petr Malý', street: 'Horní 2' },
    [
      ['Petr Malý', undefined],
      ['Petr Malý', undefined],
    ],
  ],
  [
    'has the name of another one, but a number of its own',
    { name: 'Statek', id: '27082440' },
    { name: 'Statek', id: '27006' },
    [
      ['Statek', undefined],
      ['Statek', undefined],
    ],
  ],
])('a firm that %s', async (what, first, again, listed) => {
  // Each case gets a person of its own, named after its title, so that no firm of another case is
  // in the list.
  const eva = await server.person(`${what.replace(/\W/g, '')}@farma.cz`)
  await eva.call('Orvana_User_SaveEagriAccount', first)
  const { companies } = await eva.call<SavedCompany>('Orvana_User_SaveEagriAccount', again)
  expect(companies.map(({ name, eagri }) => [name?.trim(), eagri?.username])).toEqual(listed)
})

test('a firm that is edited keeps its place, and a number belongs to one firm', async () => {
  const petr = await server.person('petr@farma.cz')
  const put = (firm: object) => petr.call<SavedCompany>('Orvana_User_SaveEagriAccount', firm)
  const { savedCompanyId } = await put({ name: 'AGRO s.r.o.', id: '27082440', eagri: { username: 'ptr' } })
  // The number is the firm's own and unchanged, so holderOf() doesn't look for another firm that
  // has it.
  const { companies } = await put({ _id: savedCompanyId, name: 'AGRO', id: '27082440', eagri: { username: 'petr' } })
  expect(companies).toMatchObject([{ _id: savedCompanyId, name: 'AGRO', eagri: { username: 'petr' } }])

  const taken = { error: 409, reason: 'eagri.portal.numberTaken' }
  // Names are compared before numbers: 'AGRO, s.r.o.' doesn't agree with the stored 'AGRO', so
  // this counts as a new firm and meets the number of the listed one.
  await expect(put({ name: 'AGRO, s.r.o.', id: '270 82 440' })).rejects.toMatchObject(taken)
  const other = await put({ name: 'Statek' })
  await expect(put({ _id: other.savedCompanyId, name: 'Statek', id: '27082440' })).rejects.toMatchObject(taken)
})

test('what is printed of a firm has a length, and one that was longer before can still be edited', async () => {
  const save = (firm: object) => jana.call<SavedCompany>('Orvana_User_SaveEagriAccount', firm)
  // One character more than the 500 that a printed line may have.
  const long = 'a'.repeat(501)
  for (const field of ['name', 'street', 'city'])
    await expect(save({ name: 'Dlouhá', [field]: long })).rejects.toMatchObject({ details: [{ name: field }] })
  // Note and web are not among the printed fields, so the limit doesn't hold for them.
  const { savedCompanyId: _id, companies } = await save({ name: 'Dlouhá', note: long, web: long })
  const former = companies.map(company => (company._id === _id ? { ...company, name: long } : company))
  // Written past the method, which would refuse such a name.
  Users.update(jana.userId, { $set: { 'profile.companies': former } })
  // Only fields that differ from the stored firm are measured: the long name is the same as
  // before, and the city is short.
  const edited = await save({ _id, name: long, city: 'Lhota' })
  expect(edited.companies.find(company => company._id === _id)).toMatchObject({ name: long, city: 'Lhota' })
  await save({ _id, name: 'Krátká' })
})

test('what one firm has no other one gets, and the main one stays', async () => {
  const karel = await server.person('karel@farma.cz')
  const put = (firm: object) => karel.call<SavedCompany>('Orvana_User_SaveEagriAccount', firm)
  const account = { username: 'karel', subjectId: '7' }
  // An unknown `_id` is accepted only while the list is empty. This first firm becomes the primary
  // one, and its username is enough to name it.
  const { savedCompanyId: main } = await put({ _id: 'first', eagri: account })
  const { savedCompanyId: other } = await put({ id: '27082440' })
  // A subject without a username is no full account yet, so it doesn't collide with that of the
  // main firm.
  await put({ _id: other, eagri: { subjectId: '7' } })
  // Accounts are compared trimmed and in small letters: ' KAREL' and '7 ' become 'karel 7'. The
  // username alone collides too, since it is joined with the subject '7' stored just before.
  // 'gone' is refused because the list is no longer empty.
  const refusals: [string, object][] = [
    ['common.notFound', { _id: 'gone', name: 'Dvůr' }],
    ['eagri.portal.accountTaken', { _id: other, eagri: { username: ' KAREL', subjectId: '7 ' } }],
    ['eagri.portal.accountTaken', { _id: other, eagri: { username: 'karel' } }],
    ['eagri.portal.numberTaken', { _id: main, id: '270 82 440' }],
    ['eagri.portal.nameless', { city: 'Lhota' }],
  ]
  for (const [reason, firm] of refusals) await expect(put(firm), reason).rejects.toMatchObject({ reason })
  await expect(karel.call('Orvana_User_DeleteCompany', { _id: main })).rejects.toMatchObject({
    reason: 'eagri.portal.primaryStays',
  })
  // numbers were stored as they were typed
  Users.update(karel.userId, { $set: { 'profile.companies.1.id': '123' } })
  // '123' equals what is stored, so registered() lets it through without checking it as a number.
  await put({ _id: other, id: '123', note: 'u lesa' })
  // Sending its own account again is no collision, as holderOf() first compares it with what the
  // firm had.
  const { companies } = await put({ _id: main, name: 'Dvůr', eagri: account })
  expect(companies).toMatchObject([
    { _id: 'first', name: 'Dvůr', eagri: account },
    { id: '123', note: 'u lesa' },
  ])
})

test('two windows change one firm: what differs stays, the same field is asked about, a stored key is kept', async () => {
  const ivan = await server.person('ivan@farma.cz')
  const put = (firm: object) => ivan.call<SavedCompany>('Orvana_User_SaveEagriAccount', firm)
  const began = { name: 'Dvůr', street: 'Dolní 1', note: 'u lesa', eagri: { username: 'ivan', password: 'klíč' } }
  const { savedCompanyId: _id } = await put(began)
  // `before` holds what the window showed when the editing began; it equals the stored street, so
  // the change goes through.
  await put({ _id, street: 'Horní 2', before: { street: 'Dolní 1' } })
  // This window sends only what it changed, so the new street survives. Null empties the note, and
  // the subject is added to the stored account without removing its username or key.
  const { companies } = await put({ _id, note: null, eagri: { subjectId: '7' }, before: { note: 'u lesa' } })
  expect(companies).toMatchObject([{ name: 'Dvůr', street: 'Horní 2', eagri: { username: 'ivan', subjectId: '7' } }])
  expect(companies[0]!.note ?? undefined).toBeUndefined()
  expect(companies[0]!.eagri!.password).toMatch(/^•+$/)

  // The window knew 'Dolní 1', 'Horní 2' is stored by now and 'Boční 3' is wanted: saving would
  // overwrite a change that its user hasn't seen.
  const late = { _id, street: 'Boční 3', before: { street: 'Dolní 1' } }
  await expect(put(late)).rejects.toMatchObject({ error: 'common.changedMeanwhile', details: { fields: ['street'] } })
  // Fields of the account are compared by their path, and the refusal carries the value stored
  // now, so that the user can choose.
  const login = { _id, eagri: { username: 'eva' }, before: { 'eagri.username': 'jana' } }
  await expect(put(login)).rejects.toMatchObject({ details: { now: { 'eagri.username': 'ivan' } } })
})

test('the firms of a farm are one for its founder and its administrators; others see what loading land needs, or nothing', async () => {
  const founder = await server.person('zakladatel@farma.cz')
  const farm = Users.findOne(founder.userId)!.companyId!
  // Roles are kept per farm, under its id.
  const into = (...roles: string[]) => ({ companyId: farm, companyOwnerId: founder.userId, roles: { [farm]: roles } })
  const partner = await server.person('spolecnik@farma.cz', into('companyAdmin'))
  const agronomist = await server.person('agronom@farma.cz', into('fields.edit'))
  const driver = await server.person('ridic@farma.cz', into('companyUser'))
  const firm = { name: 'Dvůr', accountNumber: '19-2000145399/0800', eagri: { username: 'dvur', password: 'klíč' } }
  const { savedCompanyId: _id } = await founder.call<SavedCompany>('Orvana_User_SaveEagriAccount', firm)
  await partner.call('Orvana_User_SaveEagriAccount', { _id, name: 'Dvůr Lhota', before: { name: 'Dvůr' } })
  await expect(driver.call('Orvana_User_SaveEagriAccount', { _id, name: 'Můj' })).rejects.toMatchObject({ error: 601 })

  // The firms stand in the founder's profile, so everybody's view is read from the founder's
  // document among the users that the subscription has sent.
  const seen = async (by: Client) => {
    await by.follow('Orvana_Companies_UserCompany')
    return by.all('users').find(user => user._id === founder.userId)?.profile
  }
  const account = { username: 'dvur', password: '••••••••' }
  const name = 'Dvůr Lhota'
  // The later keys replace those of `firm`: the partner's new name, and dots in place of the key.
  expect(await seen(partner)).toMatchObject({ companies: [{ ...firm, name, eagri: account }] })
  expect(await seen(agronomist)).toMatchObject({ companies: [{ _id, name, eagri: account }] })
  expect(await seen(driver)).toBeUndefined()
})

test('what one administrator enters at the portal, the founder’s first steps know; a firm that is gone is gone for both', async () => {
  const founder = await server.person('prvni@farma.cz')
  const companyId = Users.findOne(founder.userId)!.companyId!
  const partner = await server.person('druhy@farma.cz', { companyId, roles: { [companyId]: ['companyAdmin'] } })
  const save = (by: Client, firm: object) => by.call<SavedCompany>('Orvana_User_SaveEagriAccount', firm)
  await save(partner, { name: 'Dvůr', eagri: { username: 'dvur', password: 'klíč', subjectId: '1' } })
  expect(Users.findOne(founder.userId)!.profile).toMatchObject({ badges: { eagri_credentials: true } })

  // The listed firm has an account and this entry has none, so they aren't taken for the same, and
  // a new firm can't consist of a city alone.
  await expect(save(founder, { city: 'Lhota' })).rejects.toMatchObject({ reason: 'eagri.portal.nameless' })
  // The second firm isn't the primary one, which is why it can be removed.
  const { savedCompanyId: _id } = await save(founder, { name: 'Statek', id: '27082440' })
  await partner.call('Orvana_User_DeleteCompany', { _id })
  await expect(founder.call('Orvana_User_DeleteCompany', { _id })).rejects.toMatchObject({ error: 404 })

  const driver = await server.person('ctvrty@farma.cz', { companyId, roles: { [companyId]: ['companyUser'] } })
  // Two administrators, the founder and the partner; the driver who asks isn't counted.
  const [one, ...others] = await driver.call<string[]>('Orvana_User_GetAdministrators')
  expect([one, others.length]).toEqual([expect.any(String), 1])
})

test('firms that an administrator entered for himself join those of the farm, once', async () => {
  const founder = await server.person('otec@statek.cz')
  await founder.call('Orvana_User_SaveEagriAccount', { name: 'Statek', id: '27082440' })
  const companyId = Users.findOne(founder.userId)!.companyId!
  const son = await server.person('syn@statek.cz', { companyId, roles: { [companyId]: ['companyAdmin'] } })
  // The first matches the founder's firm by number and adds its city and account, the second is
  // new, and the third has no name but is kept for its username.
  const own = [
    { _id: 'a', id: '27082440', city: 'Lhota', eagri: { username: 'statek', password: 'klíč', subjectId: '7' } },
    { _id: 'b', name: 'Syn', id: '27006', eagri: { password: 'klíč' } },
    { _id: 'c', eagri: { username: 'vnuk', password: 'klíč', subjectId: '8' } },
  ]
  // gatherFirms() looks only for people who have a `profile.company`, so the list alone wouldn't
  // be found.
  Users.update(son.userId, { $set: { 'profile.companies': own, 'profile.company': own[0] } })
  // The first run removes the son's own firms once they are taken over, so the second finds
  // nothing to add.
  gatherFirms()
  gatherFirms()
  const { companies, company } = Users.findOne(founder.userId)!.profile as Record<string, unknown>
  // the only account at the portal may have been his
  const account = { username: 'statek', subjectId: '7' }
  expect(companies).toMatchObject([
    { name: 'Statek', city: 'Lhota', eagri: account },
    { _id: 'b', name: 'Syn' },
    { _id: 'c', eagri: { username: 'vnuk' } },
  ])
  // The founder's primary firm stays primary; the first of the son's would become it only if there
  // were none.
  expect(company).toMatchObject({ name: 'Statek' })
  expect(Users.findOne(son.userId)!.profile).not.toHaveProperty('companies')
})
