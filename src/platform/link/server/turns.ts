import { performance } from 'node:perf_hooks'

/** Milliseconds of one turn of the event loop that queued work may fill before it lets others in. */
const TURN = 8

let began: number | undefined

/** Whether queued work has filled this turn. */
export function isLate(): boolean {
  if (began === undefined) {
    began = performance.now()
    setImmediate(() => (began = undefined))
  }
  return performance.now() - began > TURN
}

/** Goes on right after what runs now, or in the next turn when this one is full. Never calls back into its caller. */
export function soon(work: () => void): void {
  if (isLate()) setImmediate(work)
  else queueMicrotask(work)
}
