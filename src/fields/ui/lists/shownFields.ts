import { computed, type WritableComputedRef } from 'vue'
import { act, commit, stateOf } from '../../../platform/browser.ts'
import type { FieldsState } from '../../store/fieldsStore.ts'

/** What the lists of fields and soil blocks are asked for; other screens follow and change it through the store. */
export function useShownFields() {
  const state = computed(() => stateOf('fieldsStore'))
  const setting = <K extends 'showTable' | 'defaultSort'>(path: K): WritableComputedRef<FieldsState[K]> =>
    computed({
      get: () => state.value[path],
      set(value) {
        commit('fieldsStore/updateField', { path, value })
        void act('fieldsStore/updateSettings', { [path]: value })
      },
    })
  return {
    filters: computed(() => state.value.filters),
    cropsOptions: computed(() => state.value.cropsOptions),
    showTable: setting('showTable'),
    sort: setting('defaultSort'),
  }
}
