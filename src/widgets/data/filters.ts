import { copy, same } from '../../platform/data.ts'
import { getDateByPresetDate } from './presets.ts'

/** The values of a list's filters, one key a filter; `search` is the text of its search field. */
export type Filters = Record<string, unknown>

export const isEmpty = (value: unknown): boolean =>
  value === undefined ||
  value === null ||
  value === '' ||
  (typeof value === 'object' && !(value instanceof Date) && !Object.keys(value).length)

/** The filters in force: those that differ from the list's defaults. An emptied field counts as an empty one. */
export function selectedFilters(filters: Filters, defaults: Filters): Filters {
  const keys = new Set([...Object.keys(defaults), ...Object.keys(filters)])
  const chosen = [...keys].filter(key => {
    const [now, usual] = [filters[key], defaults[key]]
    return !same(now, usual) && !(isEmpty(now) && isEmpty(usual))
  })
  return Object.fromEntries(chosen.map(key => [key, filters[key]]))
}

/** A period is one filter, whether it was chosen by its name or by its days. */
const withoutEnd = (key: string) => (key === 'presetDate' ? 'date' : key.replace(/^(date\w*)(From|To)$/, '$1'))

/** What the filter button counts: the search has its own field, and each custom attribute is a filter of its own. */
export function selectedFiltersCount(selected: Filters): number {
  const { search: _, customAttributes, ...others } = selected
  return new Set(Object.keys(others).map(withoutEnd)).size + Object.keys(customAttributes ?? {}).length
}

/** The filters with what was remembered over them; a filter that the list no longer has stays out. */
export function withRemembered(defaults: Filters, remembered: Filters): Filters {
  const known = Object.entries(remembered).filter(([key]) => Object.hasOwn(defaults, key))
  return { ...copy(defaults), ...copy(Object.fromEntries(known)) }
}

/** A saved set as it counts today: a named period is that of the day on which it is used. */
export function withFreshDates(filters: Filters): Filters {
  const { presetDate } = filters
  if (typeof presetDate !== 'string' || !presetDate || presetDate === 'custom') return filters
  return { ...filters, ...getDateByPresetDate(presetDate) }
}

/** A set that names a period keeps no dates of its own. */
export function withoutPresetDates(filters: Filters): Filters {
  if (!filters.presetDate || filters.presetDate === 'custom') return filters
  return Object.fromEntries(Object.entries(filters).filter(([key]) => key !== 'dateFrom' && key !== 'dateTo'))
}

/** Why a list is narrowed: by one filter in force. */
export interface FilterChip {
  name: string
  icon?: string | undefined
  label: string
}
