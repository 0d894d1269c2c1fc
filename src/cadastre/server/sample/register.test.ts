/*
 * Checks the sample cadastre's parcels in two ways: as outlines straight from the generator, and
 * as rows found through a map view. The rows are stored on the test server once, before the tests,
 * which only read them. Views are compared with a plain search through all parcels.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hectares, oturf } from '../../../core/data/geometry/index.ts'
import { transact } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { type Bounds, boundsOf } from '../../data/mapSquares.ts'
import { SamplePlats as Plats } from '../../data/plats.ts'
import { sampleRegister } from './register.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  server = await testServer()
  transact(() => sampleRegister().parcels.forEach(({ plat }) => Plats.direct.insert(plat)))
})
afterAll(() => server.close())

test('the parcels of an area lie side by side, without gaps, each under a code of its own', () => {
  const parcels = sampleRegister()
    .parcels.filter(({ plat }) => plat.cadastral_area_code === '643205')
    .map(({ plat }) => plat)
  // An overlap counts twice in the sum but once in the union; the two may differ by less than 0.05
  // hectares.
  const whole = hectares(oturf.unionAll(parcels.map(({ polygon }) => polygon)))
  expect(parcels.reduce((sum, { polygon }) => sum + hectares(polygon), 0)).toBeCloseTo(whole, 1)
  expect(new Set(parcels.map(({ plat_code }) => plat_code)).size).toBe(parcels.length)
})

/**
 * Bounds that only touch meet too, as every comparison lets equal values pass.
 */
const meet = (one: Bounds, other: Bounds) =>
  one.west <= other.east && other.west <= one.east && one.south <= other.north && other.south <= one.north

test('a view has the parcels that reach into it, however large it is', () => {
  const all = Plats.find().fetch()
  const { west, south, east, north } = boundsOf(all[700]!.polygon)
  for (const more of [0, 0.002, 0.02, 0.1]) {
    const view = { west: west - more, south: south - more, east: east + more, north: north + more }
    const expected = all.filter(({ polygon }) => meet(boundsOf(polygon), view)).map(({ _id }) => _id)
    expect(
      Plats.inBounds(view)
        .map(({ _id }) => _id)
        .sort(),
    ).toEqual(expected.sort())
  }
  // A view of 7 by 3 degrees must be refused, not answered in part.
  expect(() => Plats.inBounds({ west: 12, south: 48, east: 19, north: 51 })).toThrow()
})
