import { onScopeDispose, type Ref, watch } from 'vue'
import { logAppEvent } from '../../../shell/offers.ts'
import { type FilterName, filterList } from '../../../widgets/data/filterList.ts'
import type { Filters } from '../../../widgets/data/filters.ts'

/** Every panel of works and records has its filters in the same order, whichever of them it has. */
export const inOrder = (names: readonly FilterName[]): FilterName[] =>
  (Object.keys(filterList) as FilterName[]).filter(name => names.includes(name))

/** A burst of changes is one event. */
const TOLD_AFTER = 1000
export function useFilterLog(filters: Ref<Filters>): void {
  let telling: ReturnType<typeof setTimeout> | undefined
  watch(filters, now => {
    clearTimeout(telling)
    telling = setTimeout(() => logAppEvent('filterChange', { ...now }), TOLD_AFTER)
  })
  onScopeDispose(() => clearTimeout(telling))
}
