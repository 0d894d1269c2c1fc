import type { Land } from '../../core/data/geometry/index.ts'
import type { MapScreen } from './screen.ts'

/** The edited outline as it is, and as it was before each change. */
export function outlineHistory(state: Pick<MapScreen['state'], 'editedFieldSteps'>) {
  let current: Land | null = null
  let former: Land[] = []
  const countSteps = () => (state.editedFieldSteps = former.length)

  return {
    /** An outline that is put on the map is no change by itself. */
    goOnFrom: (outline: Land | null): void => void (current = outline),
    remember(changed: Land | null): void {
      if (!current || !changed || JSON.stringify(current) === JSON.stringify(changed)) return
      former.push(current)
      current = changed
      countSteps()
    },
    /** Gives the outline before the last change; nothing if there was none. */
    takeBack(): Land | undefined {
      const before = former.pop()
      countSteps()
      return before
    },
    clear(): void {
      current = null
      former = []
      countSteps()
    },
  }
}
