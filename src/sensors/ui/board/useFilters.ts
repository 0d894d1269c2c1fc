import { inject, type InjectionKey, onScopeDispose, provide, reactive, shallowRef } from 'vue'
import { startOfDay } from '../../../core/data/dates.ts'
import { getDateByPresetDate, type PresetDate } from '../../../widgets/data/presets.ts'
import type { AggType } from '../../data/measurements.ts'
import type { BoardFilters } from '../widgets/props.ts'

export interface TabFilter {
  period: PresetDate
  /** The last one with a name: whoever gives up his own dates returns to it. */
  savedPeriod: PresetDate
  aggType: AggType
  /** Dates of one's own. */
  from?: Date
  to?: Date
}

const kept: InjectionKey<Record<string, TabFilter>> = Symbol('filters')
/** A page that keeps them has them still when its board is built anew for another width. */
export const keepFilters = (): void => provide(kept, reactive({}))

/** What each tab shows of the past, by the tab's id. "Today" goes on at midnight. */
export function useFilters() {
  const today = shallowRef(startOfDay(new Date()).getTime())
  const timer = setInterval(() => (today.value = startOfDay(new Date()).getTime()), 60_000)
  onScopeDispose(() => clearInterval(timer))

  const filters = inject(kept, () => reactive<Record<string, TabFilter>>({}), true)
  function filterOf(tabId: string): TabFilter {
    filters[tabId] ??= { period: 'today', savedPeriod: 'today', aggType: 'hourly' }
    // not what stands above, whose changes nobody would see
    return filters[tabId]
  }

  function rangeOf({ period, savedPeriod, from, to }: TabFilter): { from: Date; to: Date } {
    if (period === 'custom' && from && to) return { from, to }
    const { dateFrom, dateTo } = getDateByPresetDate(period === 'custom' ? savedPeriod : period, new Date(today.value))
    return { from: dateFrom!, to: dateTo! }
  }
  return {
    filterOf,
    shownOf(tabId: string): BoardFilters {
      const filter = filterOf(tabId)
      const range = rangeOf(filter)
      // a month is told whole, by its first day
      if (filter.aggType === 'monthly') range.from = new Date(range.from.getFullYear(), range.from.getMonth())
      return { period: filter.period, aggType: filter.aggType, ...range }
    },
  }
}
