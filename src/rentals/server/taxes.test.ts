/*
 * Tests the tax returns through the server's methods as a signed-in person calls them, and the XML
 * by calling its function directly. The imports without names are there for what they set up on
 * the server. All tests share one server and one person, so parcels and drafts that a test leaves
 * behind are there for the next. Tests that run over a table therefore remove what they add, or
 * overwrite it in the next case.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../core/server/index.ts'
import './index.ts'
import { Users } from '../../accounts/data/users.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import type { TaxBuilding } from '../data/buildingTax.ts'
import type { TaxCadastralArea, TaxLandType } from '../data/landTax.ts'
import { RealEstates } from '../data/realEstates.ts'
import type { OpenedDraft } from '../data/taxDrafts.ts'
import { TaxReturnSchema } from '../data/taxes.ts'
import { taxReturnXml } from './taxXml.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Awaited<ReturnType<(typeof server)['person']>>
// Starting a server and signing somebody in is done once for the whole run; jana needs the server,
// so the order matters.
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@dan.cz')
})
afterAll(() => server.close())

const parcel = { legal_relationship: 'V', type: 'land', land_type: '2', area: 1000, name: 'Za humny' }
/**
 * Answers the id of the estate, which a test needs to change or remove it. What is given replaces
 * the fields of parcel.
 */
const submit = (values: object) => jana.call<string>('Orvana_Rentals_SubmitRealEstate', { ...parcel, ...values })
const open = (taxPeriod: number) => jana.call<OpenedDraft>('Orvana_Rentals_GetTaxReturnDraft', { taxPeriod })
/**
 * Sends empty parts for what a test doesn't mention. A keep that brings just areas thus also shows
 * that an empty head wipes out nothing.
 */
const keep = (taxPeriod: number, typed: object) =>
  jana.call('Orvana_Rentals_KeepTaxReturnDraft', {
    taxPeriod,
    head: {},
    parcels: [],
    buildings: [],
    areas: [],
    ...typed,
  })

test('what is typed into a return stays with its year, and its head and prices begin the next one', async () => {
  // The second keep empties the phone and doesn't mention the data box. Null is a typed value and
  // stays as null, while what wasn't sent keeps what it had.
  await keep(2025, { head: { dataBox: 'abc1234', phone: '603 111 222' }, areas: [{ _id: '999001', price: 6.2 }] })
  await keep(2025, { head: { phone: null }, parcels: [{ _id: 'p1', builtArea: 20 }] })
  // somebody else at the same return
  await keep(2025, { parcels: [{ _id: 'p2', overlay_area: null }] })
  // The three keeps together: the head and the area of the first, p1 of the second and p2 of the
  // third.
  const typed = {
    head: { dataBox: 'abc1234', phone: null },
    parcels: { p1: { _id: 'p1', builtArea: 20 }, p2: { _id: 'p2', overlay_area: null } },
    areas: { 999001: { _id: '999001', price: 6.2 } },
  }
  expect(await open(2025)).toMatchObject({ ...typed, isStored: true })
  // Nothing is stored for 2026 yet, so this is a beginning. Its head and the price of the area
  // come from 2025, and takenFrom names that year.
  expect(await open(2026)).toMatchObject({ head: typed.head, areas: typed.areas, isStored: false, takenFrom: 2025 })
  // What was typed at the parcels belongs to 2025 and isn't carried over.
  expect((await open(2026)).parcels).toEqual({})

  // The first keep stores what was begun as well, so the name joins the head that came from 2025.
  await keep(2026, { head: { authorFirstName: 'Eva' } })
  expect((await open(2026)).head).toEqual({ ...typed.head, authorFirstName: 'Eva' })
  // builtArea was all that was typed at p1, so taking it back removes the row. p2 stays, because
  // its null was typed.
  await keep(2025, { parcels: [{ _id: 'p1', asRecorded: ['builtArea'] }] })
  expect(Object.keys((await open(2025)).parcels)).toEqual(['p2'])

  // Drafts belong to a farm: a drop by the neighbour for the same year must leave Jana's in place.
  const neighbour = await server.person('soused@dan.cz')
  expect(await neighbour.call('Orvana_Rentals_GetTaxReturnDraft', { taxPeriod: 2025 })).toMatchObject({ head: {} })
  await neighbour.call('Orvana_Rentals_DropTaxReturnDraft', { taxPeriod: 2025 })
  expect((await open(2025)).isStored).toBe(true)
  await jana.call('Orvana_Rentals_DropTaxReturnDraft', { taxPeriod: 2025 })
  expect(await open(2025)).toMatchObject({ isStored: false, parcels: {} })
})

