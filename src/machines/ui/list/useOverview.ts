import { computed, ref, watch } from 'vue'
import { act, commit, failureText, stateOf } from '../../../platform/browser.ts'
import { same } from '../../../platform/data.ts'
import { feedback, type Filters } from '../../../widgets/offers.ts'
import type { ImplementsState } from '../../store/implementsStore.ts'
import type { MachinesState } from '../../store/machinesStore.ts'
import { type Kind, KINDS } from '../kinds.ts'

export interface States {
  machine: MachinesState
  implement: ImplementsState
}

/** The list of machines or of implements, as the module of the store holds it. */
export function useOverview<K extends Kind>(kind: K) {
  const { store: module, inRoles } = KINDS[kind]
  const state = computed(() => stateOf(module) as States[K])
  const reloadData = () => void act(`${module}/fetchData`)
  // whoever is given other records sees them at once
  watch(() => inRoles().join(), reloadData, { immediate: true })

  /** It narrows the list alone, so no sums are asked for with each letter. */
  const search = ref('')
  const filters = computed({
    get: (): Filters => ({ ...state.value.filters, search: search.value }),
    set({ search: wanted, ...value }: Filters) {
      search.value = typeof wanted === 'string' ? wanted : ''
      if (!same(value, state.value.filters)) commit(`${module}/updateField`, { path: 'filters', value })
    },
  })
  const defaultFilters = computed((): Filters => ({ ...state.value.defaultFilters, search: '' }))
  watch(
    () => state.value.filters,
    () => {
      void act(`${module}/fetchStatistics`)
      void act(`${module}/fetchTimeline`)
    },
  )

  /** What is refused is told; the list then stands as before. */
  async function changed(change: Promise<boolean>) {
    if (!(await change)) feedback(failureText(state.value.refusal), 5000)
  }
  return { state, changed, search, filters, defaultFilters, reloadData }
}
