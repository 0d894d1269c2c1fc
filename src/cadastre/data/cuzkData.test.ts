/*
 * Builds extracts with the sample register's own document functions and checks what cuzkData reads
 * from them: the sheet, its parcels, its owners and their shares. Further tests hand it extracts
 * with gaps or wrong shapes, and try the path reader, the shares and the search for an owner
 * directly. The three subjects are shared by the tests, while sheetOf makes a new sheet at each
 * call.
 */
import { expect, test, vi } from 'vitest'
import { parcelDocument, sheetDocument } from '../server/sample/documents.ts'
import type { Right, Subject } from '../server/sample/owners.ts'
import type { SampleParcel, SampleSheet } from '../server/sample/register.ts'
import { type CadastralOwner, cuzkData } from './cuzkData.ts'
import { extractOf, getExtractValue } from './extracts.ts'
import { cadastralArea } from './tables/cadastralAreas.ts'

/**
 * The spaces around the street are there on purpose: it has to be read as "Brněnská".
 */
const marie: Subject = {
  id: '1',
  jmeno: 'Marie',
  prijmeni: 'Dvořáková',
  rc6: '606102',
  rc7: '1235',
  adresa: { obec: 'Jihlava', psc: '58601', nazev_ulice: ' Brněnská ', cislo_domovni: '12', cislo_orientacni: '7a' },
}
/**
 * Two people under one id, and so one owner. Their birth numbers belong together by position:
 * 560101 with 1111, 615203 with 2222.
 */
const spouses: Subject = {
  id: '2',
  bsm1_jmeno: 'Jan',
  bsm1_prijmeni: 'Šimek',
  bsm2_jmeno: 'Anna',
  bsm2_prijmeni: 'Šimková',
  rc6: ['560101', '615203'],
  rc7: ['1111', '2222'],
  adresa: { obec: 'Horní Lhota', cislo_domovni: '5' },
}
const firm: Subject = { id: '3', nazev: 'Agro Vysočina s.r.o.', ico: '00045675' }

/**
 * The parcels are added after the sheet is made, because each of them points back to it. The
 * building always comes first, which the test of a parcel and its sheet relies on.
 */
function sheetOf(...rights: Right[]): SampleSheet {
  const sheet: SampleSheet = { id: '64320500012', number: ' 12 ', area: cadastralArea('643205')!, rights, parcels: [] }
  const parcel = (use: SampleParcel['use'], id: string, land_type_name: string, stem: string, part?: string) => {
    const plat = { _id: id, cuzk_id_2: id, plat_code: '', land_type: '', land_type_name, area: 840 }
    const lies = { cadastral_area_code: '643205', cadastral_area_name: 'Horní Lhota' }
    const polygon = { type: 'Polygon' as const, coordinates: [] }
    // Without a part the property is left out altogether, as spreading undefined adds nothing.
    return { plat: { ...plat, ...lies, polygon }, use, stem, ...(part && { part }), sheet }
  }
  sheet.parcels.push(
    parcel('building', '71', 'Zastavěná plocha a nádvoří', '45', '2'),
    parcel('field', '72', 'Orná půda', '1234'),
  )
  return sheet
}
const data = (...rights: Right[]) => ({ property_sheet_data: sheetDocument(sheetOf(...rights), new Date()) })
/**
 * A subject without a share is expected to be read as the whole, "1/1".
 */
const owned = (...entitled: Right['entitled']): Right => ({ name: 'Vlastnické právo', entitled })

