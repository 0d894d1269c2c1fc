import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { collection, method, publication, record, text } from '../../data.ts'
import { answer, publish } from '../../server.ts'
import { type Client, testServer } from '../../testing.ts'
import { sessions } from './session.ts'

const Gates = collection('Test.Gates', record({ _id: text().optional(), name: text() }))
publish(
  publication('Test_Gates_Broken', { may: 'everyone' }),
  () => Gates.find({ name: { $unheardOf: 1 } }),
  'as asked',
)
method('Test_Gates_Quick', { args: [], may: 'everyone', run: () => 'quick' })
let open = () => {}
const slow = method('Test_Gates_Slow', { args: [], may: 'everyone', on: 'server' })
answer(slow, () => new Promise<void>(resolve => (open = resolve)))

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const serves = async () => expect(await (await server.connect()).call('Test_Gates_Quick')).toBe('quick')

test('20,000 small messages of a visitor end nothing, and others are served before the last of them', async () => {
  const [visitor, jana] = [await server.connect(), await server.connect()]
  let answered = 0
  visitor.socket.on('message', () => answered++)
  for (let i = 0; i < 10_000; i++) {
    visitor.send({ msg: 'sub', id: `flood${i}`, name: 'nothing' })
    visitor.send({ msg: 'unsub', id: `flood${i}` })
  }
  const last = visitor.call('Test_Gates_Quick')
  expect(await jana.call('Test_Gates_Quick')).toBe('quick')
  expect(answered).toBeLessThan(10_000)
  expect(await last).toBe('quick')
})

test('5,000 calls wait behind a slow one and are all answered', async () => {
  const client = await server.connect()
  const first = client.call('Test_Gates_Slow')
  const others = Promise.all(Array.from({ length: 5000 }, () => client.call('Test_Gates_Quick')))
  await serves()
  open()
  await first
  expect(new Set(await others)).toEqual(new Set(['quick']))
})

test('nobody holds more subscriptions than any page has', async () => {
  const visitor = await server.connect()
  const asked = await Promise.allSettled(Array.from({ length: 1100 }, () => visitor.follow('me')))
  expect(asked.filter(({ status }) => status === 'fulfilled')).toHaveLength(1000)
})

test('a fault of ours ends the one question that met it', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const visitor = await server.connect()
  await expect(visitor.follow('Test_Gates_Broken')).rejects.toMatchObject({ error: 500 })
  expect(await visitor.call('Test_Gates_Quick')).toBe('quick')
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})

test('a phone that gives no sign is given up, one that only listens is not', async () => {
  const [gone, here] = [await server.connect(), await server.connect()]
  const ended = new Promise(resolve => gone.socket.on('close', resolve))
  gone.socket.removeAllListeners('message') // answers no ping
  const beat = async (client: Client) => {
    for (const session of sessions) session.beat()
    await client.call('Test_Gates_Quick').catch(() => {})
  }
  const listener = await server.connect()
  let pings = 0
  listener.socket.on('message', data => (pings += Number(String(data).includes('"ping"'))))
  for (let i = 0; i < 5; i++) await beat(here)
  await ended
  await listener.until(() => true)
  expect(pings).toBe(5)
  expect(listener.socket.readyState).toBe(listener.socket.OPEN)
})
