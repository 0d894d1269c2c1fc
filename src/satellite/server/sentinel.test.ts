import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { FeatureCollection, MultiPolygon, Polygon } from 'geojson'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { addDays, dayOf } from '../../core/data/dates.ts'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import '../../fields/server/index.ts'
import { settings, startJobs, stopJobs } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { boxOf } from '../data/box.ts'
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

const newField = (east: number) =>
  jana.call<string>('Orvana_Fields_CreateField', {
    name: 'Klín',
    polygon: box(east),
    valid_from: new Date(2020, 0, 1),
  })
const about = (fieldId: string) => {
  const ask = <T>(what: string, filters: object = {}) => jana.call<T>(`Orvana_Dynacrop_${what}`, { fieldId, filters })
  return {
    ask,
    days: async () => (await ask<Date[]>('FetchValidObservations')).map(dayOf),
    pictured: async () =>
      (await ask<Observation[]>('FetchObservations', { layer: 'NDVI' })).map(({ DATE }) => dayOf(DATE)),
  }
}

test('an account is tried before it is stored', async () => {
  const check = (changes: object) => jana.call('Orvana_Satellite_CheckAccount', changes)
  await expect(check({ password: 'překlep' })).rejects.toMatchObject({ reason: 'satellite.account' })
  await check(service.account)
  await check({ client_id: 'sh-5678', password: '••••••••' })
  const { loginUrl } = settings.satellite
  settings.satellite.loginUrl = 'http://127.0.0.1:1/token'
  await expect(check({ client_id: 'sh-9' })).rejects.toMatchObject({ reason: 'satellite.notChecked' })
  settings.satellite.loginUrl = loginUrl
})

test('what the satellite has not seen or told yet is neither clear nor cloudy, and is asked for again', async () => {
  const [first, second, third, last] = clear as [string, string, string, string]
  service.partial = clear
  const grazed = about(await newField(15.011))
  await grazed.ask('SubscribeField')
  expect(await grazed.days()).toEqual([])

  Object.assign(service, { partial: [], failing: [third], empty: [last], broken: 1 })
  const { ask, days, pictured } = about(await newField(15.012))
  await ask('SubscribeField')
  expect([await days(), await pictured()]).toEqual([
    [first, second, last],
    [second, first],
  ])
  await expect(ask('DownloadObservation', { layer: 'NDVI', date: new Date(last) })).rejects.toMatchObject({
    reason: 'satellite.notYet',
  })
  Object.assign(service, { failing: [], empty: [] })
  const later = Date.now() + 7 * 3_600_000
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => later)
  await ask('SubscribeField')
  clock.mockRestore()
  expect([await days(), await pictured()]).toEqual([clear, clear.toReversed()])
})

test('zones of a period go by all its clear days, and not by the last alone', async () => {
  service.turned = [clear.at(-1)!]
  const { ask } = about(await newField(15.013))
  await ask('SubscribeField')
  const zonesSince = async (from: string) => {
    const period = { dateFrom: new Date(from), dateTo: new Date(clear.at(-1)!) }
    await ask('CreateZonation', { layer: 'NDVI', ...period, numberOfZones: 3 })
    const [{ GEOJSON }] = (await ask<Zonation[]>('FetchZonations')) as [Zonation]
    const headers = { authorization: `Bearer ${jana.token}` }
    const file = await fetch(`http://127.0.0.1:${server.port}${GEOJSON}`, { headers })
    const { features } = (await file.json()) as FeatureCollection<Polygon | MultiPolygon>
    return features.map(({ geometry }) => boxOf(geometry).west)
  }
  const [poorest, , best] = await zonesSince(clear[0]!)
  expect(best).toBeGreaterThan(poorest!)
  const [poorestThen, , bestThen] = await zonesSince(clear.at(-1)!)
  expect(bestThen).toBeLessThan(poorestThen!)
})

test('all who wait share one new token, and a service that wants a rest gets it', async () => {
  const fields = await Promise.all([15.014, 15.015, 15.016, 15.017].map(newField))
  Object.assign(service, { token: 70, logins: 0 })
  await Promise.all(fields.map(id => about(id).ask('SubscribeField')))
  expect(service.logins).toBe(1)

  Object.assign(service, { tooFast: 1, wait: 3_600_000, asked: [] })
  const { ask } = about(await newField(15.018))
  for (let i = 0; i < 2; i++) await expect(ask('SubscribeField')).rejects.toMatchObject({ reason: 'satellite.down' })
  expect(service.asked).toEqual([])
})
