import { computed, type ComputedRef } from 'vue'
import { useStore } from 'vuex'
import type { Choice } from '../../platform/data.ts'
import { type emptyOptions, type Option, serverOptions } from '../store/selectOptions.ts'

type Key = Exclude<keyof ReturnType<typeof emptyOptions>, 'ruleRepeatTypes'>

/** The lists that the screens of warehouses share, as the inputs of forms take them. */
export function useSelectOptions() {
  const store = useStore()
  const load = (action: string, id?: string | null): Promise<unknown> =>
    store.dispatch(`storesStore/${action}`, id ? { list: [id] } : {})
  const items = (key: Key) =>
    (store.getters as Record<string, (path: string) => Option[]>)['storesStore/getField']!(`selectOptions.${key}.items`)
  return {
    items,
    choices: (key: Key): ComputedRef<Choice[]> =>
      computed(() => items(key).map(({ text, value }) => ({ label: text, value }))),
    /** Without ids the whole list is asked for, once. */
    load,
    /** What a list names may have been renamed since. One that it offers no more is still told to who holds it. */
    async renew(action: keyof typeof serverOptions, held?: string | null): Promise<void> {
      store.commit('storesStore/updateField', {
        path: `selectOptions.${serverOptions[action][0]}.allItems`,
        value: false,
      })
      await load(action)
      if (held) await load(action, held)
    },
  }
}
