import { AsyncResource } from 'node:async_hooks'
import { performance } from 'node:perf_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Cursor } from '../../documents/collection.ts'
import { callersFarm, callersPlace } from '../../accounts/server/throttle.ts'
import { addUnder } from '../../lists/lists.ts'
import { context } from './context.ts'
import { rested } from './debts.ts'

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

/** What waits from one address. */
interface Origin {
  /** By the person or connection whose it is; whose turn is next stands first. */
  lines: Map<string, (() => void)[]>
  /** Milliseconds that its last piece took, for which others go first. */
  owes: number
}
/** The one whose turn is next stands first. */
const origins = new Map<string, Origin>()
let going = false

/**
 * Goes on in a later turn. However much one has waiting, between two pieces of it all others have their turn: first those from
 * other addresses, as somebody may open any number of accounts, then those from his own.
 */
export function later(work: () => void, whose = 'server', from = whose): void {
  let origin = origins.get(from)
  if (!origin) origins.set(from, (origin = { lines: new Map(), owes: 0 }))
  addUnder(origin.lines, whose, AsyncResource.bind(work))
  if (going) return
  going = true
  setImmediate(goOn)
}

function goOn(): void {
  // a turn begins with its first piece, however long that takes
  isLate()
  const [from, origin] = nextOrigin()
  const begun = performance.now()
  try {
    doNext(origin)
  } finally {
    // a piece often goes on by itself right after this, as the answer to a request does: all of that is its turn
    queueMicrotask(() =>
      process.nextTick(() => {
        origin.owes = performance.now() - begun
        if (!origin.lines.size) origins.delete(from)
        going = origins.size > 0
        if (!going) return
        if (isLate()) setImmediate(goOn)
        else goOn()
      }),
    )
  }
}

function doNext({ lines }: Origin): void {
  const [[whose, line]] = lines as unknown as [[string, (() => void)[]]]
  const next = line.shift()!
  lines.delete(whose)
  if (line.length) lines.set(whose, line)
  next()
}

function nextOrigin(): [string, Origin] {
  for (;;) {
    const [[from, origin]] = origins as unknown as [[string, Origin]]
    origins.delete(from)
    origins.set(from, origin)
    if (origin.owes < 1) return [from, origin]
    origin.owes--
  }
}

/** Goes on right after what runs now, or in a later turn when this one is full. Never calls back into its caller. */
export function soon(work: () => void, whose: string, from = whose): void {
  // others may have called this, too, before any of them goes on
  queueMicrotask(() => (isLate() ? later(work, whose, from) : work()))
}

/** What waits of a farm, and the address that it comes from. */
interface Line {
  waiting: Set<() => void>
  from: string
}

/**
 * Places for what takes long. A farm has one at a time, and however much it has to do, the next turn is another's, of another
 * address if one waits there. Those that are slow leave a place to the others, and one address has no more than `mostFrom`.
 */
export class Places {
  private readonly most: number
  private readonly isSlow: (farm: string) => boolean
  private readonly mostFrom: number
  /** The address of each farm that has one. */
  private readonly taken = new Map<string, string>()
  /** Who waits, by farm; the one whose turn is next stands first. */
  private readonly lines = new Map<string, Line>()

  constructor(most: number, isSlow: (farm: string) => boolean = () => false, mostFrom = most) {
    this.most = most
    this.isSlow = isSlow
    this.mostFrom = mostFrom
  }

  private get slowOnes(): number {
    return [...this.taken.keys()].filter(this.isSlow).length
  }
  /** Some are only found to be slow once they have a place. */
  get slowHaveAll(): boolean {
    return this.slowOnes >= this.most
  }

  waitingOf(farm: string): number {
    return this.lines.get(farm)?.waiting.size ?? 0
  }

  /** Does the work as soon as there is a place, unless the one who asked is `gone` by then. */
  async take<R>(work: () => Promise<R>, gone?: AbortSignal, farm = callersFarm(), from = callersPlace()): Promise<R> {
    await new Promise<void>((begin, leave) => {
      const line = this.lines.get(farm) ?? { waiting: new Set(), from }
      line.waiting.add(begin)
      this.lines.set(farm, line)
      gone?.addEventListener('abort', () => {
        line.waiting.delete(begin)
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
      if ([...this.taken.values()].filter(from => from === line.from).length >= this.mostFrom) continue
      this.lines.delete(farm)
      const [begin] = line.waiting
      if (!begin) continue
      line.waiting.delete(begin)
      if (line.waiting.size) this.lines.set(farm, line)
      this.letOthersGoFirst(line.from)
      this.taken.set(farm, line.from)
      return begin()
    }
  }

  private letOthersGoFirst(from: string): void {
    for (const [farm, line] of [...this.lines]) {
      if (line.from !== from) continue
      this.lines.delete(farm)
      this.lines.set(farm, line)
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
  await rested()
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
