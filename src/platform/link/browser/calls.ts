import { effect, pauseTracking, resetTracking, shallowReactive } from '@vue/reactivity'
import { tryOut } from '../../documents/browser/mirror.ts'
import { randomId, seededIds } from '../../documents/ids.ts'
import { type AnyMethod, perform, setRoad } from '../../methods/method.ts'
import type { Failure } from '../../methods/failure.ts'
import type { Caller } from '../../rights/caller.ts'
import { t } from '../../texts/texts.ts'
import { callServer, disconnect } from './link.ts'
import { tellOutcome, tellSuccess } from './outcome.ts'
import { isSilent } from './pulse.ts'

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
    // the server knows more, and may well carry it out
    return { hasWritten: true, drop() {} }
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

/** Of which the page has said that they wait: it also says how they ended, for their forms may be closed by then. */
const announced = new Set<Promise<unknown>>()

function tellEnd(work: Promise<unknown>, failure?: Failure): void {
  if (!announced.delete(work) || failure?.error === 'link.cancelled') return
  if (failure) tellOutcome(t('shell.connection.refused', { reason: t(failure.reason || 'common.serverError') }))
  else if (!announced.size) tellSuccess(t('shell.connection.sent'))
}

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
 * Takes a call back: what `method.call(…)` gave fails at once. If the server had carried it out by then, the frame says so
 * as soon as that is known.
 */
export const cancel = (work: Promise<unknown>): void => cancels.get(work)?.()

let begun: Promise<unknown>[] | undefined
/** Starts somebody's work and gives it with a way to take back the calls that it begins with. */
export function revocable<T>(start: () => T): [work: T, revoke: () => void] {
  const outer = begun
  const mine: Promise<unknown>[] = (begun = [])
  try {
    return [start(), () => mine.forEach(cancel)]
  } finally {
    begun = outer
  }
}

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
  begun?.push(work)
  if (trace?.hasWritten) {
    changes.add(work)
    work.then(
      () => tellEnd(work),
      (failure: Failure) => tellEnd(work, failure),
    )
  }
  return work
}

async function within(method: AnyMethod, args: unknown[]): Promise<unknown> {
  return method.run && perform(method, args)
}

export function openRoad(): void {
  addEventListener('beforeunload', askBeforeLeaving)
  effect(() => void (isSilent() && changes.forEach(work => announced.add(work))))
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
