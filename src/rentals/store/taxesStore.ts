import type { Module } from 'vuex'
import type { TaxReturn } from '../data/taxes.ts'

const state = () => ({
  /** What was typed into the last return, for the next one to begin with. */
  taxReturn: {} as Partial<TaxReturn>,
})
export type TaxesState = ReturnType<typeof state>

const taxesStore: Module<TaxesState, unknown> = {
  state,
  mutations: {
    setTaxReturn(now, change: Partial<TaxReturn>) {
      now.taxReturn = { ...now.taxReturn, ...change }
    },
  },
}
export default taxesStore
