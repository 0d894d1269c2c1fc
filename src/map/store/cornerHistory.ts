import type { GripEvent } from '../engine/handles.ts'
import type { MapScreen } from './screen.ts'

/** Corners of a new field's closed shapes are moved and removed by hand, and each time that can be taken back. */
export function cornerHistory({ state, library }: Pick<MapScreen, 'library'> & { state: object }, changed: () => void) {
  /** Each takes one change back. */
  let steps: (() => void)[] = []
  /** Several corners that are changed together are one step. */
  let isOneStep = false
  function together(work: () => void): void {
    isOneStep = true
    work()
    isOneStep = false
  }
  function tell(isCornerRemoved = false): void {
    Object.assign(state, { creationFieldSteps: steps.length, isCornerRemoved })
    changed()
  }

  return {
    follow(shape: google.maps.Polygon): void {
      const path = shape.getPath()
      let corners = [...path.getArray()]
      function remember(isRemoved?: boolean): void {
        const before = corners
        corners = [...path.getArray()]
        steps.push(() => {
          together(() => {
            path.clear()
            for (const corner of before) path.push(corner)
          })
          corners = before
        })
        tell(isRemoved)
      }
      for (const change of ['set_at', 'insert_at', 'remove_at'])
        path.addListener(change, () => void (isOneStep || remember()))
      shape.addListener('rightclick', (event: GripEvent) => {
        // two corners are no land
        if (path.getLength() - (event.alike?.length ?? 1) < 3) return
        let removed = 0
        together(() => (removed = library.removeCorners([path], event)))
        if (removed) remember(true)
      })
    },
    undo(): void {
      steps.pop()?.()
      tell()
    },
    clear(): void {
      steps = []
      tell()
    },
  }
}
