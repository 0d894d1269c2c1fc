import { AsyncResource } from 'node:async_hooks'
import { performance } from 'node:perf_hooks'
import { callersFarm } from '../../accounts/server/throttle.ts'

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

const queue: (() => void)[] = []
let going = false

/** Goes on in a later turn, after all who wait already: one who has much to do doesn't keep the others from theirs. */
export function later(work: () => void): void {
  queue.push(AsyncResource.bind(work))
  if (going) return
  going = true
  setImmediate(goOn)
}

function goOn(): void {
  try {
    do queue.shift()!()
    while (queue.length && !isLate())
  } finally {
    going = queue.length > 0
    if (going) setImmediate(goOn)
  }
}

/** Goes on right after what runs now, or in a later turn when this one is full. Never calls back into its caller. */
export function soon(work: () => void): void {
  if (isLate()) later(work)
  else queueMicrotask(work)
}

/** Who waits for a turn, by farm; the farm whose turn is next stands first. */
const lines = new Map<string, (() => void)[]>()

/**
 * Whatever takes long comes here between its steps: each time only one keeps others waiting, and however much a farm has to
 * do, the next turn is another's.
 */
export function turn(): Promise<void> {
  const farm = callersFarm()
  return new Promise(begin => {
    if (!lines.size) setImmediate(beginNext)
    const line = lines.get(farm)
    if (line) line.push(begin)
    else lines.set(farm, [begin])
  })
}

function beginNext(): void {
  const [farm, line] = lines.entries().next().value!
  line.shift()!()
  lines.delete(farm)
  if (line.length) lines.set(farm, line)
  if (lines.size) setImmediate(beginNext)
}

/** Before a step that may come hundreds of times at once. */
export async function whenFree(): Promise<void> {
  if (isLate()) await turn()
}

/** Goes through a list whose length somebody outside has chosen, so that others are served meanwhile. */
export async function* inTurns<T>(all: Iterable<T>): AsyncGenerator<T> {
  for (const each of all) {
    await whenFree()
    yield each
  }
}
