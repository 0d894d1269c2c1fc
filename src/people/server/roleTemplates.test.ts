/*
 * Tests role templates and changes of single rights through a test server: who may give what to
 * whom, what happens to rights that a template doesn't mention, how a changed template reaches its
 * holders, and how ready templates of earlier farms are completed. Answers are checked against the
 * stored user as well. Most tests share one farm, and Petr's rights carry over from one to the
 * next, so their order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../platform/data.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { READY_TEMPLATES } from '../data/readyTemplates.ts'
import { nameOf, RoleTemplates } from '../data/roleTemplates.ts'
import { completeTemplates } from './earlierTemplates.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let farm: string
/** Administrator, holder of "user_roles.edit", a worker, and the owner of another farm. */
let jana: Client, vera: Client, petr: Client, karel: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  farm = Users.findOne(jana.userId)!.companyId!
  const into = (...roles: string[]) => ({ companyId: farm, roles: { [farm]: roles } })
  vera = await server.person('vera@farma.cz', into('user_roles.edit'))
  petr = await server.person('petr@farma.cz', into('companyUser', 'machines_inspection_notification.view', 'map.view'))
  karel = await server.person('karel@statek.cz')
})
afterAll(() => server.close())

interface Template {
  _id: string
  name: string
  roles: string[]
}
const save = (by: Client, given: object) => by.call<Template>('Orvana_UsersRoles_Save', given)
/**
 * Without an id this takes the person off his template.
 */
const apply = (by: Client, to: Client, _id?: string) =>
  by.call<string[]>('Orvana_UsersRoles_Apply', { userId: to.userId, _id })
const change = (by: Client, of: Client, granted: string[], taken: string[] = []) =>
  by.call<string[]>('Orvana_Roles_ChangeRoles', { userId: of.userId, granted, taken })
/**
 * The rights at this farm in their stored order, which the comparisons below rely on.
 */
const held = (person: Client) => Users.findOne(person.userId)!.roles![farm]
const refused = { error: 601 }

test('a template gives its rights in one step, and what it says nothing of stays', async () => {
  // The last two are rights of administrators and must be dropped silently, not refused.
  const roles = ['stores.view', 'machine.sold', 'machine.without_machine', 'companyAdmin', 'admins']
  const template = await save(vera, { name: 'Skladník', roles })
  // nobody becomes an administrator through a template; machines that are gone do no harm
  expect(template.roles).toEqual(['stores.view', 'machine.sold', 'machine.without_machine'])

  // Petr also had "map.view", which is missing here: a right that the template could have given
  // and didn't is taken. The first two are outside what templates decide, and stay in front.
  const now = ['companyUser', 'machines_inspection_notification.view', ...template.roles]
  expect(await apply(vera, petr, template._id)).toEqual(now)
  expect(held(petr)).toEqual(now)
  expect(Users.findOne(petr.userId)!.profile).toMatchObject({ name: 'petr', role_id: template._id })

  await jana.call('Orvana_UsersRoles_DeleteRole', { _id: template._id })
  expect(await jana.call('Orvana_UsersRoles_GetRoleById', { _id: template._id })).toBeUndefined()
  // The template is gone, yet Petr keeps its rights; leaving it only removes the reference from
  // his profile.
  expect(await apply(jana, petr)).toEqual(now)
  expect(Users.findOne(petr.userId)!.profile).not.toHaveProperty('role_id')
  await expect(apply(jana, petr, template._id)).rejects.toMatchObject({ error: 404 })
})

test('a whole column of switches is one change, which leaves the rest alone', async () => {
  // Taken rights vanish from their places and granted ones are added at the end, so the rest keeps
  // its order.
  await change(jana, petr, ['fields.view', 'notes.view'], ['stores.view', 'machine.sold'])
  expect(held(petr)).toEqual([
    'companyUser',
    'machines_inspection_notification.view',
    'machine.without_machine',
    'fields.view',
    'notes.view',
  ])
  // One forbidden name refuses the whole change: "map.view" stands beside it in each attempt and
  // must not slip through. The last looks like a right to a machine, but isn't an acceptable one.
  for (const role of ['companyAdmin', 'admins', 'machine.$ne'])
    await expect(change(jana, petr, ['map.view', role])).rejects.toMatchObject({ error: 400 })
  expect(held(petr)).not.toContain('map.view')
})

