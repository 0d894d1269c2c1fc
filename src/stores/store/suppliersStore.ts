import type { Module } from 'vuex'
import { answered } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'
import { type Supplier, SuppliersApi } from '../data/suppliers.ts'

const suppliersStore = {
  actions: {
    loadSuppliers: async (): Promise<Supplier[]> => (await answered(SuppliersApi.findAllSupliers.call()))?.answer ?? [],
    async saveSupplier(_: unknown, { _id, name }: { _id?: string; name: string }): Promise<Supplier | null> {
      const saved = await answered(SuppliersApi.createOrUpdateSupplier.call({ _id, name }))
      if (!saved) feedback('packagas.ui-vue-store.components.suppliersStore.feedbacks.suNotSaved', 5000)
      return saved?.answer ?? null
    },
    /** Fails if the server refuses. */
    deleteSupplier: (_: unknown, { _id }: { _id: string }): Promise<void> => SuppliersApi.removeSupplier.call({ _id }),
  },
} satisfies Module<object, unknown>

export default suppliersStore
