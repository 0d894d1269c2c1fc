import { performance } from 'node:perf_hooks'
import { parentPort } from 'node:worker_threads'
import { encode } from '../wire.ts'
import { Context } from './context.ts'
import { toWire } from './errors.ts'
import { performed } from './perform.ts'
import { type Question, READY, type Reply } from './reader.ts'

/** Answers what the server asks this thread, written out as browsers get it. */
export function answerApart(): void {
  parentPort?.on('message', ({ userId, method, params }: Question) => {
    const begun = performance.now()
    const tell = (reply: Omit<Reply, 'took'>) =>
      parentPort?.postMessage(
        { ...reply, took: performance.now() - begun },
        reply.written ? [reply.written.buffer] : [],
      )
    performed(new Context(() => userId), method, ...params)
      .then(result => tell({ written: new TextEncoder().encode(encode(result ?? null)) }))
      .catch((error: unknown) => tell({ error: toWire(error) }))
  })
  parentPort?.postMessage(READY)
}