test('nobody gives through a template or a column what he may not give', async () => {
  const { _id } = await save(jana, { name: 'Agronom', roles: ['fields.edit'] })
  // Karel's template has the same rights, but belongs to his farm.
  const theirs = await save(karel, { name: 'Cizí', roles: ['fields.edit'] })
  // Petr may not hand out rights, not even to himself. Vera may, but not to Jana, who is an
  // administrator.
  await expect(apply(petr, petr, _id)).rejects.toMatchObject(refused)
  await expect(apply(vera, jana, _id)).rejects.toMatchObject(refused)
  // Here the template is Karel's own and the person is foreign; next the person is Jana's own and
  // the template foreign. Both have to fail, the latter as not found.
  await expect(apply(karel, petr, theirs._id)).rejects.toMatchObject(refused)
  await expect(apply(jana, petr, theirs._id)).rejects.toMatchObject({ error: 404 })
  await expect(change(petr, petr, ['fields.edit'])).rejects.toMatchObject(refused)
  await expect(change(vera, jana, [], ['fields.edit'])).rejects.toMatchObject(refused)
  await expect(save(petr, { name: 'Můj', roles: [] })).rejects.toMatchObject(refused)
  await expect(save(karel, { _id, name: 'Můj', roles: [] })).rejects.toMatchObject({ error: 404 })
  await expect(karel.call('Orvana_UsersRoles_DeleteRole', { _id })).rejects.toMatchObject({ error: 404 })
  expect(held(petr)).not.toContain('fields.edit')
})

test('two people at one template: the second is told', async () => {
  const template = await save(jana, { name: 'Účetní', roles: ['stores.view'] })
  // The whole template is sent, but only the fields named in "before" are compared.
  await save(vera, { ...template, roles: ['stores.view', 'contracts.view'], before: { roles: template.roles } })
  // Jana still starts from the first rights, which Vera has replaced meanwhile.
  const late = { ...template, roles: [], before: { roles: template.roles } }
  await expect(save(jana, late)).rejects.toMatchObject({ details: { who: 'vera', fields: ['roles'] } })
  // a form that was opened before holds the former rights, and has changed the name alone
  await save(jana, { ...template, name: 'Mzdy', before: { name: 'Účetní' } })

  // Six in the farm: four that it was founded with, "Agronom" and "Mzdy". With one to a page, the
  // second page holds the second name, while the count stays that of the full list.
  const asked = { page: 2, itemsPerPage: 1, sortBy: ['name'], sortDesc: [false] }
  expect(await jana.call('Orvana_UsersRoles_FindByFilters', asked)).toMatchObject({
    items: [{ name: 'Mzdy', roles: ['stores.view', 'contracts.view'] }],
    serverItemsLength: 6,
  })
})

test('no two templates have one name', async () => {
  const template = await save(jana, { name: 'Traktorista', roles: [] })
  const other = await save(jana, { name: 'Ošetřovatel', roles: [] })
  // Neither a leading space nor small letters make a name new, and renaming is checked like
  // creating.
  for (const taken of [{ name: ' traktorista' }, { ...other, name: 'Traktorista', before: { name: other.name } }])
    await expect(save(jana, taken)).rejects.toMatchObject({ error: 409, details: [{ name: 'name' }] })
  // A template doesn't clash with itself when only the case of its name changes.
  await save(jana, { ...template, name: 'TRAKTORISTA' })
  // Another farm may use the same name.
  await save(karel, { name: 'Traktorista', roles: [] })
  for (const { _id } of [template, other]) await jana.call('Orvana_UsersRoles_DeleteRole', { _id })
})

