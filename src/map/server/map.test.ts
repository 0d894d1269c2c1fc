/*
 * Checks on a running test server what different people learn from the map: that land has changed,
 * where machines are, and which fields lie under a new outline. All tests share one server and its
 * data, so each brings people of its own, usually one of the farm and one stranger.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testServer } from '../../platform/testing.ts'
import { CurrentTrackers, Machines } from '../data/trackers.ts'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import './index.ts'
import '../../eagri/server/index.ts'
import '../../machines/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a colleague’s device learns that the land has changed, a neighbour’s keeps what it has', async () => {
  const jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  const petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['map.view'] } })
  const karel = await server.person('karel@statek.cz')
  const versions = () => Promise.all([petr, karel].map(each => each.call('Orvana_Map_GetLandVersion')))

  const before = await versions()
  // Two calls with no change between them must agree, or the difference below would prove nothing.
  expect(await versions()).toEqual(before)
  // Both follow before the field is created, so the change has to reach petr as news.
  await Promise.all([petr, karel].map(each => each.follow('Orvana_Map_LandChanges')))
  await jana.call('Orvana_Fields_CreateField', { name: 'Za humny', size: 12.4, valid_from: new Date() })
  const [field] = await jana.call<string[]>('Orvana_Fields_GetListWithBoundaries')
  const [colleague, neighbour] = await versions()
  expect(colleague).not.toBe(before[0])
  expect(neighbour).toBe(before[1])
  // the field comes to an open map at once
  await expect.poll(() => petr.all('Orvana.LandChanges')).toMatchObject([{ fields: [field] }])
  expect(karel.all('Orvana.LandChanges')).toEqual([])
})

test('positions go to the farm’s people, not to one who may see his own work alone, nor to a neighbour', async () => {
  const eva = await server.person('eva@farma.cz')
  const { companyId } = await eva.call<{ companyId: string }>('Orvana_User_Me')
  // The second role narrows what the first allows: with it the tracker queries select nothing.
  const driver = await server.person('ridic@farma.cz', {
    companyId,
    roles: { [companyId]: ['map.view', 'activities.owner.view'] },
  })
  const karel = await server.person('karel2@statek.cz')
  Machines.insert({ user_id: eva.userId, company_id: companyId, name: 'Zetor', tracker_id: 'unit' })
  CurrentTrackers.update({ tracker_id: 'unit' }, { $set: { last_record: { lat: 49.6, lng: 15.6 } } })
  const asked = { tracker_id: ['unit'] }
  const told = await Promise.all(
    [eva, driver, karel].map(async each => {
      await each.follow('Orvana_CurrentTrackers_All')
      const polled = await each.call<unknown[]>('Kelmora_CurrentTrackers_GetCurrentTrackersByIds', asked)
      return [each.all('Orvana.CurrentTrackers').length, polled.length]
    }),
  )
  // The rows are eva, driver and karel; the first number counts published trackers, the second
  // those returned by the call. Both ways must keep the same rule.
  expect(told).toEqual([
    [1, 1],
    [0, 0],
    [0, 0],
  ])
})

test('a new outline is told of the farm’s fields on which it lies, not of neighbours that it only touches', async () => {
  const olga = await server.person('olga@farma.cz')
  const alien = await server.person('cizi@statek.cz')
  /** About 72 metres by 111 for each thousandth of a degree. */
  const land = (west: number, east: number) => {
    // The height of 0.002 degrees is about 222 metres for each shape.
    const [south, north] = [49.6, 49.602]
    const ring = [
      [west, south],
      [east, south],
      [east, north],
      [west, north],
      [west, south],
    ]
    return { type: 'Polygon', coordinates: [ring] }
  }
  const valid_from = new Date(2020, 0, 1)
  // The outline asked about below ends at 15.606, so it overlaps Klínek by 0.00001 degrees, about
  // 0.7 by 222 metres. That counts as touching only. Cizí lies under all of it but belongs to
  // another farm.
  for (const [person, name, polygon] of [
    [olga, 'Za humny', land(15.6, 15.603)],
    [olga, 'Klínek', land(15.60599, 15.608)],
    [alien, 'Cizí', land(15.6, 15.608)],
  ] as const)
    await person.call('Orvana_Eagri_CreateField', { name, polygon, valid_from })
  const told = await olga.call<{ name: string; hectares: number }[]>('Orvana_Map_GetLandBelow', land(15.602, 15.606))
  // The outline covers Za humny from 15.602 to 15.603, which is 72 by 222 metres or about 1.6 ha.
  expect(told).toEqual([{ name: 'Za humny', hectares: expect.closeTo(1.6, 1) as number }])
  // a narrow strip that lies on the edge of one with a share that would be told as 0,00 ha
  expect(await olga.call('Orvana_Map_GetLandBelow', land(15.602997, 15.603017))).toEqual([])
})
