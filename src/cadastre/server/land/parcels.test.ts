/*
 * Tests how parcels are fetched from the office's map service, kept, aged and served while the
 * office is slow or silent. One test office, one server and one person serve the whole run, and
 * the collections aren't emptied between tests. The order therefore matters: later tests rely on
 * parcels that earlier ones fetched, and on whether the office was last stopped or started. Where
 * an answer must hang, a method of mapService is replaced, which works because parcels.ts calls it
 * through that object.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import { addDays } from '../../../core/data/dates.ts'
import { orProj4 } from '../../../core/data/geometry/index.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { asUser, settings } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import type { WorkedPlat } from '../../data/parcelLists.ts'
import { type Plat, platId, Plats, SamplePlats } from '../../data/plats.ts'
import { parcels } from '../../testing/land.ts'
import { cadastreStandIn, type StandIn } from '../../testing/standIn.ts'
import '../index.ts'
import { mapService } from './mapService.ts'
import { FetchedSquares, patience } from './parcels.ts'

let office: StandIn
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  // The office comes first, since its addresses go into the settings.
  office = await cadastreStandIn()
  settings.registers = undefined
  settings.cadastre = { url: office.env.CADASTRE_URL, mapUrl: office.env.CADASTRE_MAP_URL }
  server = await testServer()
  jana = await server.person('jana@farma.cz')
})
afterAll(async () => {
  await server.close()
  await office.close()
})

/** A rectangle of the national grid, as a map asks for it. */
function land(west: number, south: number, east: number, north: number) {
  const corners = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
    [west, south],
  ] as const
  const ring = corners.map(([x, y]) => {
    // The conversion takes the southern coordinate first, while the ring is written as longitude
    // and latitude.
    const { lat, lng } = orProj4.jstskToWgs84(y, x)
    return [lng, lat]
  })
  return { type: 'Polygon' as const, coordinates: [ring] }
}
/**
 * It lies across x = -780 000 and y = -1 150 000, so it touches four squares of 1000 m.
 */
const view = land(-780_590, -1_150_290, -779_410, -1_149_710)
const seen = async (bbox: object = view) =>
  (await jana.call<{ items: Plat[] }>('Cuzk_Plats_GetPlatsByBbox', { bbox })).items

test('a view is fetched in squares, a few at once, and serves everybody until it is old', async () => {
  // Both ask before anything is here, so fetchSquare() lets the second wait for the squares that
  // the first has begun.
  const [first] = await Promise.all([seen(), seen()])
  expect(first).toHaveLength(parcels.length)
  const building = first.find(({ plat_code }) => plat_code === 'st. 5')
  expect(building).toMatchObject({
    _id: platId('1234567006'),
    cuzk_id_2: '1234567006',
    cadastral_area_code: '693936',
    cadastral_area_name: 'Jáma',
    land_type: '13',
    land_type_name: 'Zastavěná plocha a nádvoří',
    area: 10_000,
  })
  const { questions } = office.map
  // The same bound as MOST_AT_ONCE in mapService.
  expect(office.map.atOnce).toBeLessThanOrEqual(4)
  // The squares are fresh now, so near() returns without a question and the count stands still.
  await seen()
  expect(office.map.questions).toBe(questions)

  // one that the office doesn't know any more, and another square of the same age
  Plats.insert({ ...building!, _id: platId('7'), cuzk_id_2: '7', plat_code: '1/1' })
  // Squares are kept for 30 days, so at 31 all of them are fetched anew. The office doesn't tell
  // parcel 7, whose outline is that of a real one, and endOthers() gives it a valid_to instead of
  // removing it.
  FetchedSquares.update({}, { $set: { fetched: addDays(new Date(), -31) } }, { multi: true })
  expect((await seen()).map(({ _id }) => _id)).not.toContain(platId('7'))
  expect(Plats.findById(platId('7'))?.valid_to).toBeInstanceOf(Date)
  expect(office.map.questions).toBeGreaterThan(questions)
})

test('parcels come by their numbers and ids, and those under a field by its outline', async () => {
  // With both collections empty, parcels can come only from the office.
  Plats.remove({})
  FetchedSquares.remove({})
  // 'st.5' is found as 'st. 5'. The last two give no parcel, and they don't spoil the answer for
  // the others.
  const plats = ['999/1', 'st.5', '7', "1' OR 1=1"].map(plat_code => ({ plat_code, cadastral_area_code: '693936' }))
  const found = await jana.call<Plat[]>('Cuzk_Plats_GetPlatsByCodes', { plats })
  expect(found.map(({ plat_code }) => plat_code)).toEqual(['999/1', 'st. 5'])
  // 999/2 wasn't among the numbers above, so findPlat() has to ask for it by its id.
  expect(await jana.call<Plat>('Cuzk_Plats_GetPlat', { _id: platId('1234567002') })).toMatchObject({
    plat_code: '999/2',
  })

  const polygon = land(-780_600, -1_150_300, -780_400, -1_150_200)
  asUser(jana.userId, () => Fields.insert({ name: 'Za humny', polygon, size: 2, valid_from: new Date(2020, 0, 1) }))
  const used = await jana.call<WorkedPlat[]>('Cuzk_Plats_GetUsedPlats')
  expect(used.map(({ plat_code }) => plat_code).sort()).toEqual(['999/1', '999/2'])
})