test('a changed template reaches those who have it in one step, and none beside them', async () => {
  const template = await save(jana, { name: 'Dílna', roles: ['machines.view'] })
  const joins = (name: string, ...roles: string[]) =>
    server.person(`${name}@farma.cz`, { companyId: farm, roles: { [farm]: roles } })
  // Three starting points: no rights at all, an ordinary user, and an administrator.
  const [ota, iva, boss] = [await joins('ota'), await joins('iva', 'companyUser'), await joins('boss', 'companyAdmin')]
  for (const person of [ota, iva, boss]) await apply(jana, person, template._id)
  // Iva gets by hand the very right that the template is about to gain.
  await change(jana, iva, ['notes.view'])

  const changed = { ...template, roles: ['machines.view', 'notes.view'], before: { roles: template.roles } }
  // one of them has these rights already, and an administrator needs none
  expect(await save(vera, changed)).toMatchObject({ behind: 1 })
  // Saving a template gives nobody anything by itself; it only tells how many are behind.
  expect(held(ota)).toEqual(['machines.view'])
  const give = (by: Client) => by.call('Orvana_UsersRoles_ApplyToAll', { _id: template._id })
  await expect(give(petr)).rejects.toMatchObject(refused)
  await expect(give(karel)).rejects.toMatchObject({ error: 404 })
  await give(vera)
  // Ota catches up and Iva gains no duplicate. The administrator stays as he was, without
  // "notes.view".
  expect([ota, iva, boss].map(held)).toEqual([
    ['machines.view', 'notes.view'],
    ['companyUser', 'machines.view', 'notes.view'],
    ['companyAdmin', 'machines.view'],
  ])
})

test('a new farm has templates for its first people', async () => {
  const founder = await server.person('zdenek@statek.cz')
  // Zero items per page asks for the whole list.
  const asked = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false] }
  const { items } = await founder.call<{ items: Template[] }>('Orvana_UsersRoles_FindByFilters', asked)
  expect(items).toHaveLength(4)
  expect(items.every(({ roles }) => roles.length > 1)).toBe(true)
})

test.each([['business_economy.view'], ['real_estate.edit'], ['machines.view']])(
  'whoever may open the list of people by "%s" reads there who has which role',
  async right => {
    const reader = await server.person(`${right}@farma.cz`, { companyId: farm, roles: { [farm]: [right] } })
    // The right is part of the name, since the farm can't have two templates of one name.
    const { _id } = await save(jana, { name: `Podle ${right}`, roles: ['map.view'] })
    await apply(jana, petr, _id)
    const everything = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false] }
    const { items } = await reader.call<{ items: Template[] }>('Orvana_UsersRoles_FindByFilters', everything)
    const people = await reader.call<{ _id: string; profile?: { role_id?: string } }[]>('Orvana_Users_InCompany', true)
    // The id comes from the list of people and the name from the list of templates: the reader
    // needs both to see who has which role.
    const role = people.find(person => person._id === petr.userId)!.profile!.role_id
    expect(items.find(item => item._id === role)?.name).toBe(`Podle ${right}`)
  },
)

/**
 * What the ready template held before the right was added to it.
 */
const FORMER = READY_TEMPLATES.accountant.filter(role => role !== 'real_estate.edit')
test.each<[what: string, name: string, roles: readonly string[], isChanged: boolean, gets: boolean]>([
  ['one that stands as the farm got it', nameOf('accountant'), FORMER, false, true],
  ['one that somebody has saved since', nameOf('accountant'), FORMER, true, false],
  ['one with other rights', nameOf('accountant'), FORMER.slice(1), false, false],
  ["the farm's own", 'Nájmy', FORMER, false, false],
])('a ready template of an earlier farm gets the right that it lacked: %s', (_, name, roles, isChanged, gets) => {
  // Inserted directly, because saving would refuse a second template of that name. Both stamps are
  // fresh, so it counts as untouched.
  const id = RoleTemplates.insert({ name, roles: [...roles], user_id: jana.userId, company_id: farm })
  // Sets "created" far from "updated". A gap of a second or more is how completeTemplates
  // recognises a template that somebody has saved.
  if (isChanged) RoleTemplates.update(id, { $set: { created: new Date(2026, 0, 1) } })
  completeTemplates()
  // Only the row with the ready name, exactly the former rights and close stamps is completed; in
  // the other rows one of the three conditions fails.
  expect(RoleTemplates.findOne(id)!.roles).toEqual(gets ? READY_TEMPLATES.accountant : roles)
  // Cleared away, so that the next row meets only its own template.
  RoleTemplates.remove(id)
})
