import { computed, type ComputedRef } from 'vue'
import { act, commit, stateOf } from '../../platform/browser.ts'
import type { Choice } from '../../platform/data.ts'
import { type OptionsKey, serverOptions } from '../store/selectOptions.ts'

/** A list that the screens of warehouses share, as the inputs of forms take it. */
export const choices = (key: OptionsKey): ComputedRef<Choice[]> =>
  computed(() => stateOf('storesStore').selectOptions[key].items.map(({ text, value }) => ({ label: text, value })))

/** What a list names may have been renamed since. One that it offers no more is still told to who holds it. */
export async function renew(action: keyof typeof serverOptions, held?: string | null): Promise<void> {
  commit('storesStore/setOptions', { key: serverOptions[action][0], allItems: false })
  await act(`storesStore/${action}`)
  if (held) await act(`storesStore/${action}`, { list: [held] })
}
