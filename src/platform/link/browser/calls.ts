import { tryOut } from '../../documents/browser/mirror.ts'
import { randomId, seededIds } from '../../documents/ids.ts'
import { type AnyMethod, perform, setRoad } from '../../methods/method.ts'
import type { Caller } from '../../rights/caller.ts'
import { callServer } from './link.ts'

/** Set while a method is tried on the mirror, ahead of the server's answer. */
let trying: Pick<Caller, 'newId'> | undefined
export const trial = () => trying

/** What the body writes is seen at once. Its failure means nothing: only the server's answer counts. */
function tried(method: AnyMethod, args: unknown[], seed: string): () => void {
  const outer = trying
  trying = { newId: seededIds(seed) }
  try {
    return tryOut(() => perform(method, args)).drop
  } catch {
    return () => {}
  } finally {
    trying = outer
  }
}

/** A call is tried here and made there; the trial's traces go once the server's own have arrived. */
export function openRoad(): void {
  setRoad(async (method, args) => {
    if (trying) return method.run ? perform(method, args) : undefined
    const seed = randomId()
    const drop = method.run ? tried(method, args, seed) : () => {}
    try {
      return await callServer(method.name, args, seed)
    } finally {
      drop()
    }
  })
}
