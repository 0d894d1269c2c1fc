/*
 * Tests the searches for products, fertilizers and crops through the server's public methods,
 * against the registers that refreshRegisters loads. Two people share the server: jana has one
 * card of a plant protection product and karel has none, which shows whose cards move an entry to
 * the front. Records that a test adds for jana stay for those after it, so the order of the tests
 * matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { refreshRegisters } from '../../eagri/server/codeLists/files.ts'
import '../../eagri/server/index.ts'
import { FieldCrops } from '../../fields/data/cropRecords.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import '../../stores/server/index.ts'
import type { Found, FoundProduct } from '../data/inputSearch.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let karel: Client
beforeAll(async () => {
  server = await testServer()
  refreshRegisters()
  jana = await server.person('jana@farma.cz')
  karel = await server.person('karel@statek.cz')
  // The card is called Terbut while the register says Tebukonazol 250 EW, so the tests below can
  // only pass if card and product are matched by id.
  const query = { plants_protection_id: 'u5027' }
  const options = { ...query, name: 'Terbut', unit: 'l', type: 'plants_protection' }
  await jana.call('Orvana_StoreManager_CreateStoreIfNoExists', { options, query })
})
afterAll(() => server.close())

/**
 * Filters go inside search, while limit and skip lie beside it. The names keep the order of the
 * results.
 */
const products = async (search: object = {}, who = jana, page: object = {}) => {
  const found = await who.call<Found<FoundProduct>>('Orvana_InputSearch_PlantsProtectionsSearch', { search, ...page })
  return { ...found, names: found.results.map(product => product.OJP) }
}

test('what the farm has on its cards comes first, and for that farm alone', async () => {
  expect((await products()).names[0]).toBe('Tebukonazol 250 EW')
  expect((await products({ onlyStores: true })).names).toEqual(['Tebukonazol 250 EW'])
  // The same search without the card: the product loses its first place, and with onlyStores
  // nothing is left.
  expect((await products({}, karel)).names[0]).not.toBe('Tebukonazol 250 EW')
  expect((await products({ onlyStores: true }, karel)).allCount).toBe(0)
})

test.each([
  ['a part of the name, without accents', { name: 'GLYFOSAT' }, 'Glyfosát 360 SL'],
  ['who holds the decision, without accents', { name: 'ochrana rostlin vysocina' }, 'Glyfosát 360 SL'],
  ['its substance', { active_component: 'tebukon' }, 'Tebukonazol 250 EW'],
  ['what it does', { pp_function: 'Herbicid' }, 'Glyfosát 360 SL'],
])('a product is found by %s', async (_, search, name) => {
  // allCount covers everything found and names just one page, so the limit has to be above the
  // number of hits for the two to be equal.
  const { names, allCount } = await products(search, jana, { limit: 100 })
  expect(names).toContain(name)
  expect(allCount).toBe(names.length)
  // A filter that was ignored would find the product as well; fewer hits than without any search
  // show that it was applied.
  expect(allCount).toBeLessThan((await products()).allCount)
})

test('what grows on the farm, or is planned there, is the first seed to choose from', async () => {
  const first = async () =>
    (await jana.call<Found<Record<string, string>>>('Orvana_InputSearch_CropsSearch', {})).results[0]!['lpi:NAZEV']
  // Holds only as long as nobody has recorded winter wheat for jana, so this has to come before
  // the insert below.
  expect(await first()).not.toBe('Pšenice ozimá')
  const { _id: crop_id } = EagriCrops.findOne({ 'lpi:NAZEV': 'Pšenice ozimá' })!
  // Inserted as jana, since the search looks at the caller's own crops. Without valid_to the crop
  // counts as still growing.
  asUser(jana.userId, () =>
    FieldCrops.insert({ crop_id, crop_name: 'Pšenice ozimá', land_area_id: 'A', valid_from: new Date() }),
  )
  expect(await first()).toBe('Pšenice ozimá')
})

