// Writes confirmed a second, each on disk before its answer: 200 clients against one. The clients have a thread of
// their own, so that they don't take the server's time.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { collection, currentCaller, method, record, text } from '../src/platform/data.ts'
import { Client, testServer } from '../src/platform/testing.ts'

interface Measured {
  alone: number
  together: number
}

async function serve(): Promise<void> {
  const Works = collection('Bench.Works', record({ user_id: text(), note: text() }), { indexes: ['user_id'] })
  method('Bench_Add', {
    args: [text()],
    may: 'signedIn',
    run: note => Works.insert({ user_id: currentCaller().userId!, note }),
  })
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const server = await testServer(folder)
  const { token } = await server.person('writer@bench.cz')
  const clients = new Worker(new URL(import.meta.url), { workerData: { port: server.port, token } })
  const { alone, together } = await new Promise<Measured>(resolve => clients.once('message', resolve))
  console.log(`1 client ${alone.toFixed()} writes a second, 200 clients ${together.toFixed()}`)
  console.log(`ratio ${(together / alone).toFixed(1)} (at least 8)`)
  await server.close()
  rmSync(folder, { recursive: true })
  process.exit(0)
}

async function perSecond(writers: Client[], seconds: number): Promise<number> {
  const end = performance.now() + seconds * 1000
  let confirmed = 0
  const write = async (writer: Client) => {
    while (performance.now() < end) {
      await writer.call('Bench_Add', 'x'.repeat(300))
      confirmed++
    }
  }
  await Promise.all(writers.map(write))
  return confirmed / seconds
}

async function write({ port, token }: { port: number; token: string }): Promise<void> {
  const clients = await Promise.all(Array.from({ length: 200 }, () => Client.connect(port)))
  await Promise.all(clients.map(client => client.call('login', { resume: token })))
  await perSecond(clients, 1)
  const alone = await perSecond(clients.slice(0, 1), 3)
  parentPort!.postMessage({ alone, together: await perSecond(clients, 3) } satisfies Measured)
}

await (isMainThread ? serve() : write(workerData as { port: number; token: string }))
