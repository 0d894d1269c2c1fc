/*
 * A real server is started once, and clients talk to it over sockets: most through the test
 * client, which mirrors what publications send, and some through a bare WebSocket where the form
 * of the frames matters. The publications and methods at the top serve all tests. `Barns` is not
 * emptied in between, so the tests keep their records apart by company or user, or look them up by
 * name or id.
 */
import { inflateRawSync } from 'node:zlib'
import * as fc from 'fast-check'
import WebSocket from 'ws'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import {
  collection,
  currentCaller,
  Failure,
  flag,
  method,
  owned,
  publication,
  record,
  text,
  Users,
  whole,
} from '../../data.ts'
import { answer, publish } from '../../server.ts'
import { testServer, turnsDuring } from '../../testing.ts'
import { encode, GREETING, messagesIn } from '../wire.ts'

/**
 * No publication below filters by owner, yet tests count on exact lists: what a caller reads is
 * narrowed to his own by `company_id` and `user_id`, so a record inserted by hand needs one of
 * them.
 */
const Barns = collection(
  'Test.Barns',
  record({
    _id: text().optional(),
    name: text(),
    key: text().optional().secret(),
    open: flag().optional(),
    user_id: text().optional(),
    company_id: text().optional(),
  }),
  { indexes: ['company_id'] },
)
const ALL = publication('Test_Barns_All', { may: 'stores.view' })
/**
 * It sends names alone where `ALL` sends whole records, so a test that follows both can tell which
 * fields came from which.
 */
const NAMES = publication('Test_Barns_Names', { args: [text().optional()], may: 'signedIn' })
const NAMED = publication('Test_Barns_Named', {
  args: [record({ name: text().optional() }).optional()],
  may: 'signedIn',
})
const FIRST = publication('Test_Barns_First', { may: 'signedIn' })
publish(ALL, () => Barns.find())
publish(NAMES, name => Barns.find(name ? { name } : {}, { fields: { name: 1 } }))
// The default stands in for undefined only; a null that got this far would fail when it is taken
// apart. So null has to be turned into a missing argument before the body runs.
publish(NAMED, ({ name } = {}) => Barns.find(name ? { name } : {}))
publish(FIRST, () => Barns.find({}, { sort: { name: 1 }, limit: 1 }))