test('a whole sheet: its number, area, parcels and owners with their shares', () => {
  const sheet = data(owned({ subject: marie, share: [1, 2] }, { subject: spouses, share: [1, 4] }, { subject: firm }))
  expect(cuzkData.getPropertySheetId(sheet)).toBe('12')
  expect(cuzkData.getCuzkPropertySheetId(sheet)).toBe('64320500012')
  expect([cuzkData.getCadastralAreaName(sheet), cuzkData.getCadastralAreaCode(sheet)]).toEqual([
    'Horní Lhota',
    '643205',
  ])

  const owners = [...cuzkData.getOwners(sheet).values()]
  // A company has no full name and no birth number, both of which read as empty, so its name and
  // company number take their place.
  const told = owners.map(owner => [
    cuzkData.getFullName(owner) || cuzkData.getCompanyName(owner),
    cuzkData.getPersonalIdString(owner) || cuzkData.getCompanyId(owner),
    owner.podil,
  ])
  expect(told).toEqual([
    ['Marie Dvořáková', '606102/1235', '1/2'],
    ['Jan Šimek, Anna Šimková', '560101/1111, 615203/2222', '1/4'],
    ['Agro Vysočina s.r.o.', '00045675', '1/1'],
  ])
  const [first, second] = owners as [CadastralOwner, CadastralOwner]
  // These four can be taken off the object because none of them uses `this`. getFullName, for one,
  // calls its neighbours through it and would fail that way.
  const { getStreet, getHouseNumber, getCity, getZip } = cuzkData
  expect([getStreet, getHouseNumber, getCity, getZip].map(read => read(first))).toEqual([
    'Brněnská',
    '12/7a',
    'Jihlava',
    '58601',
  ])
  // Without a second number there is no slash behind the first, and what the address lacks is an
  // empty text.
  expect([getStreet, getHouseNumber, getCity, getZip].map(read => read(second))).toEqual(['', '5', 'Horní Lhota', ''])
  // The place counts from 0, and one behind the last gives an empty text.
  expect([0, 1, 2].map(i => cuzkData.getPersonalIdString(second, i))).toEqual(['560101/1111', '615203/2222', ''])
  expect([cuzkData.getBsm1FullName(second), cuzkData.getBsm2FullName(second)]).toEqual(['Jan Šimek', 'Anna Šimková'])

  const parcels = [...cuzkData.getPlats(sheet)]
  // The area comes as text, as it stands in the extract; only a missing one is the number 0.
  expect(
    parcels.map(([id, parcel]) => [
      id,
      cuzkData.getPlatCode(parcel),
      cuzkData.getLandType(parcel),
      cuzkData.getOverlayArea(parcel),
    ]),
  ).toEqual([
    ['71', 'st. 45/2', '13', '840'],
    ['72', '1234', '2', '840'],
  ])
})

test('whoever stands under two rights is one owner, with the later share', () => {
  const state: Subject = { id: '9', nazev: 'Česká republika' }
  const managed: Right = {
    name: 'Hospodaření s majetkem státu',
    entitled: [{ subject: firm }, { subject: marie, share: [1, 3] }],
  }
  // Marie stands under both rights, first with 1/2 and then with 1/3. Setting a key again in a Map
  // replaces its value but not its place, so she stays first with 1/3, and the firm comes last
  // although the second right names it first.
  const owners = cuzkData.getOwners(data(owned({ subject: marie, share: [1, 2] }, { subject: state }), managed))
  expect([...owners].map(([id, { podil }]) => [id, podil])).toEqual([
    ['1', '1/3'],
    ['9', '1/1'],
    ['3', '1/1'],
  ])
})

test('of a parcel and its sheet the parcel speaks first, and the sheet adds what it knows', () => {
  const sheet = sheetOf(owned({ subject: marie }))
  // This parcel lies on a sheet of its own, with the firm before Marie, who has 1/2 there. On the
  // other sheet she stands alone and without a share.
  const parcel = parcelDocument({
    ...sheet.parcels[0]!,
    sheet: sheetOf(owned({ subject: firm }, { subject: marie, share: [1, 2] })),
  })
  expect(cuzkData.getPlatCodeFromPlatDetail(parcel)).toBe('st. 45/2')
  // The sheet is given another area than the parcel's, so the name expected below shows which of
  // the two is asked first.
  const both = {
    plat_detail_data: parcel,
    property_sheet_data: sheetDocument({ ...sheet, area: cadastralArea('643211')! }, new Date()),
  }
  expect(cuzkData.getCadastralAreaName(both)).toBe('Horní Lhota')
  // The parcel sets the order, the firm and then Marie. The sheet is read after it and replaces
  // her 1/2 by 1/1.
  expect([...cuzkData.getOwners(both)].map(([id, { podil }]) => [id, podil])).toEqual([
    ['3', '1/1'],
    ['1', '1/1'],
  ])
})

