import { store } from '../../../platform/browser.ts'
import type { Zonation } from '../../data/zonation.ts'
import type { DynacropState } from '../../store/dynacropStore.ts'

export const state = (): DynacropState => (store.state as { dynacropStore: DynacropState }).dynacropStore
export const dispatch = (action: string, given?: unknown): Promise<unknown> =>
  store.dispatch(`dynacropStore/${action}`, given)
export const commit = (mutation: string, value: unknown): void => store.commit(`dynacropStore/${mutation}`, value)
export const selectedZonation = (): Zonation | undefined =>
  (store.getters as Record<string, Zonation | undefined>)['dynacropStore/selectedZonationObj']
