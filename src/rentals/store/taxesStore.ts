import type { Module } from 'vuex'
import type { TaxReturn } from '../data/taxes.ts'

const state = () => ({
  /** The year of the return that was open last; what was typed into it is the server's. */
  taxReturn: {} as Partial<Pick<TaxReturn, 'taxPeriod'>>,
})
export type TaxesState = ReturnType<typeof state>

const taxesStore = {
  state,
  mutations: {
    setTaxReturn(now, change: TaxesState['taxReturn']) {
      now.taxReturn = { ...now.taxReturn, ...change }
    },
  },
} satisfies Module<TaxesState, unknown>
export default taxesStore
