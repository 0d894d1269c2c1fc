import { same } from '../../documents/selector.ts'
import type { Change } from '../../documents/types.ts'

/**
 * Who changed a field last, for as long as somebody else may have it open. In memory alone: after a restart a conflict
 * is noticed all the same, only without a name.
 */
const changers = new Map<string, string>()
const MOST = 50_000
/** No form names a part by a longer path. Each part repeats the names above it, and somebody may choose very long ones. */
const LONGEST_PATH = 200

type Fields = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

/** Fields that differ, and of a record within them its own, by dotted paths. */
function changedIn(before: Fields, after: Fields, above = ''): string[] {
  return [...new Set([...Object.keys(before), ...Object.keys(after)])].flatMap(name => {
    const [one, other] = [before[name], after[name]]
    if (same(one, other)) return []
    const path = above + name
    if (path.length > LONGEST_PATH) return []
    const parts = isRecord(one) || isRecord(other)
    return [path, ...(parts ? changedIn(isRecord(one) ? one : {}, isRecord(other) ? other : {}, `${path}.`) : [])]
  })
}

export function noteChanger({ id, before, after }: Change, userId: string | undefined): void {
  if (!before || !after || !userId) return
  for (const path of changedIn(before, after)) {
    const key = `${id}/${path}`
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
