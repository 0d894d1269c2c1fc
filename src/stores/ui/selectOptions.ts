import { computed, type ComputedRef } from 'vue'
import { useStore } from 'vuex'
import type { Choice } from '../../platform/data.ts'
import type { emptyOptions, Option } from '../store/selectOptions.ts'

type Key = Exclude<keyof ReturnType<typeof emptyOptions>, 'ruleRepeatTypes'>

/** The lists that the screens of warehouses share, as the inputs of forms take them. */
export function useSelectOptions() {
  const store = useStore()
  const items = (key: Key) =>
    (store.getters as Record<string, (path: string) => Option[]>)['storesStore/getField']!(`selectOptions.${key}.items`)
  return {
    items,
    choices: (key: Key): ComputedRef<Choice[]> =>
      computed(() => items(key).map(({ text, value }) => ({ label: text, value }))),
    /** Without ids the whole list is asked for, once. */
    load: (action: string, id?: string | null): Promise<unknown> =>
      store.dispatch(`storesStore/${action}`, id ? { list: [id] } : {}),
  }
}
