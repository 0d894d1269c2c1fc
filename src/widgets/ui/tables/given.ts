// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.

/** What a list tells of a drag: an index is null where nothing left it, or nothing arrived. */
export interface DropResult {
  removedIndex: number | null
  addedIndex: number | null
  payload?: unknown
  droppedElement?: unknown
}
export interface DropEnd<P extends unknown[]> {
  index: number
  /** What the list said of itself. */
  params: P
}
type Complete<P extends unknown[]> = (
  removed: DropEnd<P>,
  added: DropEnd<P>,
  droppedElement: unknown,
  payload: unknown,
) => void

/** Two lists tell of one move, each of its own half: `complete` hears of it once, when both are known. */
export function makeDropHandler<P extends unknown[]>(complete: Complete<P>) {
  let removed: DropEnd<P> | undefined
  let added: DropEnd<P> | undefined
  let arrived: DropResult | undefined

  return (result: DropResult, ...params: P): void => {
    if (result.removedIndex !== null) removed = { index: result.removedIndex, params }
    if (result.addedIndex !== null) {
      added = { index: result.addedIndex, params }
      arrived = result
    }
    if (!removed || !added) return
    const ends = [removed, added] as const
    const { droppedElement, payload } = arrived!
    removed = added = arrived = undefined
    complete(...ends, droppedElement, payload)
  }
}