test.each<[string, Record<string, unknown>]>([
  ['nothing', {}],
  ['a sheet without owners and land', { LIST_TEXT: [{ TEXTY: [{ ZAHLAVI_LV: [] }] }] }],
  [
    'a right without subjects',
    { LIST_TEXT: [{ TEXTY: [{ VLASTNICI_JINI_OPRAVNENI: [{ TYP_VZTAHU: [{}, null] }] }] }] },
  ],
  ['texts where elements belong', { LIST_TEXT: [{ TEXTY: [{ VLASTNICI_JINI_OPRAVNENI: ['?'], POZEMKY: 'none' }] }] }],
])('%s reads as empty', (_, property_sheet_data) => {
  const log = vi.spyOn(console, 'error')
  // The same broken extract stands in both places, so that the ways through the parcel and through
  // the sheet are both tried.
  const broken = { property_sheet_data, plat_detail_data: property_sheet_data }
  // A sum of 0 means that both maps are empty, and the joined text below that both texts are.
  expect(cuzkData.getOwners(broken).size + cuzkData.getPlats(broken).size).toBe(0)
  expect(cuzkData.getPropertySheetId(broken) + cuzkData.getCadastralAreaCode(broken)).toBe('')
  expect(log).not.toHaveBeenCalled()
})

test('an office that leaves lists of one out is understood once its document is stored', () => {
  const loose = {
    LIST_TEXT: {
      TEXTY: [{ POZEMKY: { PARCELA: { PAR_IDENT: { parcela: { id: 5, par_cis: ' 7 ', podd_cis: null } } } } }],
    },
  }
  // The number 5 is read as the text "5", and the null part leaves no slash behind the 7. Without
  // a land type the parcel passes for arable land, which is "2".
  const [[id, parcel]] = [...cuzkData.getPlats({ property_sheet_data: extractOf(loose) })] as [[string, unknown]]
  expect([id, cuzkData.getPlatCode(parcel), cuzkData.getLandType(parcel), cuzkData.getOverlayArea(parcel)]).toEqual([
    '5',
    '7',
    '2',
    0,
  ])
})

test('a path takes the first of each list, and a gap gives what was asked for instead', () => {
  const object = { A: [{ b: [' x ', 'y'], c: 'no list', d: [], e: [3] }] }
  // Texts come back trimmed, while the 3 stays a number. A text where a list belongs, an empty
  // list, an unknown name and an empty path all end in the gap.
  const read = (...path: string[]) => getExtractValue(path, object, 'gap')
  expect([read('A', 'b'), read('A', 'e'), read('A', 'c'), read('A', 'd'), read('B'), read()]).toEqual([
    'x',
    3,
    'gap',
    'gap',
    'gap',
    'gap',
  ])
  expect(getExtractValue(['B'], undefined)).toBeNull()
})

// A missing number counts as 1, so a denominator of 3 alone gives 1/3. An empty element still is a
// share, the whole; only an empty list or none at all gives undefined.
test.each<[unknown, string | undefined]>([
  [[{ citatel: ['2'], jmenovatel: ['6'] }], '2/6'],
  [[{ jmenovatel: ['3'] }], '1/3'],
  [[''], '1/1'],
  [[], undefined],
  [undefined, undefined],
])('the share %j is %s', (share, text) => expect(cuzkData.getPartString(share)).toBe(text))

test('an owner is found by whatever names him, the first on the sheet who fits', () => {
  const sheet = data(owned({ subject: marie }, { subject: spouses }, { subject: firm }))
  const find = (...words: (string | undefined)[]) => cuzkData.findOwner(sheet, ...words)?.id?.[0]
  // The company number fits the firm and the names fit Marie. Owners are gone through in the order
  // of the sheet, and no kind of word goes before another, so she is found.
  expect(find(undefined, '00045675', undefined, 'Marie', 'Dvořáková')).toBe('1')
  // A first name alone doesn't count, so only the company number is left to decide.
  expect(find(undefined, '00045675', undefined, 'Marie', '')).toBe('3')
  // Spouses are found by both birth numbers, joined just as getPersonalIdString writes them.
  expect(find('560101/1111, 615203/2222')).toBe('2')
  expect(find('', '', '', 'Anna', 'Šimková')).toBe('2')
  // Names are compared to the letter, so the small "a" finds nobody.
  expect(find('', '', 'agro vysočina s.r.o.')).toBeUndefined()
  expect(cuzkData.findOwner({}, '1')).toBeNull()
})
