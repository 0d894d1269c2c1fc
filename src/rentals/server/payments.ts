import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { addDays, type Day, dayOf, startOfDay, utcMidnight } from '../../core/data/dates.ts'
import { pageOf } from '../../core/data/listRequest.ts'
import { Failure, owned, ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { aboFile } from '../data/abo.ts'
import { readBankAccount } from '../data/bankAccount.ts'
import { type Claim, claimsOf, samePrice } from '../data/claims.ts'
import {
  isOverAYear,
  type ListedPayment,
  type Payment,
  Payments,
  PaymentsApi,
  type Range,
  whyNotOrdered,
} from '../data/payments.ts'
import { alive, type Rental, Rentals } from '../data/rentals.ts'
import { dueIn, isMonthly } from '../data/terms.ts'

const paymentsOf = (rental_id: string) => Payments.find({ rental_id }, { sort: { created: 1 } }).fetch()
const isOpen = ({ paid, ordered, deleted, by_hand }: Payment) => !paid && !ordered && !deleted && !by_hand

/** What a bank was told to pay stays in sight. */
export function forgetUnpaid(rental_id: string): void {
  const unpaid = { rental_id, paid: null, ordered: null, deleted: null }
  Payments.update(unpaid, { $set: { deleted: new Date() } }, { multi: true })
}

/** Makes what a lease owes between two days, each payment once. */
export function makePayments(rental: Rental, from: Day, to: Day): void {
  for (const { term, period, due, afterEnd } of adopted(rental, from, to)) {
    if (afterEnd) continue
    Payments.insert({
      ...{ user_id: rental.user_id, company_id: rental.company_id, rental_id: rental._id, term_id: term.id, period },
      ...{ price: term.payment_price, payment_date: utcMidnight(due) },
    })
  }
}

/** Tells payments for which term and period they stand, and gives the claims that have none. */
function adopted(rental: Rental, from: Day, to: Day): Claim[] {
  const claims = claimsOf(rental, paymentsOf(rental._id), from, to)
  for (const { term, period, payment } of claims) {
    if (!payment || (payment.term_id === term.id && payment.period === period)) continue
    const price = isOpen(payment) ? { price: term.payment_price } : {}
    Payments.update(payment._id, { $set: { term_id: term.id, period, ...price } })
  }
  return claims.filter(({ payment }) => !payment)
}

/** Unpaid payments take over the lease's new day and price, until a bank has them or somebody has typed his own. */
export function followLease(rental: Rental): void {
  const days = paymentsOf(rental._id)
    .map(({ payment_date }) => dayOf(payment_date))
    .sort()
  // a term that was entered anew finds its payments before its day moves on
  if (days.length) adopted(rental, days[0]!, days.at(-1)!)
  const terms = new Map(rental.payments.map(term => [term.id, term]))
  for (const payment of paymentsOf(rental._id).filter(isOpen)) {
    const term = terms.get(payment.term_id)
    if (!term?.payment_date || !(term.payment_price > 0)) continue
    if (!payment.period || payment.period.includes('-') !== isMonthly(term)) continue
    const payment_date = utcMidnight(dueIn(term, payment.period))
    if (+payment_date === Number(payment.payment_date) && samePrice(payment.price, term.payment_price)) continue
    Payments.update(payment._id, { $set: { price: term.payment_price, payment_date } })
  }
}

answer(PaymentsApi.generateAllPayments, range => {
  if (isOverAYear(range)) throw new Failure(422, 'payments.errors.greater_than_1_year')
  transact(() => {
    for (const rental of Rentals.find(ownedWhere({ ...alive })).fetch())
      makePayments(rental, dayOf(range.start_date), dayOf(range.end_date))
  })
})

const payee = { contract_number: 1, lenders: 1, bank_account_number: 1, variable_symbol: 1 } as const
const within = ({ start_date, end_date }: Range) => ({ payment_date: { $gte: start_date, $lte: end_date } })

function listed(selector: object): ListedPayment[] {
  const payments = Payments.find(ownedWhere({ deleted: null, ...selector }), { sort: { payment_date: 1, created: 1 } })
  const found = payments.fetch()
  const ids = [...new Set(found.map(({ rental_id }) => rental_id))]
  const rentals = new Map(Rentals.find(owned(ids), { fields: payee }).map(rental => [rental._id, rental]))
  return found.map(payment => ({ ...payment, rental: rentals.get(payment.rental_id) }))
}

answer(PaymentsApi.getAllPayments, range => listed(within(range)))

answer(PaymentsApi.getOfferedPayments, range => {
  if (isOverAYear(range)) return []
  return Rentals.find(ownedWhere({ ...alive, payments: { $ne: [] } }))
    .fetch()
    .flatMap(rental => {
      const { _id, contract_number, lenders, bank_account_number, variable_symbol } = rental
      return claimsOf(rental, paymentsOf(_id), dayOf(range.start_date), dayOf(range.end_date))
        .filter(({ afterEnd, payment }) => afterEnd && !payment)
        .map(({ term, due }) => ({
          rental: { _id, contract_number, lenders, bank_account_number, variable_symbol },
          ...{ payment_date: utcMidnight(due), price: term.payment_price },
        }))
    })
})

answer(PaymentsApi.getOverdue, ({ before }) => {
  const last = dayOf(addDays(before, -1))
  const first = `${Number(last.slice(0, 4)) - 1}${last.slice(4)}`
  const range = { payment_date: { $gte: startOfDay(first), $lt: before } }
  // typed ones and those of ended leases, too
  const made = Payments.find(ownedWhere({ ...range, deleted: null, paid: null })).frozen()
  const owed = made.map(({ payment_date, price }) => ({ due: dayOf(payment_date), price }))
  for (const rental of Rentals.find(ownedWhere({ ...alive })).fetch())
    for (const { due, term, payment, afterEnd } of claimsOf(rental, paymentsOf(rental._id), first, last))
      if (!payment && !afterEnd) owed.push({ due, price: term.payment_price })
  if (!owed.length) return undefined
  const [since] = owed.map(({ due }) => due).sort()
  return { price: owed.reduce((sum, { price }) => sum + price, 0), since: utcMidnight(since!) }
})

answer(PaymentsApi.getPaymentsHistory, ({ rentalId, ...page }) =>
  pageOf(Payments.find(ownedWhere({ rental_id: rentalId, deleted: null })).fetch(), page),
)

answer(PaymentsApi.generatePayment, ({ rental_id, price, payment_date }) => {
  transact(() => {
    const rental = Rentals.findOne({ $and: [owned(rental_id), { ...alive }] })
    if (!rental) throw new Failure(404, 'common.notFound')
    const day = dayOf(payment_date)
    const payments = paymentsOf(rental_id)
    const isFree = ({ payment }: Claim) => !payment || !!payment.deleted
    const claims = claimsOf(rental, payments, day, day)
    const free = claims.filter(isFree)
    const claim = free.find(({ term }) => samePrice(term.payment_price, price)) ?? free[0]
    const isThere = ({ deleted, payment_date: at, price: of }: Payment) =>
      !deleted && dayOf(at) === day && samePrice(of, price)
    // its period may have been paid on another day
    const isPaid = claims.some(
      ({ term, payment }) => payment && [payment.price, term.payment_price].some(known => samePrice(known, price)),
    )
    if (!claim && (isPaid || payments.some(isThere))) throw new Failure(409, 'rentals.payment.twice')
    Payments.insert({
      ...{ user_id: rental.user_id, company_id: rental.company_id, rental_id, price, payment_date: utcMidnight(day) },
      ...(claim && { term_id: claim.term.id, period: claim.period }),
      by_hand: !claim || !samePrice(claim.term.payment_price, price),
    })
  })
})

const standing = (_id: string) => ({ $and: [owned(_id), { deleted: null }] })

answer(PaymentsApi.pay, ({ _id }) => {
  const payment = Payments.findOne(standing(_id))
  if (!payment) throw new Failure(404, 'common.notFound')
  // the first one to say so has said when
  if (!payment.paid) Payments.update(_id, { $set: { paid: new Date() } })
})

answer(PaymentsApi.deletePayment, ({ _id }) => {
  Payments.change(standing(_id), { $set: { deleted: new Date() } })
})

const payer = () => ownerOfFarm()?.profile?.company

answer(PaymentsApi.getPayer, () => {
  const account = payer()?.accountNumber
  return readBankAccount(account) && account
})

/** The file for the bank, with the payments that can stand in it. They are marked, so that the next file leaves them out. */
function order(payments: readonly ListedPayment[], today: Date): string {
  const account = readBankAccount(payer()?.accountNumber)
  if (!account) throw new Failure(422, 'rentals.abo.noPayer')
  const ready = payments.filter(({ paid, price, rental }) => !paid && !whyNotOrdered(price, rental))
  const ids = ready.map(({ _id }) => _id)
  Payments.update({ _id: { $in: ids } }, { $set: { ordered: today } }, { multi: true })
  const orders = ready.map(({ price, payment_date, rental }) => ({
    ...{ payee: readBankAccount(rental?.bank_account_number)!, price, due: payment_date! },
    variableSymbol: rental?.variable_symbol?.trim() ?? '',
    message: `PACHTOVNE ${rental?.contract_number || dayOf(payment_date).slice(0, 4)}`,
  }))
  return aboFile(account, payer()?.name ?? '', orders, today)
}

answer(PaymentsApi.generateAbo, ({ _id, today }) =>
  transact(() => {
    const payments = listed({ _id })
    if (!payments.length) throw new Failure(404, 'common.notFound')
    return order(payments, today)
  }),
)

answer(PaymentsApi.generateAboForAllPayments, ({ today, ...range }) =>
  transact(() => order(listed({ ...within(range), paid: null, ordered: null }), today)),
)
