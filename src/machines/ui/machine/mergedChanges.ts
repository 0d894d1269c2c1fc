import { same } from '../../../platform/data.ts'

/** Parts of a value by their names: rows of a list, or fields of a record. */
export type Parts = ReadonlyMap<string, unknown>

/**
 * What comes of two people's changes to the same beginning. `both` names the parts that each has made something else of:
 * in `mine` these are my own, in `theirs` the colleague's.
 */
export function merged(began: Parts, mine: Parts, stored: Parts): { both: string[]; mine: Parts; theirs: Parts } {
  const differs = (name: string, one: Parts, other: Parts) => !same(one.get(name) ?? null, other.get(name) ?? null)
  const changed = [...new Set([...began.keys(), ...mine.keys()])].filter(name => differs(name, began, mine))
  const both = changed.filter(name => differs(name, began, stored) && differs(name, mine, stored))
  const withMine = (names: readonly string[]): Parts => {
    const parts = new Map(stored)
    for (const name of names) {
      if (mine.has(name)) parts.set(name, mine.get(name))
      else parts.delete(name)
    }
    return parts
  }
  return { both, mine: withMine(changed), theirs: withMine(changed.filter(name => !both.includes(name))) }
}
