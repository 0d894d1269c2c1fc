import type { ActionContext, Module } from 'vuex'
import { toDate } from '../../core/data/dates.ts'
import { failureText, latest, put } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { feedback, type ListOptions, saveFile } from '../../widgets/offers.ts'
import { type ListedPayment, type OfferedPayment, type Payment, PaymentsApi, type Range } from '../data/payments.ts'
import { paymentsMutationTypes as type } from './mutationTypes.ts'

const state = () => ({
  loading: true,
  /** Payments of one lease. */
  items: [] as Payment[],
  /** Payments of all leases in a range of months, and what ended leases may still owe in it. */
  list: [] as ListedPayment[],
  offered: [] as OfferedPayment[],
  totalItems: 0,
  rowsPerPageItems: [5, 10, 25, 100],
  pagination: { sortDesc: [true], page: 1, itemsPerPage: 10, sortBy: ['payment_date'] } as ListOptions,
  failure: undefined as Failure | undefined,
})
export type PaymentsState = ReturnType<typeof state>
type Context = ActionContext<PaymentsState, unknown>

const text = 'packages.ui-rentals.components.RentalPaymentHistory.' as const
const listing = latest()
const opening = latest()

/** Says what has been done, or why it hasn't. */
async function told<T>(work: Promise<T>, done?: string): Promise<{ answer: T } | undefined> {
  try {
    const answer = await work
    if (done) feedback(done, 5000)
    return { answer }
  } catch (failure) {
    feedback(failureText(failure), 5000)
    return undefined
  }
}

async function saveAbo(work: Promise<string>): Promise<boolean> {
  const file = await told(work)
  if (!file) return false
  if (file.answer) saveFile(new Blob([file.answer], { type: 'text/plain' }), 'payments.abo')
  else feedback(`${text}exportWithoutItems`, 5000)
  return !!file.answer
}

const paymentsStore: Module<PaymentsState, unknown> = {
  state,
  mutations: {
    [type.SET_ITEMS]: put<PaymentsState, 'items'>('items'),
    [type.SET_LIST]: put<PaymentsState, 'list'>('list'),
    [type.SET_LOADING]: put<PaymentsState, 'loading'>('loading'),
    [type.SET_TOTAL_ITEMS]: put<PaymentsState, 'totalItems'>('totalItems'),
    [type.SET_PAGINATION](now, change: Partial<ListOptions>) {
      now.pagination = { ...now.pagination, ...change }
    },
    setOffered: put<PaymentsState, 'offered'>('offered'),
    setFailure: put<PaymentsState, 'failure'>('failure'),
  },
  actions: {
    pay: async (_: Context, { _id }: Payment) => !!(await told(PaymentsApi.pay.call({ _id }), `${text}paidFeedback`)),

    async getPaymentsHistory({ commit, state: { pagination } }: Context, { rentalId }: { rentalId?: string }) {
      if (!rentalId) return
      commit(type.SET_LOADING, true)
      await opening(PaymentsApi.getPaymentsHistory.call({ ...pagination, rentalId }), found => {
        commit(type.SET_ITEMS, found.items)
        commit(type.SET_TOTAL_ITEMS, found.totalItems)
      })
      commit('setFailure', opening.state.failure)
      commit(type.SET_LOADING, false)
    },

    async getAllPayments({ commit }: Context, range: Range) {
      if (!range.start_date) return void feedback(`${text}validations.requiredMonth`, 5000)
      commit(type.SET_LOADING, true)
      const both = Promise.all([PaymentsApi.getAllPayments.call(range), PaymentsApi.getOfferedPayments.call(range)])
      const isTaken = await listing(both, ([list, offered]) => {
        commit(type.SET_LIST, list)
        commit('setOffered', offered)
      })
      const { failure } = listing.state
      if (!isTaken && !failure) return
      commit('setFailure', failure)
      commit(type.SET_LOADING, false)
    },

    changePagination({ commit }: Context, change: Partial<ListOptions>) {
      commit(type.SET_PAGINATION, change)
    },

    generateAbo: (_: Context, _id: string) => saveAbo(PaymentsApi.generateAbo.call({ _id, today: new Date() })),
    generateAboForAllPayments: (_: Context, range: Range) =>
      saveAbo(PaymentsApi.generateAboForAllPayments.call({ ...range, today: new Date() })),

    async generatePayment(_: Context, { paymentDate, priceByPeriod: price, rentalId: rental_id }: NewPayment) {
      const payment_date = toDate(paymentDate)!
      const work = PaymentsApi.generatePayment.call({ price, payment_date, rental_id })
      return !!(await told(work, `${text}paymentGenerated`))
    },

    /** Silent: the list that follows shows them. */
    generateAllPayments: async (_: Context, range: Range) =>
      !!(await told(PaymentsApi.generateAllPayments.call(range))),

    async deletePayment({ dispatch }: Context, payment: Payment) {
      const isDone = !!(await told(PaymentsApi.deletePayment.call({ _id: payment._id })))
      if (isDone) await dispatch('getPaymentsHistory', { rentalId: payment.rental_id })
      return isDone
    },
  },
}
export default paymentsStore

export interface NewPayment {
  paymentDate: Date | string
  priceByPeriod: number
  rentalId: string
}
