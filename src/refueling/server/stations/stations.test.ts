/*
 * Runs the stations' server code on a test server: asking the systems, deliveries by key over
 * HTTP, and a farm's own stations with their commands. The server and its clients are set up once
 * for all tests, so order counts: accounts connected and fillings stored by one test are still
 * there in the next. Connections made with `useStations` are shared as well, so a test that swaps
 * one has to put it back. Stored fillings are read by farm, which shows whose books they ended up
 * in.
 */
import { request } from 'node:http'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Companies, type Company } from '../../../accounts/data/companies.ts'
import '../../../accounts/server/index.ts'
import '../../../people/server/index.ts'
import { Users } from '../../../platform/data.ts'
import { settings } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import { FuelStationActions, FuelStations } from '../../data/fuelStations.ts'
import { Refueling } from '../../data/refueling.ts'
import '../index.ts'
import type { Delivered } from '../importing.ts'
import { SAMPLE_ACCOUNT, sampleStations } from './sampleStations.ts'
import { askForAll, useStations } from './stations.ts'

let server: Awaited<ReturnType<typeof testServer>>
/** The administrator of a farm, one of its workers, and a neighbour. */
let jana: Client, petr: Client, karel: Client
const farmOf = ({ userId }: Client): Company => Companies.findOne(Users.findOne(userId)!.companyId)!
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  karel = await server.person('karel@statek.cz')
  const companyId = farmOf(jana)._id
  // Comes after the administrator, whose farm he joins. He may view stations but not edit them,
  // which the last test relies on.
  petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['fuelStations.view'] } })
})
afterAll(() => server.close())

const connect = (client: Client, id_partner: string) =>
  client.call('Orvana_User_SaveCompanyIntegrations', {
    integrations: { fuelomat: { enabled: true, id_partner } },
    key: 'fuelomat',
  })
const fillingsOf = (client: Client, provider: string) =>
  Refueling.find({ company_id: farmOf(client)._id, provider }, { sort: { trans_date: 1 } }).fetch()

/**
 * Passes the checks as it stands: it is an hour old, so not ahead, and 80 litres at 36 make 2880.
 * What is in `more` wins, being spread last.
 */
const filling = (id_trans: string, more: object = {}) => ({
  id_trans,
  uk_device: 'chip-1',
  trans_date: new Date(Date.now() - 3_600_000),
  trans_quantity: 80,
  product_name: 'Nafta',
  trans_price_unit_tax: 36,
  trans_price_total_tax: 2880,
  ...more,
})

test('each farm gets what its own account has filled up, and one that is refused stops nobody', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  await connect(karel, '4711')
  await connect(jana, SAMPLE_ACCOUNT)
  await askForAll('fuelomat')
  expect(fillingsOf(karel, 'fuelomat')).toEqual([])
  expect(told.mock.lastCall?.join(' ')).toContain(farmOf(karel)._id)
  const first = fillingsOf(jana, 'fuelomat')
  // A first asking covers the days from 183 ago to 3 ago, 181 in all. Each of the three habits
  // that recur every 14 days falls on at least 12 of them, which already makes 36.
  expect(first.length).toBeGreaterThan(20)
  // Asks from 21 days before the newest filling, so some are delivered a second time and must stay
  // as they were.
  await askForAll('fuelomat')
  expect(fillingsOf(jana, 'fuelomat')).toEqual(first)

  // one that can't be read keeps none of the others away, and what comes late is asked for again
  const asked: Date[] = []
  const answer: Delivered[] = [{ filling: filling('bad', { trans_quantity: 'plná' }) }, { filling: filling('good') }]
  useStations('fuelomat', { fillings: (_, since) => (asked.push(since), Promise.resolve(answer)) })
  await askForAll('fuelomat')
  await askForAll('fuelomat')
  useStations('fuelomat', sampleStations('fuelomat'))
  told.mockRestore()
  // The sample's fillings are days old and sort first, so the slice leaves what was added since:
  // one filling, though it was delivered twice.
  expect(fillingsOf(jana, 'fuelomat').slice(first.length)).toMatchObject([{ id_trans: 'good' }])
  expect(fillingsOf(karel, 'fuelomat')).toMatchObject([{ id_trans: 'good' }])
  // Even with a filling stored an hour ago, the next asking goes back 21 days before it, well past
  // these 14.
  expect(asked.every(since => since < new Date(Date.now() - 14 * 86_400_000))).toBe(true)
})

test('a farm that isn’t the sample gets no invented fillings, whatever account it types', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const eva = await server.person('eva@dvur.cz')
  await connect(eva, SAMPLE_ACCOUNT)
  const before = settings.registers
  // The account typed is the sample's own, so the refusal has to come from `getsSamples()`. The
  // setting is put back before the expectation, so that a failure there doesn't carry it into
  // later tests.
  settings.registers = undefined
  await askForAll('fuelomat')
  settings.registers = before
  told.mockRestore()
  expect(fillingsOf(eva, 'fuelomat')).toEqual([])
})

