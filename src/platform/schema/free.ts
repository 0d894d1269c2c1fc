const deepest = 100
const treacherous = new Set(['__proto__', 'constructor', 'prototype'])

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

/** Objects and lists in one value. No sound one has as many, while one that holds itself has them without end. */
const mostParts = 1_000_000

/**
 * Whether a value that nobody checks can be copied, stored and sent: no deeper than a recursive walk bears, and without
 * keys that would reach a prototype.
 */
export function harmless(value: unknown): boolean {
  let parts = 0
  let level: unknown[] = [value]
  for (let depth = 0; level.length; depth++) {
    if (depth > deepest) return false
    const next: unknown[] = []
    for (const one of level) {
      if (typeof one !== 'object' || one === null || one instanceof Date) continue
      if (++parts > mostParts) return false
      if (Array.isArray(one)) {
        for (const entry of one) next.push(entry)
        continue
      }
      for (const key of Object.keys(one)) {
        if (treacherous.has(key)) return false
        next.push((one as Record<string, unknown>)[key])
      }
    }
    level = next
  }
  return true
}

export function copied(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copied)
  if (value instanceof Date) return new Date(value)
  return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, one]) => [key, copied(one)])) : value
}
