import { same } from '../../documents/selector.ts'
import type { Change } from '../../documents/types.ts'

/**
 * Who changed a field last, for as long as somebody else may have it open. In memory alone: after a restart a conflict
 * is noticed all the same, only without a name.
 */
const changers = new Map<string, string>()
const MOST = 50_000

export function noteChanger({ id, before, after }: Change, userId: string | undefined): void {
  if (!before || !after || !userId) return
  for (const field of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (same(before[field], after[field])) continue
    const key = `${id}/${field}`
    changers.delete(key)
    changers.set(key, userId)
  }
  // the oldest go first
  for (const key of changers.keys()) {
    if (changers.size <= MOST) break
    changers.delete(key)
  }
}

export const changerOf = (id: string, field: string): string | undefined => changers.get(`${id}/${field}`)
