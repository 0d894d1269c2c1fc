/*
 * Checks what a farm is told of the land under its fields, first with a sample land register
 * answering and then with none. Each test inserts a land block record and a field on that block as
 * one person, then calls the named methods over a test server that both tests share. The block
 * record and the field are joined by IDDPB, so the two have to carry the same one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import '../../cadastre/server/index.ts'
import '../../eagri/server/index.ts'
import { asUser, settings } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { Fields } from '../data/fields.ts'
import type { ParcelUnderField } from '../data/landAnswers.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a farm is told whose its land is, by its share of the block; another farm is not', async () => {
  const [jana, karel] = [await server.person('jana@farma.cz'), await server.person('karel@statek.cz')]
  // VYMERA is the whole block's area. The field's size of 5 against this 10 gives a share of 0.5.
  const land_area = { IDDPB: '71', ZKOD: '001', CTVEREC: '660-1130', VYMERA: '10' }
  const parcels = [{ KUKOD: '643205', PARCISLO: '210', VYMPREKRYV: '6.00' }]
  const half = await asUser(jana.userId, () => {
    EagriLandAreas.insert({ land_area, kn: { PUDNIBLOK: { PREKRYVPARKN: parcels } } })
    return Fields.insert({ name: 'Za humny', size: 5, valid_from: new Date(2020, 0, 1), land_area })
  })

  const [parcel] = await jana.call<ParcelUnderField[]>('Orvana_EagriNG_GetKN', half)
  // The overlap is scaled by that share: 6.00 × 0.5, written with two decimals.
  expect(parcel).toMatchObject({ PARCISLO: '210', VYMPREKRYV: '3.00' })
  expect(parcel!.VLASTNICI.length).toBeGreaterThan(0)

  await expect(karel.call('Orvana_EagriNG_GetKN', half)).rejects.toMatchObject({ error: 404 })
  await expect(karel.call('Orvana_Eagri_GetEnviro', half)).rejects.toMatchObject({ error: 404 })
  // This method looks for a field by its block, not by id, so finding none gives an empty list
  // instead of a 404.
  expect(await karel.call('Orvana_EagriNG_GetAEOs', '71', '001', '660-1130', new Date())).toEqual([])
})

test('a farm that somebody has founded is told no invented owners, only what its land block says', async () => {
  // Has to come after the test above, which needs the sample's owners.
  settings.registers = undefined
  const eva = await server.person('eva@statek.cz')
  // A single zone, not in a list, is accepted too. Only the first digit of '22' makes the degree,
  // hence "2. stupeň" below.
  const OPVZ = { KATEGORIEOPVZ: '22', VYMPREKRYV: '1.20' }
  const land_area = { IDDPB: '72', ZKOD: '002', CTVEREC: '660-1130', VYMERA: '10', KULTURA: 'T', OPVZ }
  const kn = { PUDNIBLOK: { PREKRYVPARKN: [{ KUKOD: '643205', PARCISLO: '210', VYMPREKRYV: '6.00' }] } }
  const meadow = await asUser(eva.userId, () => {
    EagriLandAreas.insert({ land_area, kn })
    return Fields.insert({ name: 'Louka', size: 10, valid_from: new Date(2020, 0, 1), land_area })
  })
  expect(await eva.call('Orvana_EagriNG_GetKN', meadow)).toMatchObject([{ PARCISLO: '210', VLASTNICI: [] }])
  expect(await eva.call('Orvana_Eagri_GetEnviro', meadow)).toMatchObject([{ HODNOTA: '2. stupeň' }])
  // The block is found here; the list is empty because no register is asked.
  expect(await eva.call('Orvana_EagriNG_GetAEOs', '72', '002', '660-1130', new Date(2026, 8, 1))).toEqual([])
  const pests = 'Orvana_Eagri_GetHarmfulOrganismsByCadastralCode'
  expect(await eva.call(pests, { cadastralCode: '643211' })).toEqual([])
  const services = await eva.call<{ name: string }[]>('Orvana_Services_GetAll')
  // the portal tells everybody of public land, and of his own who has an account
  for (const name of ['landRegister', 'portal'])
    expect(services).toContainEqual(expect.objectContaining({ name, source: 'off', lacks: expect.any(String) }))
})
