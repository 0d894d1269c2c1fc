import { computed, type WritableComputedRef } from 'vue'
import { useStore } from 'vuex'
import type { FieldsState } from '../../store/fieldsStore.ts'
import { fieldsMutations as type } from '../../store/mutationTypes.ts'

type Told = (typeof type)[keyof typeof type]

/** What the lists of fields and soil blocks are asked for; other screens follow and change it through the store. */
export function useShownFields() {
  const store = useStore<{ fieldsStore: FieldsState }>()
  const state = computed(() => store.state.fieldsStore)
  const tell = (what: Told, told?: unknown) => store.commit(`fieldsStore/${what}`, told)
  const setting = <K extends 'showTable' | 'defaultSort'>(path: K): WritableComputedRef<FieldsState[K]> =>
    computed({
      get: () => state.value[path],
      set(value) {
        store.commit('fieldsStore/updateField', { path, value })
        void store.dispatch('fieldsStore/updateSettings', { [path]: value })
      },
    })
  return {
    filters: computed(() => state.value.filters),
    cropsOptions: computed(() => state.value.cropsOptions),
    showTable: setting('showTable'),
    sort: setting('defaultSort'),
    tell,
    load: () => Promise.all(['getSettings', 'loadCropsOptions'].map(action => store.dispatch(`fieldsStore/${action}`))),
  }
}
