import type { Change, Document } from '../../documents/types.ts'
import type { LiveQuery } from './queries.ts'

// Thousands of changes are told in pieces, and others are served in between. Until then the store has a document already, and
// those who follow it know it as it was.

/** A change of which nobody has heard yet. */
export interface Untold extends Change {
  /** Pages that have to be read anew once all is told that was changed with it. */
  pages: Set<LiveQuery>
  isOfMany: boolean
}

/** By collection and document, in the order in which they were made. */
const untold = new Map<string, Map<string, Untold[]>>()

export function noteUntold(change: Untold): void {
  let changed = untold.get(change.collection)
  if (!changed) untold.set(change.collection, (changed = new Map<string, Untold[]>()))
  const earlier = changed.get(change.id)
  if (earlier) earlier.push(change)
  else changed.set(change.id, [change])
}

/** All that is to be told of this document. */
export function takeUntold(collection: string, id: string): readonly Untold[] {
  const changed = untold.get(collection)
  const changes = changed?.get(id) ?? []
  changed?.delete(id)
  return changes
}

/** The documents that followers know otherwise than the store, as they know them. */
export function* knownOtherwise(collection: string): Iterable<Document> {
  for (const [first] of untold.get(collection)?.values() ?? []) if (first!.before) yield first!.before
}
