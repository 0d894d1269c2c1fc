/*
 * Takes the office's list of cadastral areas and the ministry's land prices through the whole
 * program: a local HTTP server plays the office, and searches and tax returns are called as a
 * signed-in person. The tests share one data folder, the settings and `sent`, which decides what
 * the office answers next. Their order matters: the first one leaves a good list in the folder,
 * and the searches and the tax test after it read that list.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import '../../rentals/server/index.ts'
import { asUser, settings } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { cadastralArea, landPrice } from '../data/cadastralAreas.ts'
import { refreshCadastralAreas } from './cadastralAreas.ts'
import './index.ts'

/** The office's alphabet, by the numbers of its letters. */
const letters = new TextDecoder('windows-1250').decode(Uint8Array.from({ length: 256 }, (_, code) => code))
/**
 * TextDecoder has no counterpart that writes this alphabet, so a letter's place in `letters`
 * serves as its byte: "A" stands at 65 and becomes 65. A letter that the alphabet lacks would give
 * -1, which the array stores as 255.
 */
const inWindows1250 = (text: string) => Uint8Array.from(text, letter => letters.indexOf(letter))

/**
 * The empty last row makes the file end with a line break. Called without rows it gives a sound
 * zip that holds the heading alone.
 */
const table = (...rows: string[]) =>
  zipSync({
    'SC_SEZNAMKUKRA_DOTAZ.csv': inWindows1250(
      [
        'KRAJ_KOD;KRAJ_NAZEV;OKRES_KOD;OKRES_NAZEV;OBEC_KOD;OBEC_NAZEV;KU_KOD;KU_NAZEV;CISELNA_RADA;PLATNOST_OD;PLATNOST_DO',
        ...rows,
        '',
      ].join('\r\n'),
    ),
  })
/**
 * Each row is there for a case: two municipalities called Březina in different districts, two
 * areas of one municipality, one area whose validity ended in 2001, and Praha, whose district
 * bears the same name.
 */
const list = table(
  '116;Jihomoravský kraj;3703;Brno-venkov;582824;Březina;613991;Březina u Křtin;2;01.01.1993;',
  '94;Pardubický kraj;3609;Svitavy;578347;Litomyšl;685674;Litomyšl;2;01.01.1993;',
  '94;Pardubický kraj;3609;Svitavy;578347;Litomyšl;685682;Záhradí u Litomyšle;2;01.01.1993;',
  '94;Pardubický kraj;3609;Svitavy;577898;Březina;614033;Březina u Svitav;2;01.01.1993;',
  '94;Pardubický kraj;3609;Svitavy;578347;Litomyšl;685690;Litomyšl-zrušené;2;01.01.1993;31.12.2001',
  '19;Hlavní město Praha;3100;Hlavní město Praha;554782;Praha;729051;Smíchov;1;01.01.1993;',
)

const folder = mkdtempSync(join(tmpdir(), 'areas-'))
const before = { ...settings }
let office: Server
/** What the office answers; nothing is a fault of its own. */
let sent: Uint8Array | undefined
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client

beforeAll(async () => {
  office = createServer((_, response) => {
    response.statusCode = sent ? 200 : 500
    response.end(sent)
  })
  // Port 0 lets the system choose a free one, so the address below can be read only once the
  // server listens.
  await new Promise<void>(listening => office.listen(0, '127.0.0.1', listening))
  const cadastreListUrl = `http://127.0.0.1:${(office.address() as AddressInfo).port}/list.zip`
  Object.assign(settings, { dataDir: folder, registers: undefined, cadastreListUrl })
  server = await testServer()
  jana = await server.person('jana@litomysl.cz')
})
afterAll(async () => {
  Object.assign(settings, before)
  await server.close()
  office.close()
  rmSync(folder, { recursive: true })
})

/**
 * The values of an item are joined in the order of its keys, so a code without a name shows as
 * "685674|".
 */
const areas = async (search: string) =>
  (await jana.call<{ item: object }[]>('Orvana_Rentals_SearchCadastralAreas', { search })).map(({ item }) =>
    Object.values(item).join('|'),
  )
const municipalities = async (search: string) =>
  (await jana.call<{ item: object }[]>('Orvana_Rentals_SearchMunicipalities', { search })).map(({ item }) =>
    Object.values(item).join('|'),
  )
/**
 * Undefined means that the service lacks nothing. That it is listed at all is shown by the first
 * test, which expects a text here.
 */
const missing = async () =>
  (await jana.call<{ name: string; lacks?: string }[]>('Orvana_Services_GetAll')).find(
    ({ name }) => name === 'cadastralAreas',
  )?.lacks