// What one device sends after the other, and the row that should remain without its _id; undefined
// if no row should.
test.each<[string, object[], object | undefined]>([
  ['different fields of one row', [{ price: 6 }, { localCoefficient: 1.5 }], { price: 6, localCoefficient: 1.5 }],
  ['the same field', [{ price: 6 }, { price: 7 }], { price: 7 }],
  [
    'one that the other empties',
    [{ price: 6, localCoefficient: 2 }, { price: null }],
    { price: null, localCoefficient: 2 },
  ],
  [
    'one that is as recorded again',
    [{ price: 6, localCoefficient: 2 }, { asRecorded: ['price', '_id'] }],
    { localCoefficient: 2 },
  ],
  ['all that was typed', [{ price: 6 }, { asRecorded: ['price'] }], undefined],
])('two devices change %s', async (_, changes, row) => {
  // Each change is a keep of its own, as from two devices. No draft is older than 2024, so the
  // first one begins with no areas.
  for (const change of changes) await keep(2024, { areas: [{ _id: '643205', ...change }] })
  expect((await open(2024)).areas['643205']).toEqual(row && { _id: '643205', ...row })
  // Without this the next case would start from the fields of this one.
  await jana.call('Orvana_Rentals_DropTaxReturnDraft', { taxPeriod: 2024 })
})

test('land in an area that the list lacks is in the return, by its name', async () => {
  await submit({ cadastral_community_code: '643205', plat_code: '1' })
  // Written straight to the collection as Jana, with the name of an area that the list lacks.
  asUser(jana.userId!, () =>
    RealEstates.insert({
      ...parcel,
      type: 'land',
      plat_code: '2',
      cadastral_community_code: '999001',
      cadastral_community: 'Daleká Lhota',
    }),
  )
  const asked = { regionOffice: '460', taxPeriod: 2026 }
  const areas = await jana.call<TaxCadastralArea[]>('Orvana_Rentals_GetPlatsForTaxReturn', asked)
  // The server sorts by the code of the area, so 643205 comes before 999001.
  expect(areas.map(({ n_katuz, isUnlisted }) => [n_katuz, !!isUnlisted])).toEqual([
    ['Horní Lhota', false],
    ['Daleká Lhota', true],
  ])
  const taxReturn = { ...asked, personType: 'F' }
  // Without the unlisted area the same return goes through below, so that area alone brings the
  // refusal.
  const generate = (plats: TaxCadastralArea[]) =>
    jana.call<string>('Orvana_Rentals_GenerateTaxReturn', { taxReturn, plats, buildings: [] })
  await expect(generate(areas)).rejects.toMatchObject({ error: 422 })
  expect(await generate(areas.slice(0, 1))).toContain('parcela="1"')
})

// The last column says whether the second estate is accepted. Spaces around the number make no
// difference; another area, another number or a building does.
test.each([
  ['the same parcel', { plat_code: '10' }, false],
  ['written otherwise', { plat_code: ' 10 ' }, false],
  ['its neighbour', { plat_code: '10/1' }, true],
  ['one of that number elsewhere', { plat_code: '10', cadastral_community_code: '643211' }, true],
  [
    'a house on it',
    { plat_code: '10', type: 'building', land_type: null, building_type: 'M', address_number: '8' },
    true,
  ],
])('beside a parcel %s', async (_, values, isTaken) => {
  const place = { cadastral_community_code: '643205' }
  const first = await submit({ ...place, plat_code: '10' })
  // Not awaited yet, so that a refusal can be expected below as well as an id.
  const second = submit({ ...place, ...values })
  if (isTaken) RealEstates.remove(await second)
  else await expect(second).rejects.toMatchObject({ details: [{ name: 'plat_code' }] })
  // whoever only mends its name isn't told
  await submit({ ...place, plat_code: '10', _id: first, name: 'U lesa' })
  // Frees the number 10 for the next case.
  RealEstates.remove(first)
})

// Accepted is a share of whole numbers above zero that isn't more than the whole. A bare 1 is the
// whole, while a bare 2 is too much.
test.each([
  ['1/2', true],
  ['12/12', true],
  ['3/2', false],
  ['1/0', false],
  ['0/2', false],
  ['1,5/3', false],
  ['1', true],
  ['2', false],
  ['-1/2', false],
])('a share of %s', async (part, isTaken) => {
  const sent = submit({ cadastral_community_code: '643205', plat_code: '20', part })
  if (isTaken) RealEstates.remove(await sent)
  else await expect(sent).rejects.toMatchObject({ details: [{ name: 'part' }] })
})