test('pages follow each other, and signs are no pattern', async () => {
  const all = (await products({}, jana, { limit: 100 })).names
  // Both pages are asked for at once. They fit together only because the entries are sorted in
  // full before a page is cut out.
  const pages = await Promise.all([0, 10].map(skip => products({}, jana, { limit: 10, skip })))
  expect(pages.flatMap(page => page.names)).toEqual(all.slice(0, 20))
  // As a pattern this would match every name; as plain text it is in none.
  expect((await products({ name: '.*' })).allCount).toBe(0)
})

test.each([
  ['Orvana_InputSearch_FertilizersSearch', 'mocovin', 'NAZ', /^Močovina/],
  ['Orvana_InputSearch_CropsSearch', 'psenice', 'lpi:NAZEV', /Pšenice/],
])('%s finds by a part of the name', async (method, search, name, like) => {
  const { results } = await jana.call<Found<Record<string, string>>>(method, { search })
  expect(results.length).toBeGreaterThan(0)
  for (const row of results) expect(row[name]).toMatch(like)
})

test('whoever types "lav" finds LAV 27 ahead of whatever is made in Jihlava', async () => {
  // Makers are searched too, and "Jihlava" has "lav" in it, so there is more than one hit. Only
  // the place of the hit in the fertilizer's own name can bring LAV 27 to the front.
  const asked = { search: 'lav', limit: 100 }
  const { results } = await jana.call<Found<{ NAZ: string }>>('Orvana_InputSearch_FertilizersSearch', asked)
  expect(results.length).toBeGreaterThan(1)
  expect(results[0]!.NAZ).toMatch(/LAV/)
})

test.each([
  ['Crops', 'setý hrášek', 'Hrách setý'],
  ['Crops', 'ozimá pšenice', 'Pšenice ozimá'],
  ['Crops', 'silážní kukuřice', 'Kukuřice na siláž'],
  ['Crops', 'triticale', 'Tritikale jarní'],
  ['Crops', 'seno', 'Travní směs do sucha'],
  ['Fertilizers', 'urea', 'Močovina 46'],
  ['Fertilizers', 'ds 60', 'Draselná sůl 60'],
])('of %s, "%s" finds %s', async (what, search, name) => {
  // What is typed here is often not the register's name: words are swapped, or it is another word
  // for the same thing, as urea for Močovina. The right entry has to be the first, not just among
  // the hits.
  const { results } = await jana.call<Found<Record<string, string>>>(`Orvana_InputSearch_${what}Search`, { search })
  // Fertilizers have NAZ and crops lpi:NAZEV, so one line reads the name of either.
  expect(results[0]?.NAZ ?? results[0]?.['lpi:NAZEV']).toBe(name)
})

test('long lists keep the order of the registers, and a sowing is named by its crop and day', async () => {
  const search = <A>(what: string, asked: object) => jana.call<A>(`Orvana_Activities_Search${what}`, asked)
  const crops = await search<Found<{ _id: string }>>('Crops', {})
  // Without a limit 30 rows come back, or the whole register if it is shorter.
  expect(crops.results).toHaveLength(Math.min(30, crops.allCount))
  const { results } = await search<Found<FoundProduct>>('PlantsProtections', {
    search: 'Ochrana rostlin Vys',
    limit: 1000,
  })
  // The order of the register is that of the ids, compared as text.
  expect(results.map(product => product._id)).toEqual(results.map(product => product._id).toSorted())
  expect(results.length).toBeGreaterThan(0)

  const seed = { input_type: 'crop', input_id: '105', dose: 1, dose_unit: 'kg/ha', store_item_id: '-1' }
  const from_date = new Date('2026-03-09T10:00:00')
  const sowing = { activity_type: 'planting', from_date, to_date: from_date, inputs: [seed] }
  await jana.call('Kelmora_Activities_SubmitActivity', {
    ...sowing,
    land_areas: [{ land_area_id: 'here', covered_area: 2 }],
  })
  // The sowing was on 'here' alone, so 'there' has nothing to offer. The label joins the crop's
  // name with the day of sowing, 9 March 2026.
  const sown = (land_area_id: string) =>
    search<{ results: object[] }>('LandAreaCrops', { land_areas: [{ land_area_id }] })
  expect((await sown('here')).results).toMatchObject([{ label: 'Pšenice ozimá (z 09.03.2026)' }])
  expect((await sown('there')).results).toEqual([])
})
