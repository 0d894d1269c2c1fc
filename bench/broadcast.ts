// A change that 500 connected clients see: through methods and publications, and a bare broadcast of the same bytes.
import { once } from 'node:events'
import WebSocket, { WebSocketServer } from 'ws'
import { collection, method, owned, publication, record, text } from '../src/platform/data.ts'
import { publish } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'

const CLIENTS = 500
const ROUNDS = 60

const Works = collection('Bench.Works', record({ company_id: text(), name: text(), note: text() }), {
  indexes: ['company_id'],
})
const ALL = publication('Bench_Works', { may: 'signedIn' })
publish(ALL, () => Works.find())
method('Bench_Rename', {
  args: [text(), text()],
  may: 'signedIn',
  run: (id, name) => Works.update(owned(id), { $set: { name } }),
})

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!

const server = await testServer()
const farm = { companyId: 'farm', roles: {} }
const writer = await server.person('writer@bench.cz', farm)
const id = Works.insert({ company_id: 'farm', name: 'x', note: 'x' })
const { token } = writer
const clients = await Promise.all(Array.from({ length: CLIENTS }, () => server.connect()))
for (const client of clients) {
  await client.call('login', { resume: token })
  await client.follow(ALL.name)
  // from here on both ways only count what arrives
  client.socket.removeAllListeners('message')
}

/** How long until the last client has heard, counted in raw messages so that both ways do the same at this end. */
async function round(sockets: WebSocket[], send: () => void): Promise<number> {
  const heard = sockets.map(socket => once(socket, 'message'))
  const begun = performance.now()
  send()
  await Promise.all(heard)
  return performance.now() - begun
}

let bytes = ''
clients[0]!.socket.once('message', data => (bytes = (data as Buffer).toString()))
const ours: number[] = []
for (let i = 0; i < ROUNDS; i++)
  ours.push(
    await round(
      clients.map(client => client.socket),
      () => void writer.call('Bench_Rename', id, `${'name '.repeat(40)}${i}`),
    ),
  )

const bare = new WebSocketServer({ port: 0 })
await once(bare, 'listening')
const { port } = bare.address() as { port: number }
const listeners = await Promise.all(
  Array.from({ length: CLIENTS }, async () => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`)
    await once(socket, 'open')
    return socket
  }),
)
const broadcast: number[] = []
for (let i = 0; i < ROUNDS; i++)
  broadcast.push(await round(listeners, () => bare.clients.forEach(client => client.send(bytes))))

const [a, b] = [median(ours), median(broadcast)]
console.log(`a change reaches ${CLIENTS} clients: ${a.toFixed(1)} ms, a bare broadcast ${b.toFixed(1)} ms`)
console.log(`ratio ${(a / b).toFixed(2)} (at most 1.5)`)
process.exit(0)
