// Record books of many years take seconds. They are read in threads of their own, so that nobody else waits for them.
import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import { callersFarm } from '../../accounts/server/throttle.ts'
import { openTables, settled } from '../../documents/server/engine.ts'
import { Failure } from '../../methods/failure.ts'
import type { WireError } from '../wire.ts'
import { type Context, within } from './context.ts'
import type { Answer } from './repeatedCalls.ts'
import { Places } from './turns.ts'

export interface Question {
  userId: string | undefined
  method: string
  params: readonly unknown[]
}
export interface Reply {
  written?: Uint8Array<ArrayBuffer>
  error?: WireError
  /** Milliseconds that the thread worked on it. */
  took: number
}

/** What a thread says once it can answer. */
export const READY = 'ready'

/** A result as it goes over the wire. */
export class Written {
  readonly bytes: Uint8Array
  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }
}

/** Each has the whole program in its memory, and one question at a time. */
const MOST_THREADS = availableParallelism() > 3 ? 3 : 2
/** Milliseconds of reading that others would notice. */
const LONG = 250
const HOUR = 3_600_000
/** Farms whose questions have taken long within the hour. They never have all threads, so those of the others are short. */
const slow = new Set<string>()
const places = new Places(MOST_THREADS, farm => slow.has(farm))
/** Questions of a farm that wait. Whoever asks still more is heard again once they are answered. */
const MOST_WAITING = 50
/** Seconds for one question. The books of a large farm take a few. */
const MOST_TIME = 30
/**
 * Seconds after which a question makes its farm slow while it still runs. If slow ones have all threads by then, it leaves its
 * own and is asked again once they have one for it.
 */
const SOON_SLOW = 1

/** Without an answer the question has to be asked again. */
type Told = (answer: Answer | undefined, took: number) => void

let start: (() => Worker) | undefined
/** With who waits for the answer that each is at. */
const threads = new Map<Worker, Told | undefined>()
/** What has yet to load the program. A question that waits for that is no long one. */
let beginning: Worker | undefined

/** `file` is what runs in a thread: it opens the same data to read them, loads the areas, and calls `answerApart`. */
export function startReader(file: URL, folder: string): void {
  // the threads themselves can make none
  openTables()
  start = () => new Worker(file, { workerData: folder })
  haveOneFree()
}

export function endReader(): void {
  start = undefined
  for (const thread of threads.keys()) void thread.terminate()
  threads.clear()
  beginning = undefined
}

export const hasReader = (): boolean => start !== undefined

/** Carries out a method that only reads. The caller's next call need not wait for it. */
export const readApart = (context: Context, method: string, params: readonly unknown[]): Promise<Answer> =>
  within(context, async () => {
    if (places.waitingOf(callersFarm()) < MOST_WAITING) context.unblock()
    let answer: Answer | undefined
    while (!answer)
      answer = await places.take(async () => {
        // whoever has lost his link asks anew
        if (context.connection?.isOpen() === false || context.gone?.aborted)
          return { error: new Failure('link.lost', 'common.connectionLost') }
        // what the caller has written just before is a part of it
        await new Promise<void>(settled)
        return ask({ userId: context.userId, method, params }, callersFarm())
      })
    return answer
  })

/** The first of them has read the most, and has it at hand. */
const free = (): Worker | undefined => [...threads].find(([, told]) => !told)?.[0]

/** A thread takes seconds to begin, and the next who asks should not wait for that. */
function haveOneFree(): void {
  if (start && !beginning && threads.size < MOST_THREADS && !free()) started(start)
}
const soonHaveOneFree = () => setTimeout(haveOneFree, LONG).unref()

function ask(question: Question, farm: string): Promise<Answer | undefined> {
  return new Promise(resolve => {
    const thread = free() ?? started(start!)
    const another = soonHaveOneFree()
    const stop = (failure?: Failure) => {
      void thread.terminate()
      lose(thread, failure, Infinity)
      haveOneFree()
    }
    const end = setTimeout(() => {
      console.error(`A reader was ended: ${question.method} took more than ${MOST_TIME} s`)
      stop(new Failure(413, 'common.tookTooLong'))
    }, MOST_TIME * 1000).unref()
    let soon: NodeJS.Timeout | undefined
    const watch = () => {
      soon = setTimeout(() => {
        noteSlow(farm)
        if (places.slowHaveAll) stop()
      }, SOON_SLOW * 1000).unref()
    }
    if (thread === beginning) thread.once('message', watch)
    else watch()
    threads.set(thread, (answer, took) => {
      clearTimeout(another)
      clearTimeout(end)
      clearTimeout(soon)
      if (took > LONG) noteSlow(farm)
      resolve(answer)
    })
    thread.postMessage(question)
  })
}

function noteSlow(farm: string): void {
  if (slow.has(farm)) return
  slow.add(farm)
  setTimeout(() => slow.delete(farm), HOUR).unref()
}

function started(start: () => Worker): Worker {
  const thread = start()
  thread.unref()
  threads.set(thread, undefined)
  beginning = thread
  thread.on('message', (reply: Reply | typeof READY) => {
    if (reply === READY) {
      beginning = undefined
      soonHaveOneFree()
      return
    }
    const { written, error, took } = reply
    const tell = threads.get(thread)
    if (!tell) return
    threads.set(thread, undefined)
    if (error) tell({ error: new Failure(error.error, error.reason, error.details) }, took)
    else tell({ result: written && new Written(written) }, took)
  })
  thread.on('error', (error: Error) => {
    console.error('A reader has ended:', error)
    lose(thread, new Failure(500, 'common.serverError'))
  })
  return thread
}

/** What it was at fails with it. */
function lose(thread: Worker, failure?: Failure, took = 0): void {
  const tell = threads.get(thread)
  threads.delete(thread)
  if (beginning === thread) beginning = undefined
  tell?.(failure && { error: failure }, took)
}
