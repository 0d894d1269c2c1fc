/*
 * Runs the calls for custom objects against a test server, as three people from two farms. The
 * tests share that server and its records, so the first one deletes its object and the report in
 * the second has a single row to tell.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../core/server/geoIntersects.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import { Users } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { CustomObject, ReportedObject } from '../data/customObjects.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/** The farm's administrator, a driver of his, and the owner of another farm. */
let jana: Client, petr: Client, karel: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const farm = Users.findOne(jana.userId)!.companyId!
  // Joins the same farm with a single role, enough to read the objects but not to delete them.
  petr = await server.person('petr@farma.cz', { companyId: farm, roles: { [farm]: ['activities.view'] } })
  karel = await server.person('karel@statek.cz')
})
afterAll(() => server.close())

/**
 * Corners are given as longitude, then latitude, and the first one is repeated at the end because
 * a GeoJSON ring has to be closed.
 */
const square = (west: number, south: number, side: number) => [
  [west, south],
  [west + side, south],
  [west + side, south + side],
  [west, south + side],
  [west, south],
]
const heap = { polygon: { type: 'Polygon', coordinates: [square(15, 49, 0.001)] } }
const names = async (by: Client, search?: string) =>
  (await by.call<CustomObject[]>('Orvana_CustomObjects_FindCustomObjects', { search })).map(({ name }) => name)

test('what one draws his colleagues find by a part of its name, and work keeps it when it is gone', async () => {
  const type = await jana.call<{ _id: string }>('Orvana_CustomObject_SubmitCustomObjectType', { name: 'Hnojiště' })
  const drawn = { name: 'U lípy', custom_object_type_id: type._id, ...heap }
  const { _id, area } = await jana.call<CustomObject>('Orvana_CustomObjects_CreateCustomObject', drawn)
  // At 49 degrees north 0.001 degree is about 111 m from south to north and 73 m from west to
  // east, so some 0.81 ha; the one digit allows a difference below 0.05.
  expect(area).toBeCloseTo(0.81, 1)
  expect(await names(petr, 'lipy')).toEqual(['U lípy'])
  expect(await names(karel)).toEqual([])

  // A colleague without the right gets 601, while to another farm the object does not exist and
  // the answer is 404.
  await expect(petr.call('Orvana_CustomObjects_DeleteCustomObject', { _id })).rejects.toMatchObject({ error: 601 })
  await expect(karel.call('Orvana_CustomObjects_UpdateCustomObject', { _id, name: 'Moje' })).rejects.toMatchObject({
    error: 404,
  })
  // another's type could tell his names
  await expect(karel.call('Orvana_CustomObjects_CreateCustomObject', { ...drawn, name: 'Cizí' })).rejects.toMatchObject(
    { error: 404 },
  )

  // only what is sent changes, and a type that is offered no more is still told
  await jana.call('Orvana_CustomObject_RemoveCustomObjectType', { _id: type._id })
  // Neither type nor polygon is sent, so neither is checked again and both stay as stored.
  const renamed = await jana.call('Orvana_CustomObjects_UpdateCustomObject', { _id, name: 'U dubu' })
  expect(renamed).toMatchObject({ name: 'U dubu', type: { name: 'Hnojiště' }, ...heap })

  await jana.call('Orvana_CustomObjects_DeleteCustomObject', { _id })
  expect(await names(jana)).toEqual([])
  // Removed objects are missing from the lists, yet one can still be read by its id.
  expect(await petr.call('Orvana_CustomObjects_GetCustomObject', { _id })).toMatchObject({ name: 'U dubu' })
})

test('an object is reported with the blocks that it lies on', async () => {
  const block = (ZKOD: string, STAV: string, west: number) =>
    asUser(jana.userId, () =>
      EagriLandAreas.insert({
        land_area: { ZKOD, CTVEREC: '780-1100', STAV },
        polygon: { type: 'Polygon', coordinates: [square(west, 49, 0.01)] },
      } as never),
    )
  // The heap spans 15 to 15.001 degrees. Blocks 1001 and 1002 both reach from 15 to 15.01 and
  // cover it, but the state of 1002 rules it out; 1003 begins at 15.1 and does not touch it.
  block('1001', 'UCINNY', 15)
  block('1002', 'NEUCINNY', 15)
  block('1003', 'UCINNY', 15.1)
  await jana.call('Orvana_CustomObjects_CreateCustomObject', { name: 'Hnojiště', ...heap })
  const report = await jana.call<ReportedObject[]>('Orvana_CustomObjects_GetReport', {})
  expect(report.map(({ name, landAreas }) => [name, landAreas.map(({ land_area }) => land_area.ZKOD)])).toEqual([
    ['Hnojiště', ['1001']],
  ])
})
