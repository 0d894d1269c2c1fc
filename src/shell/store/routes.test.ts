// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { OTHER, VIEW } from '../../accounts/data/roles.ts'
import { addAreas, type Area, areas, openRouter } from '../../platform/browser.ts'
import { type Caller, setCallerSource } from '../../platform/rights/caller.ts'
import type { Permission } from '../../platform/data.ts'
import { firstOpen } from './firstPage.ts'
import { mayOpen } from './menu.ts'

// The glob is eager, so each area's default export is at hand at once. The areas are added before
// the router is opened and before the routes are read from them.
addAreas(Object.values(import.meta.glob<Area>('../../*/index.ts', { eager: true, import: 'default' })))
const router = openRouter()
const routes = areas.flatMap(area => area.routes ?? [])
const names = routes.map(({ name }) => name)

test('each name and each address stands once, and all that is named is there', () => {
  // the router drops the earlier of two routes with one name without a word
  expect(names).toEqual([...new Set(names)])
  // An address counts as the same with or without its last slash, so "/pole/" and "/pole" would
  // clash here.
  const paths = routes.map(({ path }) => path.replace(/\/$/, ''))
  expect(paths).toEqual([...new Set(paths)])
  const named = [
    ...routes.flatMap(({ parent, redirect }) => [parent, redirect]),
    ...areas.flatMap(({ menu = [] }) => menu.map(({ route }) => route)),
  ]
  // Routes without a parent or a redirect give undefined, which is passed over. Whatever is left
  // is a name that leads to no route.
  expect(named.filter(name => name && !names.includes(name))).toEqual([])
})

// Fixed words must win over an id in the same place: "/zvirata/nova" is the page for a new animal,
// "/zvirata/5f1" an animal with that id. The other way round, "editace" with nothing after it is
// read as an id.
test.each([
  ['/aktivity', 'activities', {}],
  ['/pole/', 'fields', {}],
  ['/pole/5f1/g', 'Field_edit_page', { id: '5f1', type: 'g' }],
  ['/zvirata/nova', 'animals.new', {}],
  ['/zvirata/5f1', 'animals.edit', { id: '5f1' }],
  ['/sklady', 'stores.list', {}],
  ['/sklady/skladova-karta', 'storeItem.detail', {}],
  ['/sklady/5f1', 'store.detail', { id: '5f1' }],
  ['/stroje/uprava/5f1', 'machines.edit', { id: '5f1' }],
  ['/stroje/agregace', 'implements', {}],
  ['/evidence/denik-nafty/tisk/2026-01-01', 'evidences.fuel', { print: 'tisk', from: '2026-01-01' }],
  ['/muj-ucet/nastaveni/vlastni-ciselniky/detail/editace/1/2', 'profile.settings.enumerations.detail.edit', {}],
  ['/muj-ucet/nastaveni/vlastni-ciselniky/detail/editace', 'profile.settings.enumerations.detail', { id: 'editace' }],
  ['/neznama/adresa', 'notFound', {}],
])('%s opens %s', (path, name, params) => {
  const found = router.resolve(path)
  expect(found.name).toBe(name)
  // Further params are let through, so a row with {} checks the name alone.
  expect(found.params).toMatchObject(params)
})

/** Somebody of the farm who holds these permissions. */
function signedInWith(...roles: (Permission | typeof OTHER.COMPANY_ADMIN)[]) {
  // Roles are kept by company, so the key "c" has to match companyId.
  const user = { _id: 'u', companyId: 'c', roles: { c: roles } }
  setCallerSource(
    () => ({ userId: user._id, user }) as unknown as Caller,
    () => user,
  )
}

// Each row also names a page that must stay closed, since a check that let everybody in would pass
// the first half.
test.each([
  [VIEW.STORES_VIEW, 'stores.list', 'machines'],
  [VIEW.STORES_VIEW, 'storeItem.detail', 'companyUsers'],
  [VIEW.MACHINES_VIEW, 'implements', 'stores.list'],
  [VIEW.MACHINES_VIEW, 'companyUsers', 'fields'],
  [VIEW.EVIDENCES_VIEW, 'evidences.fields_nutrients', 'crops'],
  [VIEW.FIELDS_VIEW, 'Field_edit_page', 'eagri.check'],
] as const)('%s opens %s, not %s', (permission, open, closed) => {
  signedInWith(permission)
  expect([mayOpen(open), mayOpen(closed)]).toEqual([true, false])
})

test('who may see nothing of the farm still has his account', () => {
  // Without a role neither the wanted page nor a fallback opens, which leaves the profile.
  signedInWith()
  expect(firstOpen('activities')).toBe('profile')
  signedInWith(OTHER.COMPANY_ADMIN)
  expect(firstOpen('fields')).toBe('fields')
})