const add = method('Test_Barns_Add', {
  args: [record({ name: text(), key: text().optional() })],
  may: 'signedIn',
  // The owner comes from the caller and is set after the spread, so nothing in the argument could
  // replace it.
  run: barn => Barns.insert({ ...barn, user_id: currentCaller().userId, company_id: currentCaller().user?.companyId }),
})
method('Test_Barns_Change', {
  args: [text(), record({ name: text().optional(), key: text().optional() })],
  may: 'signedIn',
  run: (id, change) => Barns.update(owned(id), { $set: change }),
})
method('Test_Barns_AddThenFail', {
  args: [],
  may: 'signedIn',
  // The record is written before the failure, within the same call, so it has to be undone
  // together with it.
  run() {
    add.here({ name: 'never' })
    throw new Failure(409, 'test.refused')
  },
})
method('Test_Barns_Bales', {
  args: [whole(), flag()],
  may: 'everyone',
  run: (count, takeLong) =>
    Array.from({ length: count }, (_, i) => ({
      // A getter, so the time is spent when the answer is turned into text and not while the
      // method runs. With `takeLong` each bale keeps the server busy for 1 ms, since
      // `Number(true)` is 1; otherwise the loop ends at once.
      get bale() {
        for (const end = performance.now() + Number(takeLong); performance.now() < end;);
        return `balík slámy ${i}`
      },
    })),
})
const slow = method('Test_Slow', { args: [text()], may: 'signedIn', on: 'server' })
const order: string[] = []
answer(slow, async name => {
  order.push(`${name} begins`)
  // Gives up the turn in the middle: if a second call could begin meanwhile, its entry would stand
  // between these two.
  await new Promise(resolve => setImmediate(resolve))
  order.push(`${name} ends`)
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const roles = (...held: string[]) => ({ companyId: 'farm', roles: { farm: held } })
const barns = (client: Awaited<ReturnType<typeof server.connect>>) => client.all('Test.Barns')

test('the mirror shows the union of what subscriptions send, and fields go with the last that sends them', async () => {
  const jana = await server.person('union@farm.cz', roles('stores.view'))
  const _id = await jana.call('Test_Barns_Add', { name: 'Kolna' })
  const endNames = await jana.follow(NAMES.name)
  expect(barns(jana)).toEqual([{ _id, name: 'Kolna' }])
  const endAll = await jana.follow(ALL.name)
  expect(barns(jana)).toMatchObject([{ name: 'Kolna', company_id: 'farm' }])
  endAll()
  // Ending a subscription is not awaited, so the mirror changes only some time later. The name
  // stays, as the other subscription still sends it.
  await jana.until(() => !('company_id' in barns(jana)[0]!))
  endNames()
  await jana.until(() => !barns(jana).length)
})

test('rights count from the moment they change, also for what is being followed', async () => {
  const petr = await server.person('rights@farm.cz', roles('stores.view'))
  await petr.call('Test_Barns_Add', { name: 'Sklad' })
  await petr.follow(ALL.name)
  expect(barns(petr).length).toBeGreaterThan(0)
  // Written straight to the store and not by a call of Petr's, so the running publication has to
  // notice the change of rights by itself.
  Users.update(petr.userId, { $set: { roles: { farm: [] } } })
  await petr.until(() => !barns(petr).length)
  Users.update(petr.userId, { $set: { roles: { farm: ['stores.view'] } } })
  await petr.until(() => barns(petr).length > 0)
  await petr.call('logout')
  // Checked without waiting: the records must have been taken away before the answer to the logout
  // arrived.
  expect(barns(petr)).toEqual([])
})

test('null stands for an argument that may be left out', async () => {
  const jana = await server.person('null@farm.cz')
  await jana.call('Test_Barns_Add', { name: 'Seník' })
  await jana.follow(NAMED.name, null)
  expect(barns(jana)).toMatchObject([{ name: 'Seník' }])
})

test('a list with a limit takes in the next when one leaves', async () => {
  const eva = await server.person('first@farm.cz', { companyId: 'first', roles: {} })
  await eva.call('Test_Barns_Add', { name: 'B' })
  await eva.follow(FIRST.name)
  const a = await eva.call<string>('Test_Barns_Add', { name: 'A' })
  await eva.until(() => barns(eva).length === 1 && barns(eva)[0]!.name === 'A')
  // Renamed to C, the barn falls behind B and out of the limit of one. B must then be sent
  // although nothing about B itself has changed.
  await eva.call('Test_Barns_Change', a, { name: 'C' })
  await eva.until(() => barns(eva).length === 1 && barns(eva)[0]!.name === 'B')
})

test('what a slow line still has to carry stands before no answer', async () => {
  const jana = await server.person('slow@farm.cz', { companyId: 'slow', roles: {} })
  // Some 300,000 characters, far more than the server sends ahead without a sign that they have
  // arrived.
  for (let i = 0; i < 300; i++) Barns.insert({ name: `${i}`.padEnd(1000, 'x'), company_id: 'slow' })
  // The socket answers each ping through `pong`. While that does nothing, the server hears of
  // nothing that has arrived, as on a very slow line.
  const pong = vi.spyOn(jana.socket, 'pong').mockReturnValue()
  const arrived = jana.follow(NAMES.name)
  // The list is not awaited, so this call is made while most of it is still held back, and its
  // answer has to overtake the rest.
  await jana.call('Test_Barns_Add', { name: 'Kolna' })
  expect(barns(jana).length).toBeLessThan(150)
  // What the last ping carried. Sent back late, it tells the server that the line is free again,
  // and the other barns follow: 300 and the new one make 301.
  const [sign] = pong.mock.calls.at(-1)!
  pong.mockRestore()
  jana.socket.pong(sign)
  await arrived
  expect(barns(jana)).toHaveLength(301)
})

test('a browser that takes lists gets in one what is said at once', async () => {
  const jana = await server.person('lists@farm.cz', { companyId: 'lists', roles: {} })
  for (const name of ['Kolna', 'Seník']) Barns.insert({ name, company_id: 'lists' })
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/websocket`)
  const texts: string[] = []
  await new Promise(resolve => socket.on('open', resolve))
  // Greeting, login and subscription are sent without waiting for answers, so the subscription
  // counts on the login before it being carried out first.
  socket.send(encode(GREETING))
  socket.send(encode({ msg: 'method', id: 'a', method: 'login', params: [{ resume: jana.token }] }))
  socket.send(encode({ msg: 'sub', id: 'b', name: NAMES.name }))
  await new Promise<void>(resolve =>
    socket.on('message', data => {
      texts.push(String(data))
      if (String(data).includes('ready')) resolve()
    }),
  )
  socket.close()
  // Only the last frame is looked at: both barns and the `ready` after them must be in it
  // together.
  expect(messagesIn(texts.at(-1)!).slice(-3)).toMatchObject([
    { msg: 'added', fields: { name: 'Kolna' } },
    { msg: 'added', fields: { name: 'Seník' } },
    { msg: 'ready', subs: ['b'] },
  ])
})

test.each([
  ['a browser that unpacks gets what is long packed', true],
  ['any other program gets plain texts', undefined],
])('%s, in the order in which it was said', async (_, packed) => {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/websocket`)
  await new Promise(resolve => socket.on('open', resolve))
  socket.send(encode({ ...GREETING, packed }))
  // the last one is written in parts
  const counts = [100, 1, 400, 0, 2, 99]
  for (const [i, count] of counts.entries())
    socket.send(encode({ msg: 'method', id: `${i}`, method: 'Test_Barns_Bales', params: [count, count === 99] }))
  const frames: { isPacked: boolean; text: string }[] = []
  const answers = () =>
    frames.flatMap(({ text }) => messagesIn(text)).flatMap(message => (message.msg === 'result' ? [message] : []))
  const arrived = new Promise<void>(resolve =>
    socket.on('message', (data, isPacked) => {
      // A binary frame is a packed one, as raw deflate without a header; a text frame is taken as
      // it is.
      frames.push({ isPacked, text: String(isPacked ? inflateRawSync(data as Buffer) : data) })
      if (answers().length === counts.length) resolve()
    }),
  )
  await turnsDuring(() => arrived)
  socket.close()
  expect(answers().map(({ id, result }) => [id, (result as object[]).length])).toEqual(
    counts.map((count, i) => [`${i}`, count]),
  )
  // The length counts before packing: 100 bales make some 2,500 characters and are packed, 2 bales
  // stay far below 1000 and are sent plain. Without `packed` in the greeting every frame must be
  // text.
  expect(frames.map(({ isPacked }) => isPacked)).toEqual(frames.map(({ text }) => !!packed && text.length > 1000))
})

test('a body that fails leaves nothing of what it wrote', async () => {
  const jana = await server.person('fail@farm.cz')
  await expect(jana.call('Test_Barns_AddThenFail')).rejects.toMatchObject({ error: 409, reason: 'test.refused' })
  expect(Barns.find({ name: 'never' }).count()).toBe(0)
})

test('a secret is stored sealed, never sent, and kept when its placeholder comes back', async () => {
  const jana = await server.person('secret@farm.cz', roles('stores.view'))
  const id = await jana.call<string>('Test_Barns_Add', { name: 'Trezor', key: 'sezame' })
  const stored = () => Barns.findOne(id)!.key!
  const before = stored()
  expect(before).toMatch(/^sealed:1:/)
  await jana.follow(ALL.name)
  const shown = barns(jana).find(barn => barn._id === id)!.key as string
  expect(shown).not.toContain('sealed')
  // The client saves the whole form, with the placeholder it was shown in place of the key.
  await jana.call('Test_Barns_Change', id, { name: 'Trezor 2', key: shown })
  // The sealed text itself is compared, so the placeholder was neither stored nor sealed as if it
  // were a new key.
  expect(stored()).toBe(before)
})

test('calls of one client are carried out one after another', async () => {
  const jana = await server.person('order@farm.cz')
  // Both are sent at once; awaiting the first before the second would prove nothing about their
  // order.
  await Promise.all([jana.call('Test_Slow', 'a'), jana.call('Test_Slow', 'b')])
  expect(order).toEqual(['a begins', 'a ends', 'b begins', 'b ends'])
})

// An object such as `{ $ne: '' }` could select other records than the one meant, so it must be
// refused as an argument before it gets into a query.
test.each([
  ['an unknown method', 'Nobody_Knows', [], 404],
  ['a missing argument', 'Test_Barns_Add', [], 501],
  ['an operator in place of an id', 'Test_Barns_Change', [{ $ne: '' }, { name: 'x' }], 501],
  ['an unknown key', 'Test_Barns_Add', [{ name: 'x', user_id: 'somebody' }], 501],
  ['more arguments than there are', 'Test_Barns_Add', [{ name: 'x' }, { name: 'y' }], 501],
])('%s is refused', async (_, name, args, error) => {
  // Four of the rows expect 501, so the random number is what keeps their users apart.
  const jana = await server.person(`${error}${Math.random()}@farm.cz`)
  await expect(jana.call(name, ...args)).rejects.toMatchObject({ error })
})

test('who has not signed in is told nothing but that', async () => {
  const visitor = await server.connect()
  // The argument is wrong as well and would give 501. That 601 comes instead shows that rights are
  // checked before arguments.
  await expect(visitor.call('Test_Barns_Add', 'nonsense')).rejects.toMatchObject({ error: 601 })
  await expect(visitor.follow(NAMES.name)).rejects.toMatchObject({ error: 601 })
})

test('10,000 random frames and one of over 1 MB leave the server serving others', async () => {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/websocket`)
  await new Promise(resolve => socket.on('open', resolve))
  // Besides plain noise there are messages of known kinds with arbitrary contents, which get
  // further into the server than text that can't be read.
  const frames = await fc.sample(
    fc.oneof(
      fc.json(),
      fc.string(),
      fc
        .record({
          msg: fc.constantFrom('method', 'sub', 'connect', 'unsub'),
          id: fc.anything(),
          name: fc.anything(),
          params: fc.anything(),
        })
        .map(each => JSON.stringify(each) ?? ''),
    ),
    { numRuns: 10_000 },
  )
  for (const frame of frames) socket.send(frame)
  // Listened for before the long frame goes out, so its end can't be missed.
  const closed = new Promise(resolve => socket.on('close', resolve))
  socket.send('x'.repeat(1_100_000))
  await closed
  // A new link, as the old one is closed: if it can sign in and write, the server has outlived all
  // of it.
  const jana = await server.person('after@farm.cz')
  expect(await jana.call('Test_Barns_Add', { name: 'Stodola' })).toBeTruthy()
})

test('a page of another site can not open the socket', async () => {
  await expect(server.connect({ origin: 'https://elsewhere.example' })).rejects.toThrow('403')
  const here = await server.connect({ origin: `http://127.0.0.1:${server.port}` })
  // The 404 is an answer to a call, so the socket was opened and works; the other one was turned
  // away before it could say anything.
  await expect(here.call('Nobody_Knows')).rejects.toMatchObject({ error: 404 })
})
