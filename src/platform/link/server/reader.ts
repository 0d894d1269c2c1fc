// Record books of many years take seconds. They are read in a thread of its own, so that nobody else waits for them.
import { Worker } from 'node:worker_threads'
import { callersFarm } from '../../accounts/server/throttle.ts'
import { openTables, settled } from '../../documents/server/engine.ts'
import { Failure } from '../../methods/failure.ts'
import type { WireError } from '../wire.ts'
import { type Context, within } from './context.ts'
import type { Answer } from './repeatedCalls.ts'
import { Places } from './turns.ts'

export interface Question {
  id: number
  userId: string | undefined
  method: string
  params: readonly unknown[]
}
export interface Reply {
  id: number
  written?: Uint8Array<ArrayBuffer>
  error?: WireError
}

/** A result as it goes over the wire. */
export class Written {
  readonly bytes: Uint8Array
  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }
}

/** Questions that are read at once: a short one need not wait for the books of many years. */
const places = new Places(4)
/** Questions of a farm that wait. Whoever asks still more is heard again once they are answered. */
const MOST_WAITING = 50
/** Seconds for one question. The books of a large farm take a few, and all who ask after it wait for its end. */
const MOST_TIME = 30

let start: (() => Worker) | undefined
let thread: Worker | undefined
let asked = 0
/** In the order in which the thread takes them. */
const waiting = new Map<number, { question: Question; answer: (answer: Answer) => void }>()
let clock: NodeJS.Timeout | undefined

/** `file` is what runs in the thread: it opens the same data to read them, loads the areas, and calls `answerApart`. */
export function startReader(file: URL, folder: string): void {
  // the thread itself can make none
  openTables()
  start = () => new Worker(file, { workerData: folder })
  thread = started(start)
}

export function endReader(): void {
  start = undefined
  void thread?.terminate()
  thread = undefined
}

export const hasReader = (): boolean => start !== undefined

/** Carries out a method that only reads. The caller's next call need not wait for it. */
export const readApart = (context: Context, method: string, params: readonly unknown[]): Promise<Answer> =>
  within(context, () => {
    if (places.waitingOf(callersFarm()) < MOST_WAITING) context.unblock()
    return places.take(async () => {
      // whoever has lost his link asks anew
      if (context.connection?.isOpen() === false) return { error: new Failure('link.lost', 'common.connectionLost') }
      // what the caller has written just before is a part of it
      await new Promise<void>(settled)
      return ask(context.userId, method, params)
    })
  })

function ask(userId: string | undefined, method: string, params: readonly unknown[]): Promise<Answer> {
  return new Promise(resolve => {
    const question = { id: ++asked, userId, method, params }
    waiting.set(question.id, { question, answer: resolve })
    if (waiting.size === 1) watchFirst()
    thread ??= started(start!)
    thread.postMessage(question)
  })
}

function watchFirst(): void {
  clearTimeout(clock)
  if (waiting.size) clock = setTimeout(endLongest, MOST_TIME * 1000).unref()
}

function endLongest(): void {
  const [first] = waiting.values()
  console.error(`The reader was ended: ${first?.question.method} took more than ${MOST_TIME} s`)
  void thread?.terminate()
  beginAnew(new Failure(413, 'common.tookTooLong'))
}

/** What the thread was at has ended it, and fails; the others are asked again. */
function beginAnew(failure: Failure): void {
  thread = undefined
  const [first] = waiting.values()
  if (first) waiting.delete(first.question.id)
  first?.answer({ error: failure })
  watchFirst()
  if (!waiting.size || !start) return
  thread = started(start)
  for (const { question } of waiting.values()) thread.postMessage(question)
}

function started(start: () => Worker): Worker {
  const made = start()
  made.unref()
  made.on('message', ({ id, written, error }: Reply) => {
    const answer = waiting.get(id)?.answer
    const isFirst = waiting.keys().next().value === id
    waiting.delete(id)
    if (isFirst) watchFirst()
    if (error) answer?.({ error: new Failure(error.error, error.reason, error.details) })
    else answer?.({ result: written && new Written(written) })
  })
  made.on('error', (error: Error) => {
    console.error('The reader has ended:', error)
    if (thread === made) beginAnew(new Failure(500, 'common.serverError'))
  })
  return made
}
