import { copy } from '../../platform/data.ts'
import { workFilters } from './filterList.ts'
import type { Filters } from './filters.ts'

export { ALL } from './filterList.ts'

/** Filters of work records as they stand when nothing is filtered. */
export const noActivityFilters = (): Filters =>
  Object.assign({}, ...Object.values(workFilters).map(({ values }) => copy(values))) as Filters