test('a system that delivers by itself is known by its key, and told what of it could not be used', async () => {
  const key = await jana.call<string>('Orvana_PublicApi_EnableOrCreate')
  const send = async (by: string, body: unknown) => {
    const answer = await fetch(`http://127.0.0.1:${server.port}/api/refueling/myocto`, {
      method: 'POST',
      headers: { authorization: `Bearer ${by}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    return { status: answer.status, ...((await answer.json()) as object) }
  }
  const ahead = filling('3', { trans_date: new Date(Date.now() + 9 * 86_400_000) })
  // In order: usable although it names the neighbour's farm, nothing but an id, a null that is
  // read as an empty filling, nine days ahead where one is allowed, and usable. So two are added
  // and places 1 to 3 refused.
  const delivery = [filling('1', { company_id: farmOf(karel)._id }), { id_trans: '2' }, null, ahead, filling('4')]
  expect(await send(key, delivery)).toMatchObject({
    status: 200,
    added: 2,
    changed: 0,
    refused: [{ index: 1, id_trans: '2' }, { index: 2 }, { index: 3, faults: [{ name: 'trans_date' }] }],
  })
  // Each round turns filling 1 from stored to reverted, while filling 4 stays the same. The first
  // two rounds then put it back, or the next would have nothing to change; the last leaves it
  // reverted, as expected below.
  for (const cancelled of [true, 'true', 1]) {
    expect(await send(key, [{ ...delivery[0], cancelled }, delivery[4]])).toMatchObject({ changed: 1, same: 1 })
    if (cancelled !== 1) expect(await send(key, [{ ...delivery[0], cancelled: 'false' }])).toMatchObject({ changed: 1 })
  }
  expect(fillingsOf(jana, 'myocto').map(({ id_trans, status }) => [id_trans, status])).toEqual([
    ['1', 'reverted'],
    ['4', 'stored'],
  ])
  expect(fillingsOf(karel, 'myocto')).toEqual([])

  expect(await send(key, [null])).toMatchObject({ status: 422 })
  expect(await send(key, { fillings: [] })).toMatchObject({ status: 400 })
  // The number is checked before the fillings are, so 1001 nulls give 413 and not the 422 that a
  // single null gets.
  expect(
    await send(
      key,
      Array.from({ length: 1001 }, () => null),
    ),
  ).toMatchObject({ status: 413 })
  expect(await send(`${key}x`, delivery)).toMatchObject({ status: 401 })
  await jana.call('Orvana_PublicApi_Disable')
  expect(await send(key, [filling('5')])).toMatchObject({ status: 401 })
  expect(fillingsOf(jana, 'myocto')).toHaveLength(2)
})

test('a delivery that never ends is read of few at once, and of nobody without a key', async () => {
  const key = await jana.call<string>('Orvana_PublicApi_EnableOrCreate')
  const begin = (by: string) => {
    const headers = { authorization: `Bearer ${by}`, 'content-type': 'application/json' }
    const sent = request({ port: server.port, method: 'POST', path: '/api/refueling/myocto', headers })
    // Opens a JSON text and never ends it. Without a listener, Node would throw the 'error' event
    // of a connection that is cut.
    sent.on('error', () => {}).write(`["${'x'.repeat(200_000)}`)
    return new Promise(resolve => sent.on('response', answer => resolve(answer.statusCode)))
  }
  // The key is looked up before the body is read, so this answer doesn't wait for an end that
  // never comes.
  expect(await begin(`${key}x`)).toBe(401)
  // A request whose body is still being read gets no answer, so the race is won by one that is
  // turned away.
  expect(await Promise.race([begin(key), begin(key), begin(key)])).toBe(429)
})

test("a farm's own stations: the key stays as it was given and sealed, and nobody else's station obeys", async () => {
  const save = (client: Client, station: object) => client.call('Orvana_FuelStations_SubmitFuelStationAdmin', station)
  const command = (client: Client, station_id: string, params = {}) =>
    client.call('Orvana_FuelStationActions_CreateActionAdmin', { action: 'enableAnonymous', station_id, params })
  await save(jana, { name: 'Dvůr', api: { station_id: '1', key: 'sezame' }, capacity: 5000 })
  const { _id, api } = FuelStations.findOne({ company_id: farmOf(jana)._id })!
  expect(api!.key).toMatch(/^sealed:/)
  // Name and station_id are replaced and the capacity, left out here, falls to 0, but the new key
  // and the neighbour's company_id are ignored.
  await save(jana, { _id, name: 'Dvůr 2', api: { station_id: '2', key: 'jiný' }, company_id: farmOf(karel)._id })
  expect(FuelStations.findOne(_id)).toMatchObject({
    name: 'Dvůr 2',
    capacity: 0,
    company_id: farmOf(jana)._id,
    api: { station_id: '2', key: api!.key },
  })

  for (const [client, error] of [
    [karel, 404],
    [petr, 'fuelStations.edit.unauthorized'],
  ] as const) {
    await expect(save(client, { _id, name: 'Cizí' })).rejects.toMatchObject({ error })
    await expect(command(client, _id)).rejects.toMatchObject({ error })
  }
  await expect(command(jana, _id, { litres: 100 })).rejects.toMatchObject({ error: 501 })
  await command(jana, _id)
  await petr.follow('Orvana_FuelStationActions_All')
  await karel.follow('Orvana_FuelStationActions_All')
  expect(petr.all('Orvana.Fuel.StationActions')).toMatchObject([{ action: 'enableAnonymous', user_id: jana.userId }])
  expect(karel.all('Orvana.Fuel.StationActions')).toEqual([])
  expect(FuelStationActions.find().count()).toBe(1)

  // The neighbour's call doesn't fail, so only the count tells that the station is still there.
  await karel.call('Orvana_FuelStations_RemoveFuelStation', { _id })
  expect(FuelStations.find(_id).count()).toBe(1)
  await jana.call('Orvana_FuelStations_RemoveFuelStation', { _id })
  expect(FuelStations.find(_id).count()).toBe(0)
})
