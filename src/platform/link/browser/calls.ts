import { pauseTracking, resetTracking, shallowReactive } from '@vue/reactivity'
import { tryOut } from '../../documents/browser/mirror.ts'
import { randomId, seededIds } from '../../documents/ids.ts'
import { type AnyMethod, perform, setRoad } from '../../methods/method.ts'
import type { Caller } from '../../rights/caller.ts'
import { callServer, disconnect } from './link.ts'

/** Set while a method is tried on the mirror, ahead of the server's answer. */
let trying: Pick<Caller, 'newId'> | undefined
export const trial = () => trying

/** What the body writes is seen at once. Its failure means nothing: only the server's answer counts. */
function tried(method: AnyMethod, args: unknown[], seed: string): { hasWritten: boolean; drop: () => void } {
  const outer = trying
  trying = { newId: seededIds(seed) }
  try {
    return tryOut(() => perform(method, args))
  } catch {
    return { hasWritten: false, drop() {} }
  } finally {
    trying = outer
  }
}

const cancels = new WeakMap<Promise<unknown>, () => void>()
/** Calls whose changes the page shows already, though the server has not confirmed them. */
const changes = shallowReactive(new Set<Promise<unknown>>())

/** How many changes of this page still wait for the server; reactive. */
export const waitingChanges = (): number => changes.size
export const cancelChanges = (): void => changes.forEach(cancel)

let leaving = false
/** For good: the program itself leaves the page, and nobody is asked about what still waits. */
export function letGo(): void {
  leaving = true
  disconnect()
}

/** What waits is lost with the page, whether it is closed or loaded anew. */
function askBeforeLeaving(event: BeforeUnloadEvent): void {
  if (!leaving && waitingChanges()) event.preventDefault()
}

/**
 * Takes a call back: what `method.call(…)` gave fails at once, and what had not been sent by then never is. One that was
 * under way may still be carried out; the page then shows what it did.
 */
export const cancel = (work: Promise<unknown>): void => cancels.get(work)?.()

/** A call is tried here and made there; the trial's traces go once the server's own have arrived. */
function made(method: AnyMethod, args: unknown[]): Promise<unknown> {
  const seed = randomId()
  const trace = method.run && tried(method, args, seed)
  const answer = callServer(method.name, args, seed)
  const work = answer.result.finally(() => {
    trace?.drop()
    changes.delete(work)
  })
  cancels.set(work, answer.cancel)
  if (trace?.hasWritten) changes.add(work)
  return work
}

async function within(method: AnyMethod, args: unknown[]): Promise<unknown> {
  return method.run && perform(method, args)
}

export function openRoad(): void {
  addEventListener('beforeunload', askBeforeLeaving)
  setRoad((method, args) => {
    if (trying) return within(method, args)
    // whoever asks anew when his question changes doesn't mean what the method reads
    pauseTracking()
    try {
      return made(method, args)
    } finally {
      resetTracking()
    }
  })
}
