import type { Module } from 'vuex'
import { answered } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'
import { type InsurancePrice, InsurancePricesApi } from '../data/insurancePrices.ts'

type Edited = Parameters<typeof InsurancePricesApi.save.call>[0]

const said = (outcome: string) => feedback(`packages.ui-vue-store.components.insuranceStore.feedbacks.${outcome}`, 5000)

/** True when it has worked: a dialog keeps what was typed until then. */
async function told(work: Promise<unknown>, success: string, failed: string): Promise<boolean> {
  const isDone = !!(await answered(work))
  said(isDone ? success : failed)
  return isDone
}

const insuranceStore: Module<object, unknown> = {
  actions: {
    async getPrices(_, machine_id: string): Promise<InsurancePrice[]> {
      const found = await answered(InsurancePricesApi.getByMachineId.call({ machine_id }))
      if (!found) said('pricesNotLoaded')
      return found?.answer ?? []
    },
    savePrice: (_, price: Edited) => told(InsurancePricesApi.save.call(price), 'priceSaved', 'priceNotSaved'),
    deletePrice: (_, { _id }: InsurancePrice) =>
      told(InsurancePricesApi.remove.call({ _id }), 'priceDeleted', 'priceNotDeleted'),
  },
}
export default insuranceStore
