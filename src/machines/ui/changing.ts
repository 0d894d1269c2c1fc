import { useStore } from 'vuex'
import type { Failure } from '../../platform/data.ts'

/** Changes through `machinesStore`, as forms need them: what the server refuses is thrown. */
export function useMachineChange() {
  const store = useStore()
  return async (action: string, payload: unknown): Promise<void> => {
    if (await store.dispatch(`machinesStore/${action}`, payload)) return
    throw (store.getters as Record<string, (path: string) => Failure>)['machinesStore/getField']!('refusal')
  }
}
