/*
 * Runs the search for land users and their blocks against a local register that serves a list of
 * editions, zipped exports and a map from `register.files`, and notes what is asked in
 * `register.asked`. The tests share this register and what earlier searches have loaded, so their
 * order matters: `blocksOf` answers just for users a search has seen. Files changed in one test
 * stay changed in those after it.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { type CadastralArea, useAreaRegister } from '../../../core/data/cadastralAreas.ts'
import { hectares } from '../../../core/data/geometry/index.ts'
import { addTexts } from '../../../platform/data.ts'
import { settings } from '../../../platform/server.ts'
import { fileOf, startPublicLand } from '../../testing/publicLand.ts'
import texts from '../../texts/cs.json' with { type: 'json' }
import { outlineIn } from '../landBlocks/outlines.ts'
import { publicLand } from './index.ts'
import { elementsOf } from './reading.ts'

addTexts('cs', texts)

/**
 * `plain` is compared with the latinised text. Replacing one á is enough for "jama"; the í left in
 * "lhota u zlína" lies beyond the beginning searched for.
 */
const areaOf = (c_katuz: string, n_katuz: string, okres: string): CadastralArea => ({
  c_katuz,
  n_katuz,
  plain: n_katuz.toLowerCase().replace('á', 'a'),
  c_obce: '1',
  obec_okres: `${n_katuz} (okres ${okres})`,
  kraj: '',
})

let register: Awaited<ReturnType<typeof startPublicLand>>

beforeAll(async () => {
  register = await startPublicLand()
  Object.assign(settings, { lpisExportUrl: register.env.LPIS_EXPORT_URL, lpisMapUrl: register.env.LPIS_MAP_URL })
  const areas = [
    areaOf('693936', 'Jáma', 'Prachatice'),
    areaOf('681181', 'Lhota u Kladna', 'Kladno'),
    areaOf('681199', 'Lhota u Zlína', 'Zlín'),
  ]
  useAreaRegister({ areas: () => new Map(areas.map(area => [area.c_katuz, area])), landPrice: () => undefined })
})
afterAll(() => register.close())
afterEach(() => vi.restoreAllMocks())

test('who farms in a village is found by its name or code, with as much as the register tells of him', async () => {
  // Largest first. The hectares are summed from `VYMERA`, not measured: the outlines of the same
  // two blocks make 2.75 in the next test.
  const users = [
    { IDUZIVATELE: '77', OBCHODNIJMENO: 'Novák & syn', IC: '00012343', districts: 'Jáma, 2 půdní bloky, 2,00 ha' },
    { IDUZIVATELE: '88', OBCHODNIJMENO: 'Uživatel č. 88', districts: 'Jáma, 1 půdní blok, 1,00 ha' },
  ]
  expect(await publicLand.search(' jama ')).toEqual(users)
  expect(await publicLand.search('Ja')).toEqual(users)
  expect(await publicLand.search('693936')).toEqual(users)
  // Three searches have made two requests, so the later ones were answered from what the first had
  // loaded.
  expect(register.asked).toEqual(['/data/seznam_varek.txt', '/data/20260228-693936-DPB-XML-A.zip'])
  expect(await publicLand.search('Novák')).toEqual([])
  expect(await publicLand.search('999999')).toEqual([])
  // Two names begin so and neither is equal, so the failure lists both codes.
  await expect(publicLand.search('Lhota')).rejects.toMatchObject({ reason: expect.stringContaining('681199') })
})

test('his blocks come with their holes and parts, and those elsewhere from the map', async () => {
  const land = async () =>
    (await publicLand.blocksOf('77')).blocks.map(({ record }) => [
      record.IDDPB,
      record.district?.KUNAZEV,
      record.UZIVATEL?.OBCHODNIJMENO,
      hectares(outlineIn(record)).toFixed(2),
    ])
  const here = [
    ['2', 'Jáma', 'Novák & syn', '0.75'],
    ['3', 'Jáma', 'Novák & syn', '2.00'],
  ]
  // Blocks of the map go into the merged Map first, hence the sorting. Block 4 is on the map
  // alone: it has no district, and its user is copied from a block already seen.
  expect((await land()).sort()).toEqual([...here, ['4', undefined, 'Novák & syn', '0.75']])
  expect(register.asked.at(-1)).toContain('<PropertyName>uzivatel</PropertyName><Literal>77</Literal>')

  const complaint = vi.spyOn(console, 'error').mockReturnValue()
  // Without its closing root tag the map is refused as not whole, and the blocks seen remain. It
  // stays cut, which is why block 4 is missing in the last test too.
  register.files.set('/map', String(register.files.get('/map')).slice(0, -100))
  expect(await land()).toEqual(here)
  expect(await publicLand.blocksOf('77')).toMatchObject({ isPartial: true })
  expect(complaint).toHaveBeenCalled()
  await expect(publicLand.blocksOf('1')).rejects.toThrow('Nobody has looked')
})

test('a file that never comes holds up nobody else', async () => {
  const silent = createServer().listen(0, '127.0.0.1')
  await once(silent, 'listening')
  const late = elementsOf({ url: `http://127.0.0.1:${(silent.address() as AddressInfo).port}`, holding: 'IDDPB' })
  const other = elementsOf({ url: register.env.LPIS_EXPORT_URL + fileOf('693936').slice(5), holding: 'IDDPB' })
  // Were the silent request to fail first, its empty list would win the race and miss the three
  // blocks expected.
  const first = await Promise.race([late.catch(() => []), other])
  expect(first).toHaveLength(3)
  // Breaks the open connection, so that `late` rejects now instead of waiting out its patience of
  // 60 seconds.
  silent.closeAllConnections()
  silent.close()
  await expect(late).rejects.toThrow()
})

// Six digits are taken as a code without a look at the areas, so these two needn't be among them.
test.each([
  ['cut off within', '600016'],
  ['no archive', '600024'],
])('a spoilt file gives no land, and is fetched anew next time: %s', async (_, code) => {
  vi.spyOn(console, 'error').mockReturnValue()
  await expect(publicLand.search(code)).rejects.toMatchObject({ error: 503 })
  register.files.set(fileOf(code), register.files.get(fileOf('693936'))!)
  expect(await publicLand.search(code)).toHaveLength(2)
})

test('land that has changed hands belongs to whom the newest edition names', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  register.files.set('/data/seznam_varek.txt', '20260228\r\n20260307\r\n')
  const [file] = Object.values(unzipSync(register.files.get(fileOf('693936')) as Uint8Array))
  // Replaces the first match alone: one of the two blocks of 77 passes to 88.
  const xml = strFromU8(file!).replace('IDUZIVATELE>77<', 'IDUZIVATELE>88<')
  register.files.set('/data/20260307-693936-DPB-XML-A.zip', zipSync({ 'vymena.xml': strToU8(xml) }))
  // The list of editions is kept between searches, so the clock goes two hours ahead before the
  // next one.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 2 * 3_600_000)
  await publicLand.search('693936')
  const { blocks } = await publicLand.blocksOf('77')
  expect(blocks.map(({ record }) => record.IDDPB)).toEqual(['3'])
})
