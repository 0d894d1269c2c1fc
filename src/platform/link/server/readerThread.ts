import { parentPort } from 'node:worker_threads'
import { encode } from '../wire.ts'
import { Context } from './context.ts'
import { toWire } from './errors.ts'
import { performed } from './perform.ts'
import type { Question, Reply } from './reader.ts'

/** Answers what the server asks this thread, written out as browsers get it. */
export function answerApart(): void {
  const tell = (reply: Reply) => parentPort?.postMessage(reply, reply.written ? [reply.written.buffer] : [])
  parentPort?.on('message', ({ id, userId, method, params }: Question) => {
    performed(new Context(() => userId), method, ...params)
      .then(result => tell({ id, written: new TextEncoder().encode(encode(result ?? null)) }))
      .catch((error: unknown) => tell({ id, error: toWire(error) }))
  })
}
