import { useStore } from 'vuex'
import type { ImplementsState } from '../../store/implementsStore.ts'

/** Changes through `implementsStore`, as forms need them: what the server refuses is thrown. */
export function useImplementChange() {
  const store = useStore<{ implementsStore: ImplementsState }>()
  return async (action: 'submitItem' | 'deleteItem', payload: unknown): Promise<void> => {
    if (!(await store.dispatch(`implementsStore/${action}`, payload))) throw store.state.implementsStore.refusal!
  }
}
