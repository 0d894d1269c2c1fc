import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import { collections } from '../../documents/collection.ts'
import { rememberPerson } from '../../sample/server/sample.ts'
import { settings } from '../../settings/server/settings.ts'
import { testServer } from '../../testing.ts'
import { asUser } from '../../link/server/context.ts'
import { service } from './services.ts'

let server: Awaited<ReturnType<typeof testServer>>
let hasKey = false
const weather = service('trial', {
  title: 'trial.title',
  real: () => (hasKey ? 'rain' : undefined),
  sample: 'sun',
  lacks: 'trial.key',
})

beforeAll(async () => {
  server = await testServer()
  settings.registers = undefined
})
afterAll(() => server.close())

test('a sample answers the sample farm alone; others are told what is missing until it is there', async () => {
  const [sampleFarmer, founder] = [await server.person('farmar@orvana.example'), await server.person('jana@farma.cz')]
  rememberPerson('farmer', sampleFarmer.userId!)
  const state = async (person: typeof founder) =>
    (await person.call<{ name: string }[]>('Orvana_Services_GetAll')).find(({ name }) => name === 'trial')
  const answerTo = (person: typeof founder) => asUser(person.userId, () => weather())

  expect(answerTo(sampleFarmer)).toBe('sun')
  expect(() => answerTo(founder)).toThrow('trial.key')
  expect(await state(founder)).toMatchObject({ source: 'off', lacks: 'trial.key' })
  hasKey = true
  expect([answerTo(sampleFarmer), answerTo(founder)]).toEqual(['sun', 'rain'])
  expect(await state(founder)).toEqual({ name: 'trial', title: 'trial.title', source: 'real' })
})

test('an import that asks for each of its parcels looks once whose farm it is', async () => {
  const founder = await server.person('karel@farma.cz')
  const reading = vi.spyOn(collections.get('SampleFarm')!, 'findOne')
  asUser(founder.userId, () => weather.source())
  const readings = reading.mock.calls.length
  asUser(founder.userId, () => Array.from({ length: 100 }, () => weather.source()))
  expect(reading).toHaveBeenCalledTimes(2 * readings)
})
