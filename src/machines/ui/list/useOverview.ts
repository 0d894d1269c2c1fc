import { computed, ref, watch } from 'vue'
import { useStore } from 'vuex'
import { failureText } from '../../../platform/browser.ts'
import { type Failure, same } from '../../../platform/data.ts'
import { feedback, type Filters } from '../../../widgets/offers.ts'

interface Overview {
  filters: Filters & { dateFrom: Date | null; dateTo: Date | null; showTransports: boolean }
  defaultFilters: Filters
  fetchingStatistics: boolean
  fetchingTimeline: boolean
  refusal: Failure | undefined
}

/** What the lists of machines and of implements do alike with the module of the store that holds them. */
export function useOverview<State extends Overview>(module: 'machinesStore' | 'implementsStore') {
  const store = useStore<Record<typeof module, State>>()
  const state = computed(() => store.state[module])
  const dispatch = (action: string, payload?: unknown) => store.dispatch(`${module}/${action}`, payload)

  /** It narrows the list alone, so no sums are asked for with each letter. */
  const search = ref('')
  const filters = computed({
    get: (): Filters => ({ ...state.value.filters, search: search.value }),
    set({ search: wanted, ...value }: Filters) {
      search.value = typeof wanted === 'string' ? wanted : ''
      if (!same(value, state.value.filters)) store.commit(`${module}/updateField`, { path: 'filters', value })
    },
  })
  const defaultFilters = computed((): Filters => ({ ...state.value.defaultFilters, search: '' }))
  watch(
    () => state.value.filters,
    () => {
      void dispatch('fetchStatistics')
      void dispatch('fetchTimeline')
    },
  )

  /** What is refused is told; the list then stands as before. */
  async function changed(action: string, payload?: unknown) {
    if (!(await dispatch(action, payload))) feedback(failureText(state.value.refusal), 5000)
  }

  return {
    state,
    changed,
    search,
    filters,
    defaultFilters,
    clearFilters: () => (filters.value = defaultFilters.value),
    reloadData: () => void dispatch('fetchData'),
    /** What its graph is told of the period. */
    period: computed(() => {
      const { dateFrom, dateTo, showTransports } = state.value.filters
      const { fetchingStatistics, fetchingTimeline } = state.value
      return {
        loadingGraphData: fetchingStatistics || fetchingTimeline,
        showTransports,
        timelineFromDate: dateFrom ?? new Date(),
        timelineToDate: dateTo ?? new Date(),
      }
    }),
  }
}
