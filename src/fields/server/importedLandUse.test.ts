/*
 * Imports a zipped shapefile as a user would and checks which land use its fields get. Jobs must
 * be running, since the import is finished after the call has returned.
 */
import { expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { zippedShapefile } from '../../core/data/geometry/shapefile.ts'
import '../../eagri/server/index.ts'
import { asUser, startJobs, stopJobs, storeFile } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { Fields } from '../data/fields.ts'
import { ParcelFiles } from '../data/parcelFiles.ts'
import './index.ts'

/**
 * Each strip is 0.004 degrees wide and they start 0.01 apart, so no two of them touch.
 */
const strip = (x: number) => {
  const ring = [
    [x, 49],
    [x, 49.004],
    [x + 0.004, 49.004],
    [x + 0.004, 49],
    [x, 49],
  ]
  return { type: 'Polygon', coordinates: [ring] } as const
}
/**
 * In this order the fields end up with R, T and no land use: an empty value becomes R, T is kept,
 * and les yields none.
 */
const said = ['', 'T', 'les']

test('imported land is arable like typed land, unless its file says something else', async () => {
  const server = await testServer()
  startJobs()
  try {
    const jana = await server.person('jana@farma.cz')
    const rows = said.map((KULTURA, n) => ({ geometry: strip(15 + n / 100), properties: { name: `${n}`, KULTURA } }))
    const { _id: fileId } = await asUser(jana.userId, () =>
      storeFile(ParcelFiles.name, {
        name: 'pole.zip',
        type: 'application/zip',
        data: Buffer.from(zippedShapefile('pole/parcela', rows as never)),
      }),
    )
    const asked = { fileId, source: 'fields', templateName: 'default', encoding: 'auto' }
    await jana.call('Orvana_Fs_ImportParcelFiles', asked)
    // the file is read by a process of its own
    await vi.waitUntil(() => Fields.find().count() === said.length, 30_000)
    // The names 0, 1 and 2 are the places in said, so sorting by name restores that order.
    const uses = Fields.find({}, { sort: { name: 1 } }).map(({ land_area }) => land_area?.KULTURA)
    expect(uses).toEqual(['R', 'T', undefined])
  } finally {
    // Runs after a failure too, and stops the jobs before the server that they work with is
    // closed.
    stopJobs()
    await server.close()
  }
})
