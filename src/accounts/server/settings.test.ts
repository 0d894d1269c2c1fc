/*
 * Checks what a signed-in person may write into his profile and view settings, by real calls to a
 * test server. All tests share one client and so one stored profile, in which earlier writes
 * remain.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../platform/data.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

/**
 * layer0 to layer100 are 101 switches with proper values, so the type of a value is no reason to
 * refuse them.
 */
const many = Object.fromEntries(Array.from({ length: 101 }, (_, i) => [`layer${i}`, true]))
test.each([
  ['a text', { 'profile.layers.k1': 'x' }],
  ['a long name', { [`profile.layers.${'x'.repeat(101)}`]: true }],
  ['more inside', { 'profile.layers.k1.k2': true }],
  ['more than the map has', { 'profile.layers': many }],
])('the layers of the map are switches: %s is refused', async (_, changes) => {
  await expect(jana.call('Orvana_User_UpdateMe', changes)).rejects.toMatchObject({ reason: 'common.badArguments' })
  // A good change follows the refused one, and toEqual shows that it alone was stored.
  await jana.call('Orvana_User_UpdateMe', { 'profile.layers.fieldLabels': true })
  expect(Users.findOne(jana.userId)!.profile!.layers).toEqual({ fieldLabels: true })
})

/**
 * One piece of 120,000 characters is accepted, two of them, 240,000 together, are not.
 */
const half = 'x'.repeat(120_000)
test.each([
  [
    'of a person',
    (name: string) => jana.call('Orvana_User_SaveViewSettings', { [name]: { half } }),
    ['map', 'activities'],
  ],
  [
    'of a farm',
    (name: string) => jana.call('Orvana_User_SaveCompanyProfile', { profile: { [name]: { half } } }),
    ['view_settings', 'refueling_settings'],
  ],
])('settings %s have a largest size, however they were put together', async (_, save, [first, second]) => {
  // Stored first, so that the second call is refused for what the two add up to.
  await save(first!)
  await expect(save(second!)).rejects.toMatchObject({ reason: 'accounts.profileTooLarge' })
  // what is there already can still be changed
  await save(first!)
})

test.each([
  'profile.name.x',
  'profile.farm.__proto__.x',
  'profile.layers.__proto__.x',
  'profile.farm.plantsProduction.x',
])('a path that no profile has is a mistake of its sender: %s', async path => {
  // Both are texts now, so a path such as profile.name.x would lead inside a text.
  await jana.call('Orvana_User_UpdateMe', { 'profile.name': 'Jana', 'profile.farm.plantsProduction': 'řepka' })
  await expect(jana.call('Orvana_User_UpdateMe', { [path]: 'x' })).rejects.toMatchObject({ error: 501 })
})
