// Writes confirmed a second, each on disk before its answer: 200 clients against one. The clients have threads of
// their own, so that they don't take the server's time.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { collection, currentCaller, method, record, text } from '../src/platform/data.ts'
import { Client, testServer } from '../src/platform/testing.ts'

const THREADS = 4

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
  const threads = Array.from(
    { length: THREADS },
    () => new Worker(new URL(import.meta.url), { workerData: { port: server.port, token, clients: 200 / THREADS } }),
  )
  const told = (thread: Worker) => new Promise<number>(resolve => thread.once('message', resolve))
  await Promise.all(threads.map(told))

  /** Writes a second of so many clients in each of these threads. */
  async function measure(which: Worker[], clients: number): Promise<number> {
    const counts = which.map(thread => {
      thread.postMessage(clients)
      return told(thread)
    })
    return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0)
  }
  await measure(threads, 200 / THREADS)
  const alone = await measure(threads.slice(0, 1), 1)
  const together = await measure(threads, 200 / THREADS)
  const ratio = together / alone
  console.log(`1 client ${alone.toFixed()} writes a second, 200 clients ${together.toFixed()}`)
  console.log(`ratio ${ratio.toFixed(1)} (at least 5)`)
  await server.close()
  rmSync(folder, { recursive: true })
  process.exit(ratio < 5 ? 1 : 0)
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

async function write({ port, token, clients }: { port: number; token: string; clients: number }): Promise<void> {
  const writers = await Promise.all(Array.from({ length: clients }, () => Client.connect(port)))
  await Promise.all(writers.map(client => client.call('login', { resume: token })))
  parentPort!.on('message', (count: number) => {
    void perSecond(writers.slice(0, count), 3).then(each => parentPort!.postMessage(each))
  })
  parentPort!.postMessage(0)
}

await (isMainThread ? serve() : write(workerData as Parameters<typeof write>[0]))