// A name without a legal form stays with a person, even if it speaks of a farm.
test.each([
  ['Jana Novotná', 'F'],
  ['Farma Horní Lhota', 'F'],
  ['Statek Novákův a syn', 'F'],
  ['Agro Lhota s.r.o.', 'P'],
  ['Agro Lhota, spol. s r. o.', 'P'],
  ['Zemědělské družstvo Lhota', 'P'],
  ['AGRO a.s.', 'P'],
  ['Obec Lhota', 'P'],
])('%s is a taxpayer of the kind %s', async (name, personType) => {
  Users.update(jana.userId, { $set: { 'profile.company': { id: '1', name } } })
  expect(await jana.call('Orvana_Rentals_GetTaxpayer')).toMatchObject({ personType })
})

/**
 * Cleaned by the schema because the XML calls replace on the vat, which isn't given here. A
 * company name stands beside the kind F on purpose of the last expectation: it must not reach the
 * file.
 */
const head = TaxReturnSchema.clean({
  regionOffice: '460',
  taxPeriod: 2026,
  personType: 'F',
  companyName: 'Farma',
  dataBox: 'abc1234',
  bankAccountNumberPrefix: '19',
  bankAccountNumber: '2000145399',
  bankCode: '0800',
  authorEmail: 'eva@dan.cz',
  signatoryFirstName: 'Jan',
  signatoryLastName: 'Novák',
  signatoryBirthday: '1. 2. 1970',
})
const flat: TaxBuilding = {
  type: 'unit',
  buildingType: 'R',
  area: 100,
  unitCoefficient: 1.2,
  taxRate: 3.5,
  businessRate: 3.5,
  areaForBusiness: 10,
  areaRatio: 0.25,
  claimForLiberation: '203',
  coownerNumerator: 1,
  coownerDenominator: 4,
}
/**
 * 100 × 2.75 × 1.4 = 385, and times 1.1 that is 423.5.
 */
const site: TaxLandType = {
  type: 'F',
  taxRateEG: 2.75,
  sizeCoefficient: 1.4,
  localCoefficient: 1.1,
  plats: [{ plat_code: '7', overlay_area: 100 }],
}
/**
 * Reads the name and value pairs of one element. A quote inside a value is escaped in the file, so
 * it can't end the match early.
 */
const attributes = (line: string) =>
  Object.fromEntries([...line.matchAll(/(\w+)="([^"]*)"/g)].map(([, k, v]) => [k, v]))
test.each<[string, RegExp, object]>([
  [
    'the people, their mail and their bank',
    /<VetaP .*/,
    {
      id_ds: 'abc1234',
      pred_uctu: '19',
      c_uctu: '2000145399',
      kod_banky: '0800',
      sest_email: 'eva@dan.cz',
      opr_jmeno: 'Jan',
      opr_prijmeni: 'Novák',
      opr_dat_nar: '1. 2. 1970',
    },
  ],
  [
    'each step from the base of a flat to its tax',
    /<VetaSta .*/,
    // (120 × 3.50 = 420, and 35 for the business, less 105) / 4
    {
      zaklad: '120',
      sazba: '3.50',
      dan_pred_osvob: '420',
      podnikani_vymera: '10',
      podnikani_dan: '35',
      osvob_podil: '0.25',
      osvob_castka: '105',
      podil_citatel: '1',
      podil_jmenovatel: '4',
      dan: '88',
    },
  ],
  [
    'building land with the coefficient of its municipality, and its tax as the page shows it',
    /<VetaPoz .*/,
    // 385 × 1.1 is a little more than 423.50 to a computer
    { zaklad: '100', sazba: '2.75', velikostni_koef: '1.4', dan_pred_osvob: '385', mistni_koef: '1.1', dan: '423.5' },
  ],
  ['sums without a rest of binary fractions', /<VetaD .*/, { dan_pozemky: '423.5', dan_celkem: '511.5' }],
])('the file has %s', (_, line, values) => {
  // The dot in the patterns stops at a line break, so a match is one element. The sum 511.5 is
  // 423.5 for the land and 88 for the flat, whose 87.5 was rounded first.
  const xml = taxReturnXml({ taxReturn: head, plats: [{ landTypes: [site] }], buildings: [flat] })
  expect(attributes(line.exec(xml)![0])).toMatchObject(values)
  expect(xml).not.toContain('zkrobchjm')
})
