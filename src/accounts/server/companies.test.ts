/*
 * Jana, alone on her farm, saves its connections to other systems through the server, and the
 * tests read what the company then holds. All of them are emptied before each test, so none
 * depends on another.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { PublicKeys } from '../../people/data/publicKeys.ts'
import '../../people/server/publicKeys.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Companies } from '../data/companies.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let farm: string
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  farm = (await jana.call<{ companyId: string }>('Orvana_User_Me')).companyId
})
afterAll(() => server.close())
beforeEach(() => save({}))

/**
 * What a form shows in place of a stored password; sent back, it means that the password stays.
 */
const PLACEHOLDER = '••••••••'
const evotech = { enabled: true, branch_id: '12', name: 'farma', password: 'nafta', petrol_station_id: '3' }
/**
 * With a key, only that connection is merged into what is stored; without one, the whole set is
 * replaced, and whatever is left out goes.
 */
const save = (integrations: object, key?: string) =>
  jana.call('Orvana_User_SaveCompanyIntegrations', { integrations, ...(key && { key }) })
const systems = () => Companies.findOne(farm)!.profile?.integrations ?? {}

test('what a connection lacks is told by what would be stored, not by what is sent', async () => {
  await save({ evotech })
  // Name, password and station are not sent, yet this passes, because the stored ones fill the
  // gaps.
  await save({ evotech: { enabled: true, branch_id: '13' } }, 'evotech')
  await save({ evotech: { ...evotech, name: 'statek', password: PLACEHOLDER } })
  expect(systems().evotech).toMatchObject({ name: 'statek', petrol_station_id: '3' })
  // An explicit null does take the name away, so the result would be incomplete and nothing is
  // stored.
  await expect(save({ evotech: { name: null } }, 'evotech')).rejects.toMatchObject({ error: 501 })
  expect(systems().evotech).toMatchObject({ name: 'statek' })
})

test.each([
  ['by itself', 'evotech'],
  ['with all others', undefined],
])('the sign for a stored password is none where nothing is stored: %s', async (_, key) => {
  const wrong = save({ evotech: { ...evotech, password: PLACEHOLDER } }, key)
  await expect(wrong).rejects.toMatchObject({ error: 501, details: [{ name: 'password' }] })
  expect(systems()).toEqual({})
})

test('what is too large to be stored is refused before there is work with it', async () => {
  const refused = { error: 501, reason: 'accounts.profileTooLarge' }
  await expect(save({ ekosoft: { note: 'x'.repeat(200_000) } })).rejects.toMatchObject(refused)
})

test('MyOcto and its key come and go together', async () => {
  // The hook on companies finds no key and throws, which undoes the update as well.
  await expect(save({ myocto: { enabled: true } })).rejects.toMatchObject({ error: 400 })
  expect(systems()).toEqual({})
  await jana.call('Orvana_PublicApi_EnableOrCreate')
  await save({ evotech, myocto: { enabled: true } })
  expect(PublicKeys.find({ company_id: farm }).count()).toBe(1)
  // Leaving MyOcto out of the full set disconnects it, and the same hook then removes the key.
  await save({ evotech })
  expect(PublicKeys.find({ company_id: farm }).count()).toBe(0)
})
