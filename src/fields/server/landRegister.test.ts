import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import '../../cadastre/server/index.ts'
import '../../eagri/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { Fields } from '../data/fields.ts'
import type { ParcelUnderField } from '../data/landAnswers.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a farm is told whose its land is, by its share of the block; another farm is not', async () => {
  const [jana, karel] = [await server.person('jana@farma.cz'), await server.person('karel@statek.cz')]
  const land_area = { IDDPB: '71', ZKOD: '001', CTVEREC: '660-1130', VYMERA: '10' }
  const parcels = [{ KUKOD: '643205', PARCISLO: '210', VYMPREKRYV: '6.00' }]
  const half = await asUser(jana.userId, () => {
    EagriLandAreas.insert({ land_area, kn: { PUDNIBLOK: { PREKRYVPARKN: parcels } } })
    return Fields.insert({ name: 'Za humny', size: 5, valid_from: new Date(2020, 0, 1), land_area })
  })

  const [parcel] = await jana.call<ParcelUnderField[]>('Orvana_EagriNG_GetKN', half)
  expect(parcel).toMatchObject({ PARCISLO: '210', VYMPREKRYV: '3.00' })
  expect(parcel!.VLASTNICI.length).toBeGreaterThan(0)

  await expect(karel.call('Orvana_EagriNG_GetKN', half)).rejects.toMatchObject({ error: 404 })
  await expect(karel.call('Orvana_Eagri_GetEnviro', half)).rejects.toMatchObject({ error: 404 })
  expect(await karel.call('Orvana_EagriNG_GetAEOs', '71', '001', '660-1130', new Date())).toEqual([])
})
