/*
 * Checks on a test server that a farm's outlines are read in turns and that places find their
 * field. Both tests share the server, so each has a company of its own, and each awaits
 * `rememberLand` first, as `landOf` gives an empty list for a farm not yet read.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { transact } from '../../../platform/server.ts'
import { testServer, turnsDuring } from '../../../platform/testing.ts'
import { calledPlace, landOf, plotAt, rememberLand } from './land.ts'

type Plots = ReturnType<typeof landOf>
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('hundreds of outlines are read in turns, once for all days', async () => {
  const outline = [0, 1, 2, 0].map(i => [15 + i / 1000, 49 + (i % 2) / 1000])
  const field = {
    user_id: 'jana',
    company_id: 'farm',
    size: 1,
    valid_from: new Date(2020, 0, 1),
    polygon: { type: 'Polygon' as const, coordinates: [outline] },
  }
  // Inserted before the first reading: a remembered farm doesn't notice new fields for a minute.
  transact(() => {
    for (let i = 0; i < 200; i++) Fields.direct.insert({ ...field, name: `${i}` })
    Fields.direct.insert({ ...field, name: 'given up', valid_to: new Date(2024, 0, 1) })
  })
  expect(await turnsDuring(() => rememberLand('farm'))).toBeGreaterThan(20)
  const [before, now] = [2023, 2026].map(year => landOf('farm', new Date(year, 5, 1).getTime())) as [Plots, Plots]
  // June 2023 still has the field that ends with 2023; June 2026 doesn't.
  expect([before.length, now.length]).toEqual([201, 200])
  // `includes` compares by identity, so a copy of the plots for each day would fail here.
  expect(now.every(plot => before.includes(plot))).toBe(true)
})

test('a field whose parts lie far apart is found at each of them, and nowhere between', async () => {
  const square = (west: number, south: number) => [
    [0, 0, 1, 1, 0].map((east, i) => [west + east / 1000, south + [0, 1, 1, 0, 0][i]! / 1000]),
  ]
  Fields.direct.insert({
    user_id: 'petr',
    company_id: 'scattered',
    size: 2,
    valid_from: new Date(2020, 0, 1),
    land_area: { district: { KUNAZEV: 'Jáma' } },
    polygon: { type: 'MultiPolygon', coordinates: [square(13, 49), square(18, 50)] },
  })
  await rememberLand('scattered')
  const plots = landOf('scattered', Date.now())
  const places = [
    [13.0005, 49.0005],
    [18.0005, 50.0005],
    [15.5005, 49.5005],
  ]
  expect(places.map(place => !!plotAt(plots, place))).toEqual([true, true, false])
  // The field has no name, so its village is told. One box around both squares would have its
  // centre at the third place, and the village would wrongly be found there.
  expect(places.map(place => calledPlace(plots, place)?.name)).toEqual(['Jáma', 'Jáma', undefined])
})
