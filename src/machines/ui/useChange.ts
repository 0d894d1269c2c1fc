import { useStore } from 'vuex'
import type { Failure } from '../../platform/data.ts'
import { type Kind, KINDS } from './kinds.ts'

/** Changes through the store of machines or of implements, as forms need them: what the server refuses is thrown. */
export function useChange(kind: Kind) {
  const module = KINDS[kind].store
  const store = useStore<Record<typeof module, { refusal: Failure | undefined }>>()
  return async (action: string, payload: unknown): Promise<void> => {
    if (!(await store.dispatch(`${module}/${action}`, payload))) throw store.state[module].refusal!
  }
}
