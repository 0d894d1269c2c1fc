import type { Module, MutationTree } from 'vuex'
import { failureText, go, latest, type ModuleContext, put } from '../../platform/browser.ts'
import type { Doc, Failure } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { createRental, createRentalPlat } from '../data/factories.ts'
import { type ListedRental, type Rental, RentalsApi, type RentalsAsked } from '../data/rentals.ts'
import { rentalsMutationTypes as type } from './mutationTypes.ts'

type Draft = Partial<Rental>

/** What a new lease begins with; its dates are for people to say. */
const template = (): Draft => createRental(null, null)

const state = () => ({
  loading: true,
  items: [] as ListedRental[],
  /** The lease that was opened last. */
  item: template(),
  defaultItem: template(),
  /** Parcels for the new lease whose page opens next. */
  begun: [] as Draft['plats'],
  totalItems: 0,
  rowsPerPageItems: [5, 10, 25, 100],
  lenderTypes: [
    { label: 'packages.ui-rentals.components.RentalsList.lenderTypes.legalEntity', value: 'PO' },
    { label: 'packages.ui-rentals.components.RentalsList.lenderTypes.individual', value: 'FO' },
  ],
  /** Why the list or the lease could not be loaded. */
  failure: undefined as Failure | undefined,
})
export type RentalsState = ReturnType<typeof state>

const putDate = (member: 'valid_to' | 'valid_from' | 'signature_date' | `notice_period_${'start' | 'end'}_date`) =>
  function setDate({ item }: RentalsState, date: Date | null) {
    item[member] = date
  }

const listing = latest()
const opening = latest()

const mutations = {
  [type.SET_ITEMS]: put('items'),
  [type.SET_LOADING]: put('loading'),
  [type.SET_ITEM]: put('item'),
  [type.SET_TOTAL_ITEMS]: put('totalItems'),
  [type.SET_VALID_TO]: putDate('valid_to'),
  [type.SET_VALID_FROM]: putDate('valid_from'),
  [type.SET_SIGNATURE_DATE]: putDate('signature_date'),
  [type.SET_NOTICE_PERIOD_START_DATE]: putDate('notice_period_start_date'),
  [type.SET_NOTICE_PERIOD_END_DATE]: putDate('notice_period_end_date'),
  setBegun: put('begun'),
  setFailure: put('failure'),
} satisfies MutationTree<RentalsState>
type Context = ModuleContext<RentalsState, typeof mutations>

const rentalsStore = {
  state,
  mutations,
  actions: {
    async getRentals({ commit }: Context, { pagination, ...filters }: RentalsQuestion) {
      commit(type.SET_LOADING, true)
      const isTaken = await listing(RentalsApi.getRentals.call({ ...pagination, ...filters }), found => {
        commit(type.SET_ITEMS, found.items)
        commit(type.SET_TOTAL_ITEMS, found.totalItems)
      })
      const { failure } = listing.state
      if (!isTaken && !failure) return
      commit('setFailure', failure)
      commit(type.SET_LOADING, false)
    },

    /** A lease that is gone leads back to the list. */
    async getRental({ commit }: Context, { _id }: { _id: string }) {
      await opening(RentalsApi.getRental.call({ _id }), async rental => {
        if (rental) return commit(type.SET_ITEM, rental)
        feedback('packages.ui-rentals.components.RentalsList.contractNotExists', 5000)
        await go('rentals')
      })
      commit('setFailure', opening.state.failure)
    },

    /** Stores the opened lease; false when the server has refused it. */
    async saveItem({ state: { item } }: Context, { stopRedirect }: { stopRedirect?: boolean } = {}) {
      try {
        await RentalsApi.submitRental.call(item)
      } catch (failure) {
        feedback(failureText(failure), 5000)
        return false
      }
      feedback('packages.ui-rentals.components.RentalsList.saved', 5000)
      if (!stopRedirect) await go('rentals')
      return true
    },

    /** The page of a new lease, with these parcels. Only what somebody saves is stored: until then the land isn't leased. */
    async createEmptyRental({ commit }: Context, plats: readonly PlatSource[] = []) {
      commit('setBegun', plats.map(createRentalPlat))
      await go('rentals.edit')
      return true
    },

    /** Fails if the server refuses. */
    async removeRental(_: Context, _id: string) {
      await RentalsApi.deleteRental.call({ _id })
      feedback('packages.ui-rentals.components.RentalsList.deleted', 5000)
    },

    clearItem({ commit }: Context) {
      opening.drop()
      commit('setFailure', undefined)
      commit(type.SET_ITEM, template())
    },
  },
} satisfies Module<RentalsState, unknown>
export default rentalsStore

export type PlatSource = Parameters<typeof createRentalPlat>[0]
export type RentalsQuestion = Omit<Doc<typeof RentalsAsked>, 'page' | 'itemsPerPage' | 'sortBy' | 'sortDesc'> & {
  pagination: Pick<Doc<typeof RentalsAsked>, 'page' | 'itemsPerPage' | 'sortBy' | 'sortDesc'>
}
