import { parentPort } from 'node:worker_threads'
import { encode } from '../wire.ts'
import { Context } from './context.ts'
import { toWire } from './errors.ts'
import { performed } from './perform.ts'
import { type Question, READY, type Reply } from './reader.ts'

/** A farm isn't slow because the machine is busy with others: only this thread's own work counts. */
function worked(since: NodeJS.CpuUsage): number {
  const { user, system } = process.threadCpuUsage(since)
  return (user + system) / 1000
}

/** Answers what the server asks this thread, written out as browsers get it. */
export function answerApart(): void {
  parentPort?.on('message', ({ userId, method, params }: Question) => {
    const begun = process.threadCpuUsage()
    const tell = (reply: Omit<Reply, 'took'>) =>
      parentPort?.postMessage({ ...reply, took: worked(begun) }, reply.written ? [reply.written.buffer] : [])
    performed(new Context(() => userId), method, ...params)
      .then(result => tell({ written: new TextEncoder().encode(encode(result ?? null)) }))
      .catch((error: unknown) => tell({ error: toWire(error) }))
  })
  parentPort?.postMessage(READY)
}
