/*
 * Holds the payments of one lease and those of all leases in a range, and carries out what is done
 * with them: paying, taking back, ordering at the bank, generating and deleting. Actions call the
 * server through PaymentsApi, and most pass the call to told, which turns a failure into a message
 * and nothing as the answer. Work that the server refuses as done before goes through perhapsAgain
 * first, which asks whether to repeat it. Lists are loaded through latest, so a slow older answer
 * doesn't overwrite a newer one.
 */
import type { Module, MutationTree } from 'vuex'
import { toDate } from '../../core/data/dates.ts'
import { crowns, formatDate } from '../../core/data/formatting.ts'
import { failureText, latest, type ModuleContext, put } from '../../platform/browser.ts'
import { type Failure, t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { feedback, feedbackWithUndo, type ListOptions, saveFile } from '../../widgets/offers.ts'
import { ordersIn } from '../data/abo.ts'
import { type ListedPayment, type OfferedPayment, type Payment, PaymentsApi, type Range } from '../data/payments.ts'
import { paymentsMutationTypes as type } from './mutationTypes.ts'

/**
 * A function, so that each store made from the module gets its own state. Loading starts as true,
 * before the first list has been asked for.
 */
const state = () => ({
  loading: true,
  /** Payments of one lease. */
  items: [] as ListedPayment[],
  /** Payments of all leases in a range of months, that range, and what leases may owe beside them. */
  list: [] as ListedPayment[],
  range: undefined as Range | undefined,
  offered: [] as OfferedPayment[],
  totalItems: 0,
  rowsPerPageItems: [5, 10, 25, 100],
  pagination: { sortDesc: [true], page: 1, itemsPerPage: 10, sortBy: ['payment_date'] } as ListOptions,
  failure: undefined as Failure | undefined,
})
export type PaymentsState = ReturnType<typeof state>

const text = 'packages.ui-rentals.components.RentalPaymentHistory.' as const
/**
 * Two of them, so that opening the history of a lease doesn't make an answer for the whole list
 * count as outdated.
 */
const listing = latest()
const opening = latest()

/** Says what has been done, or why it hasn't. */
async function told<T>(work: Promise<T>, done?: string): Promise<{ answer: T } | undefined> {
  // The answer is wrapped, so a false or empty one can still be told from a failure: work that
  // answers false gives an object, and a failure gives undefined.
  try {
    const answer = await work
    if (done) feedback(done, 5000)
    return { answer }
  } catch (failure) {
    feedback(failureText(failure), 5000)
    return undefined
  }
}

/**
 * What comes with a 409. Orders bring the time they were made, payments their date and price, and
 * each question reads just its own part.
 */
interface Done {
  ordered: Date
  payment_date: Date
  price: number
}
/** What has been done before is done again only by somebody who says so. */
async function perhapsAgain<T>(
  work: (again?: { again: true }) => Promise<T>,
  ask: (done: Done) => { title: string; message: string; buttonConfirmationText: string },
): Promise<T | undefined> {
  try {
    // The await is needed: without it a refusal would leave this function uncaught and no question
    // would follow.
    return await work()
  } catch (failure) {
    const { error, details } = failure as Failure
    // Anything but a 409 is a real failure and goes on to whoever called, who tells it.
    if (error !== 409) throw failure
    // Stays open until the dialog is answered. Agreeing runs the work again, and its result or
    // failure settles the promise. Closing without agreeing settles it with undefined, so the
    // caller can finish without a message.
    return new Promise((answer, fail) => {
      // Must be set before the dialog closes; otherwise closing would answer undefined while the
      // repeated work is still running.
      let isAgreed = false
      $dialog.ConfirmationDialog({
        props: { ...ask(details as Done), confirmCallback: () => work({ again: true }).then(answer, fail) },
        // what was left waiting for a signal is still answered
        on: { 'on-confirm': () => (isAgreed = true), close: () => isAgreed || answer(undefined) },
      })
    })
  }
}

/** Gives how many payments the file has: a colleague may have paid or ordered some that are still listed. */
async function saveAbo(work: Promise<string | undefined>): Promise<number> {
  const file = await told(work)
  // Nothing comes back after a failure, which has been told by now, or after a declined question;
  // both count as no payments.
  if (file?.answer === undefined) return 0
  if (file.answer) saveFile(new Blob([file.answer], { type: 'text/plain' }), 'payments.abo')
  else feedback(`${text}exportWithoutItems`, 5000)
  // Counted in the text of the file, not in the list of the store.
  return ordersIn(file.answer)
}

const mutations = {
  [type.SET_ITEMS]: put('items'),
  [type.SET_LIST]: put('list'),
  [type.SET_LOADING]: put('loading'),
  [type.SET_TOTAL_ITEMS]: put('totalItems'),
  // Merged into what stands: a change of the page alone keeps the ten rows and the sorting by
  // date.
  [type.SET_PAGINATION](now, change: Partial<ListOptions>) {
    now.pagination = { ...now.pagination, ...change }
  },
  setRange: put('range'),
  setOffered: put('offered'),
  setFailure: put('failure'),
} satisfies MutationTree<PaymentsState>
type Context = ModuleContext<PaymentsState, typeof mutations>

const paymentsStore = {
  state,
  mutations,
  actions: {
    async pay(_: Context, { _id, paid_on }: Pick<Payment, '_id' | 'paid_on'>) {
      // The day is left out of the call if it isn't given, rather than sent as undefined.
      const asked = { _id, ...(paid_on && { paid_on }) }
      return !!(await told(PaymentsApi.pay.call(asked), `${text}paidFeedback`))
    },
    async unpay(_: Context, { _id }: Payment) {
      // An answer of false isn't a failure: it chooses the other message, and the action still
      // gives true.
      const done = await told(PaymentsApi.unpay.call({ _id }))
      if (done) feedback(done.answer ? 'rentals.payment.takenBack' : 'rentals.payment.takenBackGone', 8000)
      return !!done
    },
    async payOrdered(_: Context, { payments, paid_on }: { payments: readonly Payment[]; paid_on: Date }) {
      const done = await told(PaymentsApi.payOrdered.call({ ids: payments.map(({ _id }) => _id), paid_on }))
      if (!done) return false
      // The server answers with the ids that it marked. Of five sent, two may have been paid
      // already; undoing then takes back three and leaves those two alone.
      const undo = async () => {
        // others may have marked some before him
        for (const _id of done.answer) await PaymentsApi.unpay.call({ _id })
      }
      feedbackWithUndo(t('rentals.payment.allPaid', { count: done.answer.length }), undo)
      return true
    },

    async getPaymentsHistory({ commit, state: { pagination } }: Context, { rentalId }: { rentalId?: string }) {
      // Without a lease nothing is asked, and loading stays as it was.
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
      // The list and the offers are taken together: if either call fails, neither is committed, so
      // what is shown belongs to one range.
      const both = Promise.all([PaymentsApi.getAllPayments.call(range), PaymentsApi.getOfferedPayments.call(range)])
      const isTaken = await listing(both, ([list, offered]) => {
        commit(type.SET_LIST, list)
        commit('setRange', range)
        commit('setOffered', offered)
      })
      const { failure } = listing.state
      // Not taken and no failure means that a newer request has overtaken this one. It will end
      // the loading itself, so nothing is touched here.
      if (!isTaken && !failure) return
      commit('setFailure', failure)
      commit(type.SET_LOADING, false)
    },

    // Changes the state alone; the history has to be asked for again to follow it.
    changePagination({ commit }: Context, change: Partial<ListOptions>) {
      commit(type.SET_PAGINATION, change)
    },

    // The first call goes without again. If the server says that the order was made before, the
    // question names that date, and agreeing sends the same call with again set.
    generateAbo: (_: Context, _id: string) =>
      saveAbo(
        perhapsAgain(
          again => PaymentsApi.generateAbo.call({ _id, today: new Date(), ...again }),
          ({ ordered }) => ({
            title: t('rentals.abo.againTitle'),
            message: t('rentals.abo.againMessage', { date: formatDate(ordered) }),
            buttonConfirmationText: t('rentals.abo.again'),
          }),
        ),
      ),
    /** A file that was made before, for whoever has lost it. */
    repeatAbo: (_: Context, ordered: Date) => saveAbo(PaymentsApi.repeatAbo.call({ ordered, today: new Date() })),
    // Asks no question: a refusal is told like any other failure.
    generateAboForAllPayments: (_: Context, range: Range) =>
      saveAbo(PaymentsApi.generateAboForAllPayments.call({ ...range, today: new Date() })),

    async generatePayment(
      _: Context,
      { paymentDate, priceByPeriod: price, rentalId: rental_id, ...claim }: NewPayment,
    ) {
      // Turns the names of the form into those of the server. The date must be readable, since the
      // result of toDate is taken as present. What remains in claim goes along untouched.
      const asked = { price, payment_date: toDate(paymentDate)!, rental_id, ...claim }
      // The answer is wrapped as due, because the server may answer nothing after a success, while
      // undefined here means that the question was declined.
      const work = perhapsAgain(
        again => PaymentsApi.generatePayment.call({ ...asked, ...again }).then(due => ({ due })),
        ({ payment_date, price }) => ({
          title: t('rentals.payment.againTitle'),
          message: t('rentals.payment.againMessage', { date: formatDate(payment_date), price: crowns(price) }),
          buttonConfirmationText: t('rentals.payment.again'),
        }),
      )
      // Undefined after a failure as well as after a declined question. The first has been told by
      // now, and the second needs no message.
      const done = (await told(work))?.answer
      const { paid_on } = claim
      // The day of paying goes first, even if the server also named a due date; the plain message
      // is left for when neither is known.
      if (done && paid_on) feedback(t('rentals.payment.paidSaved', { date: formatDate(paid_on) }), 5000)
      else if (done?.due) feedback(t('rentals.payment.standsFor', { date: formatDate(done.due) }), 5000)
      else if (done) feedback(`${text}paymentGenerated`, 5000)
      return !!done
    },
    // An offer is named to the server by its lease, term and period together.
    async dismissOffer(_: Context, { rental, term_id, period }: OfferedPayment) {
      return !!(await told(PaymentsApi.dismissOffer.call({ rental_id: rental._id, term_id, period })))
    },

    /** Silent: the list that follows shows them. */
    generateAllPayments: async (_: Context, range: Range) =>
      !!(await told(PaymentsApi.generateAllPayments.call(range))),

    /** Fails if the server refuses. */
    deletePayment: (_: Context, { _id }: Payment) => PaymentsApi.deletePayment.call({ _id }),
  },
} satisfies Module<PaymentsState, unknown>
export default paymentsStore

/**
 * What the form sends. The date may still be text, which generatePayment converts before the call.
 */
export interface NewPayment {
  paymentDate: Date | string
  priceByPeriod: number
  rentalId: string
  /** What it is for, if that is known. */
  term_id?: string
  period?: string
  /** If it has been paid already. */
  paid_on?: Date
}
