import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Polygon } from 'geojson'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { addDays, dayOf } from '../../core/data/dates.ts'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import '../../fields/server/index.ts'
import { settings, startJobs, stopJobs } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { Imagery } from '../data/imagery.ts'
import type { Observation, Zonation } from '../data/zonation.ts'
import './index.ts'
import { sentinelStandIn } from './testing.ts'

const ago = (days: number) => dayOf(addDays(new Date(), -days))
const clear = [40, 30, 20, 10].map(ago)

let server: Awaited<ReturnType<typeof testServer>>
let service: Awaited<ReturnType<typeof sentinelStandIn>>
let jana: Client
beforeAll(async () => {
  settings.dataDir = mkdtempSync(join(tmpdir(), 'sentinel-'))
  settings.registers = undefined
  server = await testServer()
  service = await sentinelStandIn(clear, [25, 15].map(ago))
  startJobs()
  jana = await server.person('jana@farma.cz')
})
afterAll(async () => {
  stopJobs()
  await server.close()
  await service.close()
  rmSync(settings.dataDir, { recursive: true })
})

const box = (east: number): Polygon => {
  const ring = [
    [15, 49],
    [east, 49],
    [east, 49.005],
    [15, 49.005],
    [15, 49],
  ]
  return { type: 'Polygon', coordinates: [ring] }
}
const connect = (copernicus: object) =>
  jana.call('Orvana_User_SaveCompanyIntegrations', {
    key: 'copernicus',
    integrations: { copernicus: { enabled: true, ...copernicus } },
  })

test('a field is seen by the account of its farm: each picture once for an outline, and nothing under clouds', async () => {
  const valid_from = new Date(2020, 0, 1)
  const fieldId = await jana.call<string>('Orvana_Fields_CreateField', {
    name: 'Žlab',
    polygon: box(15.01),
    valid_from,
  })
  const ask = <T>(what: string, filters: object = {}) => jana.call<T>(`Orvana_Dynacrop_${what}`, { fieldId, filters })
  const days = async () => (await ask<Date[]>('FetchValidObservations')).map(dayOf)
  const pictures = async () => (await ask<Observation[]>('FetchObservations', { layer: 'EVI' })).length
  const zones = async () => {
    const [{ GEOJSON: url }] = (await ask<Zonation[]>('FetchZonations')) as [Zonation]
    const areas = await jana.call<number[]>('Orvana_Dynacrop_ComputeZonationAreas', { url })
    return areas.reduce((sum, area) => sum + area)
  }

  await expect(ask('SubscribeField')).rejects.toMatchObject({ reason: 'satellite.notConnected' })
  await connect({ ...service.account, password: 'překlep' })
  await expect(ask('SubscribeField')).rejects.toMatchObject({ reason: 'satellite.account' })
  await connect(service.account)
  await ask('SubscribeField')
  expect([await days(), await pictures()]).toEqual([clear, 3])
  await expect(ask('DownloadObservation', { layer: 'LAI', date: new Date(clear[0]!) })).rejects.toMatchObject({
    reason: 'satellite.notMeasured',
  })

  // the token has grown old meanwhile, and others ask too
  Object.assign(service, { token: 7, tooFast: 2 })
  const first = new Date(clear[0]!)
  await ask('CreateZonation', { layer: 'NDVI', dateFrom: first, dateTo: first, numberOfZones: 3 })
  expect((await zones()) / hectares(box(15.01))).toBeCloseTo(0.9, 1)
  const soFar = [...service.asked]
  expect(soFar).toEqual(['statistics', ...Array<string>(4).fill('process')])
  await ask('SubscribeField')
  await ask('DownloadObservation', { layer: 'NDMI', date: first })
  expect(service.asked).toEqual(soFar)

  await jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id: fieldId, polygon: box(15.006) })
  expect([await days(), await pictures()]).toEqual([[], 0])
  // the days, what was ordered, and two pictures; then the month's requests are used up
  service.left = 4
  await expect(ask('SubscribeField')).rejects.toMatchObject({ reason: 'satellite.quota' })
  expect([await days(), await pictures()]).toEqual([clear, 3])
  expect((await zones()) / hectares(box(15.006))).toBeCloseTo(0.9, 1)

  await jana.follow('Orvana_Vultus_ImageryAll', fieldId)
  await jana.call('Orvana_Vultus_SubscribeField', fieldId)
  const shown = () => (jana.all('Orvana.Vultus.Imagery') as unknown as Imagery[])[0]
  await jana.until(() => !!shown()?.failure)
  expect(shown()).toMatchObject({
    failure: 'satellite.quota',
    v: { ndvi: { merge: { output: { png: { length: 3 } } } } },
  })
  service.left = Infinity
  await jana.call('Orvana_Vultus_UpdateImagery', fieldId)
  await jana.until(() => shown()!.v.rgb?.merge.output.png.length === 4)
  expect(shown()!.failure).toBeUndefined()
  expect(new Set(service.asked.slice(soFar.length))).toEqual(new Set(['statistics', 'process']))
  expect(service.asked.length - soFar.length).toBe(1 + 2 * clear.length)
})
