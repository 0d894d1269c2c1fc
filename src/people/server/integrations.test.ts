/*
 * Tests what a farm connects to the outside: integrations with other systems, the public key, and
 * settings of the whole farm. Calls go through a test server, while results are mostly read
 * straight from the collections, so that what is stored counts and not what is answered. The tests
 * share one farm and run in order; the second relies on the first having disconnected "evotech".
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Companies } from '../../accounts/data/companies.ts'
import { collections } from '../../platform/data.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { PublicKeys } from '../data/publicKeys.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/** Two administrators of a farm, and its driver. */
let jana: Client, vera: Client, petr: Client
let farm: string
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  farm = (await jana.call<{ companyId: string }>('Orvana_User_Me')).companyId
  const colleague = (email: string, role: string) =>
    server.person(email, { companyId: farm, roles: { [farm]: [role] } })
  vera = await colleague('vera@farma.cz', 'companyAdmin')
  petr = await colleague('petr@farma.cz', 'activities.view')
})
afterAll(() => server.close())

/**
 * Falls back to an empty object, so that a farm with nothing connected can be checked like any
 * other.
 */
const systems = () => Companies.findOne(farm)!.profile?.integrations ?? {}
/**
 * Without "given" the key is sent with no settings beside it, which disconnects that system.
 */
const save = (by: Client, key: string, given?: object, before?: object) =>
  by.call('Orvana_User_SaveCompanyIntegrations', { integrations: given ? { [key]: given } : {}, key, before })
const evotech = { enabled: true, branch_id: '12', name: 'farma', password: 'nafta', petrol_station_id: '3' }

test('two people connect systems at once, and neither takes away what the other has entered', async () => {
  // Both start from "not connected yet". Were the integrations written back as a whole, the later
  // save would wipe out the earlier one.
  await Promise.all([
    save(jana, 'evotech', evotech, { enabled: null }),
    save(vera, 'fuelomat', { enabled: true, id_partner: '7' }, { enabled: null }),
  ])
  // A single field is enough once the system is connected; the rest is kept.
  await save(jana, 'evotech', { branch_id: '13' }, { branch_id: '12' })
  // The stored password is "nafta", yet dots as its former value are no conflict: a masked
  // password isn't compared literally.
  await save(vera, 'evotech', { name: 'statek', password: 'benzin' }, { name: 'farma', password: '••••••••' })
  expect(systems()).toMatchObject({
    evotech: { branch_id: '13', name: 'statek', petrol_station_id: '3' },
    fuelomat: { id_partner: '7' },
  })
  // The branch is "13" by now, so a page that still believes in "12" is refused.
  await expect(save(vera, 'evotech', { branch_id: '14' }, { branch_id: '12' })).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
  })
  await save(jana, 'evotech')
  expect(systems()).toEqual({ fuelomat: { enabled: true, id_partner: '7' } })
})

test('a connection lacks nothing that its system asks for', async () => {
  // Neither attempt is complete: the first lacks the branch, among others, and the second tries to
  // begin with one field.
  await expect(save(jana, 'evotech', { enabled: true, name: 'farma' })).rejects.toMatchObject({ error: 501 })
  await expect(save(jana, 'evotech', { branch_id: '12' })).rejects.toThrow()
  expect(systems()).not.toHaveProperty('evotech')
})

/**
 * The store knows a key by its SHA-256 hash, so the test has to hash it the same way to find the
 * farm.
 */
const companyOf = (key: string) => PublicKeys.findCompany(createHash('sha256').update(key).digest('hex'))?._id
/**
 * The text of each registered collection, so that a key written down anywhere would show.
 */
const stored = () => JSON.stringify([...collections.values()].map(each => each.find().fetch()))

test('a key opens one farm until it is given up, is told once, and stands nowhere in the store', async () => {
  const key = await jana.call<string>('Orvana_PublicApi_EnableOrCreate')
  expect(companyOf(key)).toBe(farm)
  expect(stored()).not.toContain(key)
  // the page of a colleague doesn't know yet, and must not stop what is running
  await expect(vera.call('Orvana_PublicApi_EnableOrCreate')).rejects.toMatchObject({ error: 400 })
  expect(companyOf(key)).toBe(farm)
  // Asking for a key "anew" is what permits replacing a live one; the former key stops working in
  // the same step.
  const next = await vera.call<string>('Orvana_PublicApi_EnableOrCreate', { anew: true })
  expect([companyOf(key), companyOf(next)]).toEqual([undefined, farm])

  for (const method of ['EnableOrCreate', 'Disable'])
    await expect(petr.call(`Orvana_PublicApi_${method}`)).rejects.toMatchObject({ error: 601 })
  await jana.call('Orvana_PublicApi_Disable')
  // Giving up the key also takes away the mark that the system is connected.
  expect([companyOf(next), systems().myocto]).toEqual([undefined, undefined])
})

test('settings of the whole farm: an administrator changes one and the others stay', async () => {
  const save = (profile: object, by = jana) => by.call('Orvana_User_SaveCompanyProfile', { profile })
  await save({ refueling_settings: { merge_transactions_threshold: 120, other: 'kept' } })
  // Null clears one setting, and an empty group changes nothing; "other", which isn't mentioned,
  // has to survive both.
  await save({ refueling_settings: { merge_transactions_threshold: null }, view_settings: {} })
  expect(Companies.findOne(farm)!.profile!.refueling_settings).toMatchObject({ other: 'kept' })
  // Cleared may mean null or absent; either will do.
  expect(Companies.findOne(farm)!.profile!.refueling_settings!.merge_transactions_threshold ?? null).toBeNull()
  for (const wrong of [0, -5, 'hodina'])
    await expect(save({ refueling_settings: { merge_transactions_threshold: wrong } })).rejects.toMatchObject({
      error: 501,
    })
  await expect(save({ view_settings: { show_only_mapped_activity_types: true } }, petr)).rejects.toMatchObject({
    error: 601,
  })
})