test('a founded farm sees nothing of the invented village, and a silent office says what to do', async () => {
  const [plat] = await seen()
  // It has the outline of a real parcel, so only its being in another collection keeps it out of
  // the view.
  SamplePlats.insert({ ...plat!, _id: 'invented', cuzk_id_2: '1', plat_code: '42' })
  expect((await seen()).map(({ _id }) => _id)).not.toContain('invented')
  expect(await jana.call('Cuzk_Plats_GetPlat', { _id: 'invented' })).toBeUndefined()

  // askPage() logs each failure before it throws, which would fill the output.
  vi.spyOn(console, 'error').mockReturnValue()
  office.stop(true)
  // what is here already is enough
  expect(await seen()).toHaveLength(parcels.length)
  // No square of this land was ever fetched, so the failure of the office itself reaches the
  // caller.
  await expect(seen(land(-700_000, -1_100_000, -699_900, -1_099_900))).rejects.toMatchObject({
    error: 503,
    reason: 'cadastre.land.silent',
  })
})

test('a view that reaches into new land shows what is here at once, and the rest when it comes', async () => {
  office.stop(false)
  // Taken before the spy replaces it, so that the held call can still ask the office.
  const ask = mapService.within
  let release = () => {}
  const held = new Promise<void>(resolve => (release = resolve))
  const slow = vi.spyOn(mapService, 'within').mockImplementation(async (...square) => {
    await held
    return ask(...square)
  })
  // The squares become unknown while their parcels stay, all but 999/1. That one can return only
  // with the held answer.
  FetchedSquares.remove({})
  Plats.remove({ plat_code: '999/1' })
  const look = (atOnce: boolean) =>
    jana.call<{ items: Plat[]; missing?: string }>('Cuzk_Plats_GetPlatsByBbox', { bbox: view, atOnce })
  const first = await look(true)
  expect([first.items.length, first.missing]).toEqual([parcels.length - 1, 'coming'])
  // Asked before the release, so it joins the fetches that the first look left running and waits
  // for them to end.
  const rest = look(false)
  release()
  expect(await rest).not.toHaveProperty('missing')
  expect((await rest).items).toHaveLength(parcels.length)
  // land of which nothing is here yet is no failure while it is on its way
  slow.mockReturnValue(new Promise(() => {}))
  // These squares never arrive and stay in the map of running fetches, so no later test can use
  // this land.
  const elsewhere = land(-690_000, -1_100_000, -689_900, -1_099_900)
  expect(await jana.call('Cuzk_Plats_GetPlatsByBbox', { bbox: elsewhere, atOnce: true })).toEqual({
    items: [],
    missing: 'coming',
  })
  slow.mockRestore()
})

test('what is here is shown while the office is silent about other land, or hangs', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const numbers = ['999/1', '4444/9'].map(plat_code => ({ plat_code, cadastral_area_code: '693936' }))
  const numbered = (plats: object[]) => jana.call<Plat[]>('Cuzk_Plats_GetPlatsByCodes', { plats })
  office.stop(true)
  // 999/1 is here already, so the failed question about 4444/9 is passed over. Alone, as in the
  // next line, it leaves nothing to show, and the failure is told.
  expect((await numbered(numbers)).map(({ plat_code }) => plat_code)).toEqual(['999/1'])
  await expect(numbered(numbers.slice(1))).rejects.toMatchObject({ error: 503 })

  const hanging = vi.spyOn(mapService, 'within').mockReturnValue(new Promise(() => {}))
  // The object is shared with parcels.ts and isn't set back, so later tests wait 10 ms as well.
  Object.assign(patience, { known: 10, unknown: 10 })
  // Old squares are only waited for, and running out of patience is no failure, so nothing is
  // called missing.
  FetchedSquares.update({}, { $set: { fetched: addDays(new Date(), -31) } }, { multi: true })
  expect(await jana.call('Cuzk_Plats_GetPlatsByBbox', { bbox: view })).not.toHaveProperty('missing')
  // Only squares of the view are recorded at this point, so whichever is found makes a part of it
  // unknown. Its parcels are still in Plats, hence the full number below.
  FetchedSquares.remove({ _id: FetchedSquares.findOne({})!._id })
  const partly = await jana.call<{ items: Plat[] }>('Cuzk_Plats_GetPlatsByBbox', { bbox: view })
  expect(partly).toMatchObject({ missing: 'coming' })
  expect(partly.items).toHaveLength(parcels.length)
  hanging.mockRestore()
})

test('parcels by their numbers are waited for no longer than others', async () => {
  Object.assign(patience, { unknown: 10 })
  const hanging = vi.spyOn(mapService, 'byCodes').mockReturnValue(new Promise(() => {}))
  const plats = ['999/2', '4444/7'].map(plat_code => ({ plat_code, cadastral_area_code: '693936' }))
  // 999/2 is here and counts as known, so complete() gives up on the other after 10 ms without a
  // failure.
  expect(await jana.call('Cuzk_Plats_GetPlatsByCodes', { plats })).toHaveLength(1)
  hanging.mockRestore()
})

test('an office that hangs holds up nothing else that the same person asks', async () => {
  const hanging = vi.spyOn(mapService, 'byCodes').mockReturnValue(new Promise(() => {}))
  const plats = [{ plat_code: '4444/8', cadastral_area_code: '693936' }]
  // It isn't awaited. As nothing is here under that number, it ends in a refusal, which the catch
  // takes so that it doesn't go unhandled.
  void jana.call('Cuzk_Plats_GetPlatsByCodes', { plats }).catch(() => {})
  await jana.call('Orvana_User_GetCuzkCredentials')
  hanging.mockRestore()
})
