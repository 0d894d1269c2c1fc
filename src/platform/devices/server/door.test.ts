/*
 * Sends bodies over real connections to an address made with `door`, and checks whose key is found
 * in them and when a message is refused. The tests share one server, the keys of two farms and the
 * count of the day. Once oak has used up its share it stays refused, so the tests after that one
 * speak for ash or elm.
 */
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { text } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { settings } from '../../server.ts'
import { testServer } from '../../testing.ts'
import { deviceKey } from '../keys.ts'
import { door, mayTell } from './door.ts'

door('POST', '/api/echo', async (farm, { messages }) => {
  // what came with the message has been read by then
  for (let i = 0; i < 5; i++) await nextTurn()
  // A message that was too long arrives as undefined and is not counted as taken.
  return { farm, taken: [...messages].filter(Boolean).length }
})

settings.dataDir = tmpdir()
let server: Awaited<ReturnType<typeof testServer>>
const keys: Record<string, string> = {}
beforeAll(async () => {
  server = await testServer()
  for (const companyId of ['oak', 'ash']) {
    const owner = await server.person(`${companyId}@farm.cz`, { companyId, roles: { [companyId]: ['companyAdmin'] } })
    // The first call for a farm makes its key, 30 hex digits, which is the form `keyIn` looks for.
    keys[companyId] = await owner.call<string>(deviceKey.name)
  }
})
afterAll(() => server.close())

/**
 * The body goes out as written, since `JSON.stringify` could never say a key twice.
 */
async function send(body: string) {
  const answer = await fetch(`http://127.0.0.1:${server.port}/api/echo`, { method: 'POST', body })
  return { status: answer.status, ...((await answer.json()) as object) }
}
/**
 * Has the form of a key but belongs to no farm.
 */
const strange = 'a'.repeat(30)

// The last key in the text counts. With 1.1 million signs behind it the key lies outside the last
// megabyte and is found in the first; of that body the long text is dropped, so two are taken.
test.each([
  ['one that is said twice', () => `{"key":"${keys.ash}","key":"${keys.oak}"}`, { farm: 'oak', taken: 1 }],
  ['one after another program’s own', () => `{"app":{"key":"${strange}"},"key":"${keys.oak}"}`, { farm: 'oak' }],
  [
    'one before much else',
    () => `[{"key":"${keys.oak}"},"${'x'.repeat(90_000)}","${'x'.repeat(1_100_000)}"]`,
    { farm: 'oak', taken: 2 },
  ],
  [
    'one beside lists within lists',
    () => `[{"key":"${keys.oak}"},${'['.repeat(40_000)}${']'.repeat(40_000)}]`,
    { taken: 1 },
  ],
])('the key of a message is found: %s', async (_, body, answer) => {
  expect(await send(body())).toMatchObject({ status: 200, ...answer })
})

test.each([
  ['reads the answer', 0, /^HTTP\/1\.1 200/],
  ['and has broken off is let go at once', 1, /^HTTP\/1\.1 400/],
])('a device that closes its side of the connection behind its message %s', async (_, missing, answer) => {
  const body = `{"key":"${keys.oak}"}`
  const socket = connect(server.port, '127.0.0.1')
  // `end` closes only this side. With one byte missing the announced length is never reached, so
  // reading the body fails.
  socket.end(`POST /api/echo HTTP/1.1\r\nhost: x\r\ncontent-length: ${body.length + missing}\r\n\r\n${body}`)
  expect(await text(socket)).toMatch(answer)
})

test('a farm’s devices keep what is too much for one day, and no other farm’s do', async () => {
  // Steps of 10,000 use up the share quickly, then single ones fill what is left, so that not even
  // one more message fits.
  for (const count of [10_000, 1]) while (mayTell('oak', count));
  const tell = (farm: string) => send(`{"key":"${keys[farm]}"}`)
  expect(await tell('oak')).toMatchObject({ status: 429, reason: 'common.devicesTellTooMuch' })
  expect(await tell('ash')).toMatchObject({ status: 200 })
})

test('devices keep what the disk has no room for', async () => {
  const before = settings.freeDiskMegabytes
  // No disk has that much free.
  settings.freeDiskMegabytes = Infinity
  expect(await send(`{"key":"${keys.ash}"}`)).toMatchObject({ status: 507, reason: 'common.diskFull' })
  settings.freeDiskMegabytes = before
  expect(await send(`{"key":"${keys.ash}"}`)).toMatchObject({ status: 200 })
})

test('a key that a device has just used opens nothing once the farm has another', async () => {
  const owner = await server.person('elm@farm.cz', { companyId: 'elm', roles: { elm: ['companyAdmin'] } })
  const key = await owner.call<string>(deviceKey.name)
  const tell = (by: string) => send(`{"key":"${by}"}`)
  // This first use puts the key into the map of known farms; unless a new key cleared that map,
  // the old one would still be let in below.
  expect(await tell(key)).toMatchObject({ status: 200, farm: 'elm' })
  const next = await owner.call<string>(deviceKey.name, { anew: true })
  expect(await tell(key)).toMatchObject({ status: 401 })
  expect(await tell(next)).toMatchObject({ status: 200, farm: 'elm' })
})
