import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { addDays, type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { pageOf } from '../../core/data/listRequest.ts'
import { Failure, owned, ownedWhere, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { aboFile } from '../data/abo.ts'
import { readBankAccount } from '../data/bankAccount.ts'
import {
  type Claim,
  claimsOf,
  dueNow,
  isCovered,
  isDerived,
  keptSince,
  priceNow,
  samePrice,
  supplementsNow,
  takenOver,
} from '../data/claims.ts'
import {
  isOverAYear,
  type ListedPayment,
  type OfferedPayment,
  type Payment,
  Payments,
  PaymentsApi,
  type Range,
  whyNotOrdered,
} from '../data/payments.ts'
import { alive, type Rental, Rentals } from '../data/rentals.ts'
import { distance, dueNear, isMonthly } from '../data/terms.ts'
import { earlierLeases, ownPayments } from './earlier.ts'

/** With what was sent for the same land and people under a lease that was deleted or divided since. */
const paymentsOf = (rental: Rental, earlier = earlierLeases()): Payment[] => [
  ...ownPayments(rental),
  ...earlier.sentFor(rental),
]

/** What was sent for a lease that goes or is divided counts for those that take its place. */
export function leaveToOthers(rental: Rental): void {
  for (const other of earlierLeases().relatedTo(rental)) followLease(other, other)
}

const today = () => dayOf(new Date())
/** Nobody decides on what is due later, and far dates would have no end of months before them. */
const notFar = (date: Date): Day => {
  const far = addDays(new Date(), 366)
  return dayOf(date < far ? date : far)
}

/** What a bank was told to pay stays in sight. */
export function forgetUnpaid(rental_id: string): void {
  const unpaid = { rental_id, paid: null, ordered: null, deleted: null }
  Payments.update(unpaid, { $set: { deleted: new Date() } }, { multi: true })
}

const made = ({ user_id, company_id, _id }: Rental, { term, period }: Pick<Claim, 'term' | 'period'>) => ({
  ...{ user_id, company_id, rental_id: _id, term_id: term.id, period },
})

/** Makes what a lease owes between two days, each payment once. */
export function makePayments(rental: Rental, from: Day, to: Day, earlier?: ReturnType<typeof earlierLeases>): void {
  for (const claim of claimsOf(rental, paymentsOf(rental, earlier), from, to))
    if (!claim.payment && !claim.doubt && claim.rest)
      Payments.insert({
        ...made(rental, claim),
        ...{ price: claim.rest, payment_date: utcMidnight(claim.due) },
      })
}

/** Before a lease changes: what it has owed so far, and owes this year, keeps its day by that. */
export const settleDays = (rental: Rental): void =>
  makePayments(rental, keptSince(rental), `${today().slice(0, 4)}-12-31`)

/** Payments that nobody has touched become what the lease says now. `before` is the lease as it was. */
export function followLease(rental: Rental, before: Rental): void {
  for (const [{ _id }, { term, period }] of takenOver(rental, ownPayments(rental), before))
    Payments.update(_id, { $set: { term_id: term.id, period } })
  cutSupplements(rental)
  cutRests(rental)
  const payments = paymentsOf(rental)
  for (const payment of payments.filter(isDerived)) {
    const due = isCovered(rental, payments, payment) ? undefined : dueNow(rental, payment, today())
    const price = due ? priceNow(rental, payments, payment) : 0
    if (!due || price <= 0) {
      Payments.remove(payment._id)
      continue
    }
    if (due === dayOf(payment.payment_date) && samePrice(price, payment.price)) continue
    Payments.update(payment._id, { $set: { price, payment_date: utcMidnight(due) } })
  }
  // whatever took the place of those that went
  const last = payments
    .filter(isDerived)
    .map(({ payment_date }) => dayOf(payment_date))
    .sort()
    .at(-1)
  if (last) makePayments(rental, keptSince(rental), notFar(utcMidnight(last)))
}

/** What was added for a higher price goes with that price, until it is sent. */
function cutSupplements(rental: Rental): void {
  const isOpen = ({ supplements, paid, ordered, deleted, dismissed }: Payment) =>
    supplements && !paid && !ordered && (!deleted || dismissed)
  for (const supplement of ownPayments(rental).filter(isOpen).reverse()) {
    const supplements = supplementsNow(rental, ownPayments(rental), supplement)
    if (supplements.length) Payments.update(supplement._id, { $set: { supplements, price: sumOf(supplements) } })
    else Payments.remove(supplement._id)
  }
}

/** So does what was added to an instalment that was covered in part, when more of it is covered now. */
function cutRests(rental: Rental): void {
  const isOpenRest = ({ covered, paid, ordered, deleted }: Payment) => covered && !paid && !ordered && !deleted
  for (const rest of ownPayments(rental).filter(isOpenRest).reverse()) {
    const others = paymentsOf(rental).filter(({ _id }) => _id !== rest._id)
    const claim = claimFor(rental, others, rest.term_id!, rest.period!)
    const price = claim ? round(Math.min(rest.price, claim.term.payment_price - claim.covered), 2) : 0
    if (price >= 1) Payments.update(rest._id, { $set: { price } })
    else Payments.remove(rest._id)
  }
}
const sumOf = (parts: readonly { price: number }[]) =>
  round(
    parts.reduce((sum, { price }) => sum + price, 0),
    2,
  )

answer(PaymentsApi.generateAllPayments, range => {
  if (isOverAYear(range)) throw new Failure(422, 'payments.errors.greater_than_1_year')
  transact(() => {
    const earlier = earlierLeases()
    for (const rental of Rentals.find(ownedWhere({ ...alive })).fetch())
      makePayments(rental, dayOf(range.start_date), dayOf(range.end_date), earlier)
  })
})

const within = ({ start_date, end_date }: Range) => ({ payment_date: { $gte: start_date, $lte: end_date } })
const payeeOf = ({ _id, contract_number, lenders, bank_account_number, variable_symbol }: Rental) => ({
  ...{ _id, contract_number, lenders, bank_account_number, variable_symbol },
})

function listed(selector: object): ListedPayment[] {
  const payments = Payments.find(ownedWhere({ deleted: null, ...selector }), { sort: { payment_date: 1, created: 1 } })
  const found = payments.fetch()
  const ids = [...new Set(found.map(({ rental_id }) => rental_id))]
  const rentals = new Map(Rentals.find(owned(ids)).map(rental => [rental._id, rental]))
  return found.map(payment => {
    const rental = rentals.get(payment.rental_id)
    return { ...payment, rental: rental && payeeOf(rental), ...(isGone(payment, rental) && { isGone: true }) }
  })
}
const isGone = (payment: Payment, rental: Rental | undefined): boolean => {
  if (payment.paid) return false
  if (!rental || rental.deleted) return true
  return !!payment.ordered && !payment.by_hand && !dueNow(rental, payment, today())
}

answer(PaymentsApi.getAllPayments, range => listed(within(range)))

const standingLeases = () => Rentals.find(ownedWhere({ ...alive, payments: { $ne: [] } })).fetch()

/** The bank was told less than the lease costs now. */
const isRaised = ({ payment, rest }: Claim) => !!payment && !payment.deleted && !isDerived(payment) && rest >= 1

const isOver = ({ term, due }: Claim) => isMonthly(term) && due < today()

/** What raised terms owe beside their payments: months that are over together, others each for itself. */
function raisesOf(claims: readonly Claim[]) {
  const raised = claims.filter(isRaised)
  const over = raised.filter(isOver)
  const terms = [...new Set(over.map(({ term }) => term.id))]
  return [
    ...terms.map(id => over.filter(({ term }) => term.id === id)),
    ...raised.filter(claim => !isOver(claim)).map(claim => [claim]),
  ].map(months => {
    const supplements = months.map(({ period, rest }) => ({ period, price: rest }))
    return { claim: months.at(-1)!, first: months[0]!, supplements, price: sumOf(supplements) }
  })
}

answer(PaymentsApi.getOfferedPayments, ({ end_date }): OfferedPayment[] => {
  const last = notFar(end_date) > today() ? notFar(end_date) : today()
  const earlier = earlierLeases()
  return standingLeases().flatMap(rental => {
    const claims = claimsOf(rental, paymentsOf(rental, earlier), keptSince(rental), last)
    const offer = ({ term, period, due }: Claim) => ({
      ...{ rental: payeeOf(rental), term_id: term.id, period, payment_date: utcMidnight(due) },
    })
    const raises = raisesOf(claims).map(({ claim, first, supplements, price }) => ({
      ...{ ...offer(claim), price, doubt: 'raised' as const, covered: 0 },
      ...(isOver(claim) && {
        ...{ payment_date: utcMidnight(today()), since: utcMidnight(first.due), months: supplements.length },
      }),
    }))
    const doubtful = claims.flatMap(claim =>
      claim.doubt && !claim.payment
        ? { ...offer(claim), price: claim.term.payment_price, doubt: claim.doubt, covered: claim.covered }
        : [],
    )
    return [...raises, ...doubtful]
  })
})

const leaseOf = (_id: string): Rental => {
  const rental = Rentals.findOne({ $and: [owned(_id), { ...alive }] })
  if (!rental) throw new Failure(404, 'common.notFound')
  return rental
}
/** The claim of a term for a year or month. */
const claimFor = (rental: Rental, payments: readonly Payment[], term_id: string, period: string) =>
  claimsOf(rental, payments, `${period.slice(0, 4)}-01-01`, `${period.slice(0, 4)}-12-31`).find(
    claim => claim.term.id === term_id && claim.period === period,
  )

/** What was offered because a term has become dearer, told by its last year or month. */
const raiseFor = (rental: Rental, payments: readonly Payment[], term_id?: string, period?: string) =>
  raisesOf(period ? claimsOf(rental, payments, keptSince(rental), `${period.slice(0, 4)}-12-31`) : []).find(
    ({ claim }) => claim.term.id === term_id && claim.period === period,
  )

answer(PaymentsApi.dismissOffer, ({ rental_id, term_id, period }) => {
  transact(() => {
    const rental = leaseOf(rental_id)
    const payments = paymentsOf(rental)
    const raise = raiseFor(rental, payments, term_id, period)
    const claim = raise?.claim ?? claimFor(rental, payments, term_id, period)
    if (!claim) throw new Failure(404, 'common.notFound')
    // made or dismissed by a colleague meanwhile
    if (claim.payment && !raise) return
    Payments.insert({
      ...{ ...made(rental, claim), payment_date: utcMidnight(claim.due), deleted: new Date() },
      ...(raise
        ? { price: raise.price, supplements: raise.supplements, dismissed: 'raised' }
        : { price: claim.term.payment_price, dismissed: claim.doubt, covered: claim.covered }),
    })
  })
})

answer(PaymentsApi.getNextPayments, ({ rental_id }) => {
  const rental = leaseOf(rental_id)
  const claims = claimsOf(rental, paymentsOf(rental), keptSince(rental), notFar(addDays(new Date(), 366)))
  const isOpen = ({ payment, due }: Claim) => !payment || (!payment.paid && !payment.deleted && due >= today())
  return rental.payments.flatMap(({ id }) => {
    const own = claims.filter(({ term, doubt }) => term.id === id && !doubt)
    const next = own.find(({ payment }) => !payment) ?? own.find(isOpen)
    if (!next) return []
    const { period, due, term, payment } = next
    return { term_id: term.id, period, payment_date: utcMidnight(due), price: term.payment_price, isMade: !!payment }
  })
})

answer(PaymentsApi.getOverdue, ({ before }) => {
  const last = notFar(addDays(before, -1))
  // typed ones and those of ended leases, too
  const unpaid = { payment_date: { $lt: before }, deleted: null, paid: null, ordered: null }
  const owed = Payments.find(ownedWhere(unpaid))
    .frozen()
    .map(({ payment_date, price }) => ({ due: dayOf(payment_date), price }))
  const earlier = earlierLeases()
  for (const rental of standingLeases())
    for (const { due, term, payment, doubt } of claimsOf(rental, paymentsOf(rental, earlier), keptSince(rental), last))
      if (!payment && !doubt) owed.push({ due, price: term.payment_price })
  if (!owed.length) return undefined
  const [since] = owed.map(({ due }) => due).sort()
  return { price: owed.reduce((sum, { price }) => sum + price, 0), since: utcMidnight(since!) }
})

answer(PaymentsApi.getPaymentsHistory, ({ rentalId, ...page }) => pageOf(listed({ rental_id: rentalId }), page))

/** Which year or month a payment typed for a day stands for: the nearest one of that price, rather one that is unpaid. */
function claimNear(rental: Rental, payments: readonly Payment[], day: Day, price: number): Claim | undefined {
  return (
    claimsAround(rental, payments, day, 183)
      // one that was made at an older price is the same payment
      .filter(({ payment, term }) => [payment?.price ?? 0, term.payment_price].some(known => samePrice(known, price)))
      .filter(({ term, due }) => !isMonthly(term) || distance(due, day) <= 15)[0]
  )
}
/** The nearest comes first, and of two the one that is unpaid. */
function claimsAround(rental: Rental, payments: readonly Payment[], day: Day, days: number): Claim[] {
  const [from, to] = [-days, days].map(count => dayOf(addDays(utcMidnight(day), count))) as [Day, Day]
  return claimsOf(rental, payments, from, to).sort(
    (one, other) => distance(one.due, day) - distance(other.due, day) || Number(isTaken(one)) - Number(isTaken(other)),
  )
}
/** What was due before the lease was entered here counts as settled until somebody types it; later rent is owed beside. */
function arrearsNear(rental: Rental, day: Day, price: number) {
  const since = keptSince(rental)
  const [nearest] = rental.payments
    .filter(({ payment_price }) => day < since || samePrice(payment_price, price))
    .flatMap(term => ({ term_id: term.id, ...dueNear(term, day) }))
    .filter(({ due }) => due && due < since)
    .sort((one, other) => distance(one.due!, day) - distance(other.due!, day))
  return nearest && { term_id: nearest.term_id, period: nearest.period }
}
/** The year whose rent a payment of any other price is part of. */
const yearNear = (rental: Rental, payments: readonly Payment[], day: Day): string =>
  (claimsAround(rental, payments, day, 31)[0]?.period ?? day).slice(0, 4)
/** Whether it may be what makes up for a claim that is covered. */
const isPartOf = ({ covered, period, term }: Claim, payment: Payment) =>
  covered > 0 && payment.term_id !== term.id && !isDerived(payment) && !!payment.period?.startsWith(period.slice(0, 4))
const isTaken = ({ payment }: Claim) => !!payment && !payment.deleted

answer(PaymentsApi.generatePayment, ({ rental_id, price, payment_date, term_id, period, again }) => {
  transact(() => {
    const rental = leaseOf(rental_id)
    const day = dayOf(payment_date)
    const payments = paymentsOf(rental)
    const claim =
      term_id && period ? claimFor(rental, payments, term_id, period) : claimNear(rental, payments, day, price)
    const isSame = (payment: Payment) => dayOf(payment.payment_date) === day && samePrice(payment.price, price)
    const isThere = (payment: Payment) => !payment.deleted && (isSame(payment) || (!!claim && isPartOf(claim, payment)))
    const offered = raiseFor(rental, payments, term_id, period)
    const raise = offered && samePrice(offered.price, price) ? offered : undefined
    // whoever accepts an offer has been told what was paid for the same time
    const isTold = claim && term_id
    const other = claim && isTaken(claim) ? claim.payment : isTold ? undefined : payments.find(isThere)
    if (other && !again && !raise)
      throw new Failure(409, 'rentals.payment.twice', { payment_date: other.payment_date, price: other.price })
    const free = claim && !isTaken(claim) ? claim : undefined
    // somebody had removed it, and now it is wanted after all
    if (free?.payment) Payments.remove(free.payment._id)
    // whoever adds one to another that he was told of pays it beside the rent
    const isRent = !free && !raise && !other
    const isRest = free?.covered && price <= free.term.payment_price - free.covered
    const isByLease = free && !free.doubt && free.due === day && samePrice(free.term.payment_price, price)
    Payments.insert({
      ...{ user_id: rental.user_id, company_id: rental.company_id, rental_id, price, payment_date: utcMidnight(day) },
      ...(isRent && (arrearsNear(rental, day, price) ?? { period: yearNear(rental, payments, day) })),
      ...(free && made(rental, free)),
      ...(isRest && { covered: free.covered }),
      ...(raise && { ...made(rental, raise.claim), supplements: raise.supplements }),
      by_hand: !isByLease,
    })
    if (isRent) followLease(rental, rental)
  })
})

const standing = (_id: string) => ({ $and: [owned(_id), { deleted: null }] })

answer(PaymentsApi.pay, ({ _id }) => {
  const payment = Payments.findOne(standing(_id))
  if (!payment) throw new Failure(404, 'common.notFound')
  // the first one to say so has said when
  if (!payment.paid) Payments.update(_id, { $set: { paid: new Date() } })
})

answer(PaymentsApi.unpay, ({ _id }) =>
  transact(() => {
    Payments.change(standing(_id), { $set: { paid: null } })
    // the lease may have changed since it was paid
    const { rental_id, ordered } = Payments.findOne(_id)!
    const rental = Rentals.findOne(rental_id)
    if (rental && !rental.deleted) followLease(rental, rental)
    else if (!ordered) Payments.update(_id, { $set: { deleted: new Date() } })
    return !!Payments.findOne(standing(_id))
  }),
)

answer(PaymentsApi.payOrdered, ({ ids }) => {
  const ordered = { $and: [owned(ids), { deleted: null, paid: null, ordered: { $ne: null } }] }
  return Payments.update(ordered, { $set: { paid: new Date() } }, { multi: true })
})

answer(PaymentsApi.deletePayment, ({ _id }) => {
  Payments.change(standing(_id), { $set: { deleted: new Date() } })
})

const payer = () => ownerOfFarm()?.profile?.company

answer(PaymentsApi.getPayer, () => {
  const account = payer()?.accountNumber
  return readBankAccount(account) && account
})

const isReady = ({ paid, price, rental, isGone }: ListedPayment) => !paid && !isGone && !whyNotOrdered(price, rental)

/** The file for the bank, with those of the payments that can stand in it. */
function fileOf(payments: readonly ListedPayment[], today: Date): string {
  const account = readBankAccount(payer()?.accountNumber)
  if (!account) throw new Failure(422, 'rentals.abo.noPayer')
  const orders = payments.filter(isReady).map(({ price, payment_date, rental }) => ({
    ...{ payee: readBankAccount(rental?.bank_account_number)!, price, due: payment_date! },
    variableSymbol: rental?.variable_symbol?.trim() ?? '',
    message: `PACHTOVNE ${rental?.contract_number || dayOf(payment_date).slice(0, 4)}`,
  }))
  return aboFile(account, payer()?.name ?? '', orders, today)
}

/** The payments are marked, so that the next file leaves them out. */
function order(payments: readonly ListedPayment[], today: Date): string {
  const file = fileOf(payments, today)
  // whoever may only look gets the same file, and the farmer's own still holds them
  if (!userIsInRoleOrIsCompanyAdmin('real_estate.edit')) return file
  const ids = payments.filter(isReady).map(({ _id }) => _id)
  Payments.update({ _id: { $in: ids } }, { $set: { ordered: today } }, { multi: true })
  return file
}

answer(PaymentsApi.generateAbo, ({ _id, today, again }) =>
  transact(() => {
    const [payment] = listed({ _id })
    if (!payment) throw new Failure(404, 'common.notFound')
    if (payment.ordered && !again) throw new Failure(409, 'rentals.abo.twice', { ordered: payment.ordered })
    return order([payment], today)
  }),
)

answer(PaymentsApi.generateAboForAllPayments, ({ today, ...range }) =>
  transact(() => order(listed({ ...within(range), paid: null, ordered: null }), today)),
)

answer(PaymentsApi.repeatAbo, ({ ordered, today }) => fileOf(listed({ ordered, paid: null }), today))
