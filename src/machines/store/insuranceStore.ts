import type { Module } from 'vuex'
import { feedback } from '../../widgets/offers.ts'
import { type InsurancePrice, InsurancePricesApi } from '../data/insurancePrices.ts'

type Edited = Parameters<typeof InsurancePricesApi.save.call>[0]

const said = (outcome: string) => feedback(`packages.ui-vue-store.components.insuranceStore.feedbacks.${outcome}`, 5000)

/** Says how it went. A failure goes on to the caller: his list tells the reason, his form keeps what was typed. */
async function told<T>(work: Promise<T>, failed: string, success?: string): Promise<T> {
  try {
    const answer = await work
    if (success) said(success)
    return answer
  } catch (failure) {
    said(failed)
    throw failure
  }
}

const insuranceStore = {
  actions: {
    getPrices: (_, machine_id: string) =>
      told(InsurancePricesApi.getByMachineId.call({ machine_id }), 'pricesNotLoaded'),
    savePrice: (_, price: Edited) => told(InsurancePricesApi.save.call(price), 'priceNotSaved', 'priceSaved'),
    async deletePrice(_, { _id }: Pick<InsurancePrice, '_id'>) {
      await InsurancePricesApi.remove.call({ _id })
      said('priceDeleted')
    },
  },
} satisfies Module<object, unknown>
export default insuranceStore