test('until the list has come codes will do, and what came once outlives a failure', async () => {
  const complaint = vi.spyOn(console, 'warn').mockReturnValue()
  // A failure of the office, bytes that are no zip, a zip without a single area, and the good zip
  // cut off after 300 bytes.
  const spoilt = [undefined, new Uint8Array([1, 2, 3]), table(), list.slice(0, 300)]
  // The loop assigns the shared `sent` itself, so the office gives each answer in turn. While no
  // list is stored the permitted age is 0 days, and so every call asks again.
  for (sent of spoilt) await refreshCadastralAreas()
  expect(complaint).toHaveBeenCalledTimes(spoilt.length)
  expect(await missing()).toBe('core.cadastralAreas.off')
  expect([await areas('Litomyšl'), await areas('685674'), await municipalities('578347')]).toEqual([
    [],
    ['685674|'],
    ['578347|rentals.tax.fields.municipality 578347'],
  ])

  sent = list
  await refreshCadastralAreas()
  expect(await missing()).toBeUndefined()
  expect(await areas('685674')).toEqual(['685674|Litomyšl'])

  // Sixty days is more than the 30 for which a stored list will do. With a fresh file the office
  // would not be asked, and there would be no fifth complaint.
  const monthsAgo = new Date(Date.now() - 60 * 86_400_000)
  utimesSync(join(folder, 'registers', 'cadastral-areas.zip'), monthsAgo, monthsAgo)
  sent = undefined
  await refreshCadastralAreas()
  expect(complaint).toHaveBeenCalledTimes(spoilt.length + 1)
  // Capitals without accents find both areas, and the one that ended in 2001 stays out.
  expect(await areas('LITOMYSL')).toEqual(['685674|Litomyšl', '685682|Záhradí u Litomyšle'])
  complaint.mockRestore()
})

// Part of a code is enough: "5783" finds 578347 but not 577898. The district is added in brackets,
// except for Praha.
test.each([
  ['brezina', ['582824|Březina (okres Brno-venkov)', '577898|Březina (okres Svitavy)']],
  ['praha', ['554782|Praha']],
  ['5783', ['578347|Litomyšl (okres Svitavy)']],
  ['Kocourkov', []],
])('municipalities found by "%s"', async (search, expected) => {
  expect(await municipalities(search)).toEqual(expected)
})

test('land is taxed by the office of its region, and only with the price of the year', async () => {
  const land = { cadastral_community_code: '685674', plat_code: '12', land_type: '2' }
  const estate = { ...land, legal_relationship: 'V', type: 'land', area: 1000, name: 'Za humny' }
  await jana.call('Orvana_Rentals_SubmitRealEstate', estate)
  const taxPeriod = new Date().getFullYear()
  const taxed = async (regionOffice: string) =>
    (await jana.call<object[]>('Orvana_Rentals_GetPlatsForTaxReturn', { regionOffice, taxPeriod })).length
  expect([await taxed('459'), await taxed('460')]).toEqual([1, 0])

  const plat = { ...land, overlay_area: 1000 }
  const taxOf = () => jana.call('Orvana_Rentals_GetTaxReturnForPlat', { plat })
  // The name of the file carries the year, as the reader of prices expects it. The second row has
  // a word where the price belongs, which must count as no price.
  const priced = (year: number, price: string) =>
    writeFileSync(
      join(folder, 'registers', `land-prices-${year}.csv`),
      inWindows1250(`Kód;Název;Cena\r\n685674;Litomyšl;${price}\r\n685682;Záhradí;neurčena\r\n`),
    )
  // A price of last year alone leaves this year's return empty. Once this year's file is there,
  // "9,2" with its decimal comma is read as 9.2.
  priced(taxPeriod - 1, '8,15')
  expect(await taxOf()).toEqual({})
  priced(taxPeriod, '9,2')
  expect(await taxOf()).toMatchObject({ 685674: { landTypes: [{ landPrice: 9.2 }] } })
  const price = (code: string, year: number) => asUser(jana.userId, () => landPrice(code, year))
  // Last year's price can still be had by asking for its own year.
  expect([price('685674', taxPeriod - 1), price('685682', taxPeriod)]).toEqual([8.15, undefined])
})

test('the real list is none of the sample village’s', () => {
  // The setting takes effect without a new start: 685674 from the stored list is gone, and 643205
  // of the sample is there.
  settings.registers = 'sample'
  expect([cadastralArea('685674'), cadastralArea('643205')?.n_katuz]).toEqual([undefined, 'Horní Lhota'])
  settings.registers = undefined
})
