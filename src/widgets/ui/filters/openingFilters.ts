import { shallowRef, watch } from 'vue'
import { storageArea, userId } from '../../../platform/browser.ts'
import { publicSettings, copy, same } from '../../../platform/data.ts'
import { type Filters, selectedFilters, withFreshDates, withRemembered } from '../../data/filters.ts'
import { type FilterSet, FilterSetsApi } from '../../data/filterSets.ts'
import { defaultFilterSetId } from '../../data/userSettings.ts'

interface List {
  filters: () => Filters
  defaults: () => Filters
  /** Names the list; without it nothing is remembered. */
  type: () => string | undefined
  isRemembered: () => boolean
  hasSets: boolean
  apply: (filters: Filters, set?: FilterSet) => void
  /** What the list opens with is known, also if that is all of it. */
  opened?: () => void
}

const cache = storageArea('CACHE')

/**
 * A list opens with its own filters, over them those used last, and a set that the user has made his default goes before
 * both. What arrives after the first change of anybody else is late and dropped.
 */
export function useOpeningFilters({ filters, defaults, type, isRemembered, hasSets, apply, opened: tell }: List): void {
  const opened = copy(filters())
  const isOpening = shallowRef(true)
  // what one user filters by is no business of the next one, nor of another edition on the same device
  const key = `${publicSettings.instance}.${userId()}.${type()}.filters`

  async function remembered(): Promise<Filters | undefined> {
    if (!isRemembered() || !type()) return undefined
    return (await cache.getItem<{ filters?: Filters }>(key))?.filters
  }
  async function defaultSet(): Promise<FilterSet | undefined> {
    const id = hasSets ? defaultFilterSetId(type() ?? '') : undefined
    return id ? FilterSetsApi.findById.call({ _id: id }) : undefined
  }

  async function open() {
    const [last, set] = await Promise.allSettled([remembered(), defaultSet()])
    if (!isOpening.value) return
    isOpening.value = false
    if (set.status === 'fulfilled' && set.value)
      return apply({ ...copy(defaults()), ...withFreshDates(set.value.filters ?? {}) }, set.value)
    const values = last.status === 'fulfilled' && last.value
    if (!values) return
    const changes = selectedFilters(withFreshDates(withRemembered(defaults(), values)), defaults())
    if (Object.keys(changes).length) apply({ ...copy(filters()), ...changes })
  }
  // the device answers while the page is being drawn
  void open().finally(tell)

  watch(
    filters,
    now => {
      if (isOpening.value && same(now, opened)) return
      isOpening.value = false
      // what nobody has chosen follows the list: a usual season is another one next year
      if (isRemembered() && type()) void cache.setItem(key, { filters: copy(selectedFilters(now, defaults())) })
    },
    { deep: true },
  )
}
