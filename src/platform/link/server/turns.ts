import { AsyncResource } from 'node:async_hooks'
import { performance } from 'node:perf_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Cursor } from '../../documents/collection.ts'
import { callersFarm } from '../../accounts/server/throttle.ts'
import { addUnder } from '../../lists/lists.ts'
import { context } from './context.ts'

/** Milliseconds of one turn of the event loop that queued work may fill before it lets others in. */
const TURN = 8
/** So many small steps of one piece of work are done at once, however busy the server is: most are whole with them. */
export const AT_ONCE = 20

let began: number | undefined

/** Whether queued work has filled this turn. */
export function isLate(): boolean {
  if (began === undefined) {
    began = performance.now()
    setImmediate(() => (began = undefined))
  }
  return performance.now() - began > TURN
}

/** What waits, by the person or place whose it is; whose turn is next stands first. */
const lines = new Map<string, (() => void)[]>()
let going = false

/** Goes on in a later turn. However much one has waiting, between two pieces of it all others have their turn. */
export function later(work: () => void, whose = 'server'): void {
  addUnder(lines, whose, AsyncResource.bind(work))
  if (going) return
  going = true
  setImmediate(goOn)
}

function goOn(): void {
  try {
    do takeNext()()
    while (lines.size && !isLate())
  } finally {
    going = lines.size > 0
    if (going) setImmediate(goOn)
  }
}

function takeNext(): () => void {
  const [[whose, line]] = lines as unknown as [[string, (() => void)[]]]
  const next = line.shift()!
  lines.delete(whose)
  if (line.length) lines.set(whose, line)
  return next
}

/** Goes on right after what runs now, or in a later turn when this one is full. Never calls back into its caller. */
export function soon(work: () => void, whose: string): void {
  // others may have called this, too, before any of them goes on
  queueMicrotask(() => (isLate() ? later(work, whose) : work()))
}

/**
 * Places for what takes long. A farm has one at a time, and however much it has to do, the next turn is another's. Those that
 * are slow leave a place to the others.
 */
export class Places {
  private readonly most: number
  private readonly isSlow: (farm: string) => boolean
  private readonly taken = new Set<string>()
  /** Who waits, by farm; the one whose turn is next stands first. */
  private readonly lines = new Map<string, Set<() => void>>()

  constructor(most: number, isSlow: (farm: string) => boolean = () => false) {
    this.most = most
    this.isSlow = isSlow
  }

  private get slowOnes(): number {
    return [...this.taken].filter(this.isSlow).length
  }
  /** Some are only found to be slow once they have a place. */
  get slowHaveAll(): boolean {
    return this.slowOnes >= this.most
  }

  waitingOf(farm: string): number {
    return this.lines.get(farm)?.size ?? 0
  }

  /** Does the work as soon as there is a place, unless the one who asked is `gone` by then. */
  async take<R>(work: () => Promise<R>, gone?: AbortSignal, farm = callersFarm()): Promise<R> {
    await new Promise<void>((begin, leave) => {
      const line = this.lines.get(farm) ?? new Set()
      this.lines.set(farm, line.add(begin))
      gone?.addEventListener('abort', () => {
        line.delete(begin)
        leave(gone.reason as Error)
      })
      this.beginNext()
    })
    try {
      return await work()
    } finally {
      this.taken.delete(farm)
      this.beginNext()
    }
  }

  private beginNext(): void {
    if (this.taken.size >= this.most) return
    const letsSlowIn = this.slowOnes < this.most - 1
    for (const [farm, line] of this.lines) {
      if (this.taken.has(farm) || (!letsSlowIn && this.isSlow(farm))) continue
      this.lines.delete(farm)
      const [begin] = line
      if (!begin) continue
      line.delete(begin)
      if (line.size) this.lines.set(farm, line)
      this.taken.add(farm)
      return begin()
    }
  }
}

const turns = new Places(1)
/**
 * Whatever takes long comes here between its steps: each time only one keeps others waiting, and what nobody waits for any
 * more ends.
 */
export async function turn(): Promise<void> {
  await turns.take(() => nextTurn())
  context()?.endIfLeft()
}

/** Before a step that may come hundreds of times at once. */
export async function whenFree(): Promise<void> {
  if (isLate()) await turn()
}

/** Milliseconds of changes after which others have their turn, unless the one who changes says otherwise. */
const PORTION = 20

/**
 * Gives a long list in portions, so that others are answered in between: each is for one transaction, and ends after so many
 * milliseconds or items. What is not taken of one comes with the next.
 */
export async function* inPortions<T>(
  all: readonly T[],
  { ms = Infinity, items = Infinity }: { ms?: number; items?: number } = { ms: PORTION },
): AsyncGenerator<Iterable<T>> {
  let next = 0
  function* portion() {
    const [last, end] = [next + items, performance.now() + ms]
    do yield all[next++]!
    while (next < all.length && next < last && performance.now() < end)
  }
  while (next < all.length) {
    yield portion()
    // also after the last one: what it has changed stands before anybody is told
    await turn()
  }
}

/** Goes through a list whose length somebody outside has chosen, so that others are served meanwhile. */
export async function* inTurns<T>(all: Iterable<T>): AsyncGenerator<T> {
  for (const each of all) {
    await whenFree()
    yield each
  }
}

/** So many documents are read at once, in a few milliseconds. */
const READ_AT_ONCE = 100

/** The documents of which a farm may have very many, read so that others are served meanwhile. */
export async function* readInTurns<D>({ collection, selector, options }: Cursor<D>): AsyncGenerator<Readonly<D>> {
  const found = collection.find(selector, { fields: { _id: 1 } }).frozen()
  for await (const portion of inPortions(found, { items: READ_AT_ONCE })) {
    const _id = { $in: [...portion].map(document => document._id) }
    yield* inTurns(collection.find({ $and: [{ _id }, selector] }, options).frozen() as readonly Readonly<D>[])
  }
}

/** Removes what has grown old, of all farms. */
export async function removeInTurns<D>({ collection, selector }: Cursor<D>): Promise<void> {
  for (;;) {
    const found = collection.find(selector, { fields: { _id: 1 }, limit: READ_AT_ONCE }).frozen()
    if (!found.length) return
    collection.remove({ _id: { $in: found.map(document => document._id) } })
    await turn()
  }
}
