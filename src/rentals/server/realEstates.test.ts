/*
 * Fills a person's real estates from a property sheet on a test server, where a building already
 * stands on one of the sheet's two parcels. Both fills work on the same stored estates, so the
 * second shows what the first left behind.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../core/server/index.ts'
import './index.ts'
import { extractOf } from '../../cadastre/data/extracts.ts'
import { testServer } from '../../platform/testing.ts'
import { RealEstates } from '../data/realEstates.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const parcel = (id: string, par_cis: string) => ({
  PAR_IDENT: { parcela: { id, par_cis } },
  VYMERA_PARCELY: '14249',
})
const sheet = extractOf({
  LIST_TEXT: {
    TEXTY: {
      ZAHLAVI_LV: { KATASTR_UZEMI: { nazev: 'Horní Lhota', kod: '643205' } },
      POZEMKY: { PARCELA: [parcel('1', '367'), parcel('2', '566')] },
    },
  },
})

test('a sheet adds the land under a building that the farm has entered, and nothing twice', async () => {
  const jana = await server.person('jana@stodola.cz')
  const barn = { name: 'Stodola', type: 'building', building_type: '1', address_number: '5' }
  const lies = { cadastral_community_code: '643205', plat_code: '566', legal_relationship: 'V', area: 200 }
  await jana.call('Orvana_Rentals_SubmitRealEstate', { ...lies, ...barn })
  const fill = () => jana.call<number>('Orvana_Cuzk_FillRealEstatesFromPropertySheet', sheet, {})
  // The calls run in order: the first adds 367 and 566, since the building on 566 doesn't count as
  // its land, and the second finds both parcels and adds 0.
  expect([await fill(), await fill()]).toEqual([2, 0])
  expect(RealEstates.find({ type: 'land' }).map(({ plat_code }) => plat_code)).toEqual(['367', '566'])
})
