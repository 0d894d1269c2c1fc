/*
 * Sends real requests to a server in the same process and checks which addresses it answers, how
 * fairly it reads from busy connections, and whose address it believes. Routes made for the tests
 * raise the counters in `done` or park their answers in `held`, so a test can see how far the
 * server has read. These counters are shared and the order of tests matters: the exact totals hold
 * only while no earlier test has called the same routes. The frame policy is checked without a
 * request.
 */
import { once } from 'node:events'
import { request } from 'node:http'
import { connect } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { callersPlace } from '../../accounts/server/throttle.ts'
import { settings } from '../../settings/server/settings.ts'
import { testServer, turnsDuring } from '../../testing.ts'
import { policyFor } from './policy.ts'
import { route } from './routes.ts'

/** Requests that were begun, and pieces of their bodies that were read. */
const done = { requests: 0, pieces: 0 }
route('GET', '/test/place', 'everyone', () => {
  done.requests++
  return callersPlace()
})
route('POST', '/test/body', 'everyone', async ({ raw }) => {
  // Listening for data is also what makes the body flow; without it the end would never come.
  raw.on('data', () => done.pieces++)
  await once(raw, 'end')
  return 'ended'
})

const held: (() => void)[] = []
route('GET', '/test/held', 'everyone', () => new Promise<string>(answer => held.push(() => answer('done'))))

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  settings.behindProxy = true
  server = await testServer()
})
afterAll(async () => {
  settings.behindProxy = false
  await server.close()
})

test.each([
  ['/pole/12/note.edit?note_id=5', 200],
  ['/evidence/denik-nafty/tisk/1.1.2026', 200],
  // a page that asks for a file of a former build must learn that it is gone
  ['/assets/old.js', 404],
  ['/zprava.pdf', 404],
  ['/api/position?id=1', 404],
  ['/api/positions/?id=1', 404],
  ['//api/positions/', 404],
  ['/?id=1&lat=49.7&lon=15', 404],
])('%s is answered with %i', async (path, status) => {
  const answer = await fetch(`http://127.0.0.1:${server.port}${path}`)
  // A refusal needs a content type too: without the header the second member would be undefined,
  // not false.
  expect([answer.status, answer.headers.get('content-type')?.includes('html')]).toEqual([status, status === 200])
})

test('a body that no address takes is not waited for', async () => {
  const headers = { 'content-type': 'application/json' }
  const sent = request({ port: server.port, method: 'POST', path: '/nowhere', headers })
  // The body is never finished, so a server that waited for its end would leave this test without
  // an answer.
  sent.write('[1,')
  const status = await new Promise(resolve => sent.on('response', answer => resolve(answer.statusCode)))
  // Breaking off an unfinished request may raise an error, which would be thrown if nobody
  // listened for it.
  sent.on('error', () => {}).destroy()
  expect(status).toBe(404)
})

test.each([
  ['a thousand requests one behind the other', 'requests', 'GET /test/place HTTP/1.1\r\nhost: x\r\n\r\n'.repeat(1000)],
  [
    'a body in ten thousand pieces',
    'pieces',
    `POST /test/body HTTP/1.1\r\nhost: x\r\ntransfer-encoding: chunked\r\n\r\n${'1\r\nx\r\n'.repeat(10_000)}0\r\n\r\n`,
  ],
] as const)('%s let others in between', async (_, kind, sent) => {
  const all = kind === 'requests' ? 1000 : 10_000
  const socket = connect(server.port, '127.0.0.1')
  await once(socket, 'connect')
  let [before, most] = [0, 0]
  await turnsDuring(
    async () => {
      socket.write(sent)
      // Each round gives the event loop back to the server, which runs in this same process.
      while (done[kind] < all) await new Promise(setImmediate)
    },
    () => {
      // Keeps the greatest leap of the counter between two calls; it must stay below 200 of the
      // requests, or 2,000 of the pieces.
      most = Math.max(most, done[kind] - before)
      before = done[kind]
    },
  )
  socket.destroy()
  expect(done[kind]).toBe(all)
  expect(most).toBeLessThan(all / 5)
})

test('however many connections bring long bodies from one address, who comes from another is served meanwhile', async () => {
  const body = `transfer-encoding: chunked\r\n\r\n${'1\r\nx\r\n'.repeat(10_000)}0\r\n\r\n`
  // The test before has left its 10,000 pieces here.
  done.pieces = 0
  const sockets = Array.from({ length: 30 }, () => connect(server.port, '127.0.0.1'))
  for (const socket of sockets)
    socket.write(`POST /test/body HTTP/1.1\r\nhost: x\r\nx-forwarded-for: 192.0.2.1\r\n${body}`)
  while (!done.pieces) await new Promise(setImmediate)
  // All connections come from the same local address, so only this header tells the two callers
  // apart.
  const headers = { 'x-forwarded-for': '192.0.2.2' }
  await turnsDuring(async () => {
    for (let i = 0; i < 5; i++) await (await fetch(`http://127.0.0.1:${server.port}/test/place`, { headers })).text()
  })
  // Five requests in a row were answered before a quarter of the 300,000 pieces had been read.
  expect(done.pieces).toBeLessThan(70_000)
  while (done.pieces < 300_000) await new Promise(setImmediate)
  sockets.forEach(socket => socket.destroy())
})

test('while many requests of a connection wait for an answer, no more are read there', async () => {
  const socket = connect(server.port, '127.0.0.1')
  socket.write('GET /test/held HTTP/1.1\r\nhost: x\r\n\r\n'.repeat(1000))
  while (held.length < 20) await new Promise(setImmediate)
  for (let turn = 0; turn < 100; turn++) await new Promise(setImmediate)
  // The limit of 20 is looked at between portions, and the first one of 2,048 bytes already holds
  // 56 of these 36-byte requests.
  expect(held.length).toBeLessThan(100)
  let answered = 0
  while (answered < 1000) {
    // Emptied while it is read, since answering lets the server read on and park new requests; if
    // it didn't, the loop around this would never reach 1000.
    for (const answer of held.splice(0)) {
      answered++
      answer()
    }
    await new Promise(setImmediate)
  }
  socket.destroy()
})

test('what somebody says of his address counts less than what the proxy adds', async () => {
  const headers = { 'x-forwarded-for': '192.0.2.1, 192.0.2.2' }
  const answer = await fetch(`http://127.0.0.1:${server.port}/test/place`, { headers })
  // A proxy appends the address it has seen itself, so the last entry counts and those before it
  // are only claims.
  expect(await answer.text()).toBe('192.0.2.2')
})

test('an open page can ask whether the server is there, and so learns that its files were replaced', async () => {
  const answer = await fetch(`http://127.0.0.1:${server.port}/`, { method: 'HEAD' })
  expect(answer.ok).toBe(true)
})

// Of these, just the address with a single name behind `/widget/` may be framed; its query makes
// no difference.
test.each([
  ['/widget/5f3c?x=1', '*'],
  ['/widget/', "'none'"],
  // opens the whole program
  ['/widget/5f3c/pole', "'none'"],
  ['/senzory/', "'none'"],
])('%s may stand in frames of %s', (path, frames) => {
  expect(policyFor(path)).toContain(`frame-ancestors ${frames}`)
})
