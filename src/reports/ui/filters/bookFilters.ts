import { onScopeDispose, type Ref, watch } from 'vue'
import { copy } from '../../../platform/data.ts'
import { logAppEvent } from '../../../shell/offers.ts'
import { noActivityFilters } from '../../../widgets/data/activityFilters.ts'
import { type FilterName, filterList } from '../../../widgets/data/filterList.ts'
import type { Filters } from '../../../widgets/data/filters.ts'
import { getDateByPresetDate } from '../../../widgets/data/presets.ts'

/** Every panel of works and records has its filters in the same order, whichever of them it has. */
export const inOrder = (names: readonly FilterName[]): FilterName[] =>
  (Object.keys(filterList) as FilterName[]).filter(name => names.includes(name))

/** What the filters of a record book begin with and go back to. */
export function usualFilters(names: readonly FilterName[], defaultValues: Filters = {}): Filters {
  const presetDate = names.includes('preset-dates') ? 'current-year' : 'custom'
  const named = typeof defaultValues.presetDate === 'string' ? getDateByPresetDate(defaultValues.presetDate) : {}
  return {
    ...noActivityFilters(),
    ...getDateByPresetDate('current-year'),
    presetDate,
    showFieldNames: names.includes('showFieldNames'),
    ...named,
    ...copy(defaultValues),
  }
}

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
