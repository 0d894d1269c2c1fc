import { zipSync } from 'fflate'
import type { Polygon } from 'geojson'
import { expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { zippedShapefile } from '../../core/data/geometry/shapefile.ts'
import '../../eagri/server/index.ts'
import { asUser, startJobs, stopJobs, storeFile } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { ParcelFiles } from '../data/parcelFiles.ts'
import type { ParcelImport } from '../data/shapefileImport.ts'
import './index.ts'
import { readShapefile } from './shapefile.ts'

const square = (x: number, y: number, side: number): Polygon => {
  const ring = [
    [x, y],
    [x, y + side],
    [x + side, y + side],
    [x + side, y],
    [x, y],
  ]
  return { type: 'Polygon', coordinates: [ring] }
}
const written = (...polygons: Polygon[]) =>
  zippedShapefile(
    'pole/parcela',
    polygons.map(geometry => ({ geometry, properties: { name: 'Řepiště' } })),
  )

test.each([
  ['as the grid is usually written', square(-742_000, -1_043_000, 100)],
  ['without the signs', square(742_000, 1_043_000, 100)],
  ['the other way round', square(1_043_000, 742_000, 100)],
])('national coordinates %s lie in the old town of Prague', async (_, polygon) => {
  const [shape] = await readShapefile(written(polygon), 'utf-8', true)
  const [[lng, lat]] = (shape!.geometry as Polygon).coordinates[0] as [[number, number]]
  expect(lng).toBeCloseTo(14.42, 1)
  expect(lat).toBeCloseTo(50.09, 1)
})

test('what is no shapefile is refused with its reason', async () => {
  await expect(readShapefile(new Uint8Array([1, 2, 3]), 'utf-8', false)).rejects.toMatchObject({
    reason: 'fields.import.noShapefile',
  })
  const other = zipSync({ 'mapa.txt': new Uint8Array([1]) })
  await expect(readShapefile(other, 'utf-8', false)).rejects.toMatchObject({ reason: 'fields.import.noShapefile' })
})

test('land that is a field already is told, not counted twice', async () => {
  const server = await testServer()
  startJobs()
  try {
    const jana = await server.person('jana@farma.cz')
    const read = async (...land: Polygon[]) => {
      const data = Buffer.from(written(...land))
      const { _id } = await asUser(jana.userId, () =>
        storeFile(ParcelFiles.name, { name: 'pole.zip', type: 'application/zip', data }),
      )
      await jana.call('Orvana_Fs_ImportParcelFiles', {
        fileId: _id,
        source: 'fields',
        convertSjtskToWgs84: false,
        templateName: 'default',
        encoding: 'utf-8',
      })
      const said = () => (ParcelFiles.findOne(_id)?.meta as { import?: ParcelImport }).import
      await vi.waitUntil(() => said()?.state !== 'running')
      return said()
    }
    // two neighbours, then one field over both: neither of them has half of it
    const halves = [square(15, 49, 0.004), square(15.0041, 49, 0.004)]
    const over = square(15.0015, 49, 0.0045)
    expect(await read(...halves)).toMatchObject({ state: 'done', created: 2, faults: [] })
    expect(await read(over)).toMatchObject({ created: 0, faults: [{ row: 1, reason: 'fields.import.taken' }] })
  } finally {
    stopJobs()
    await server.close()
  }
})
