import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { addDays, type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { pageOf } from '../../core/data/listRequest.ts'
import { Failure, owned, ownedWhere, randomId, same, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { answer, inPortions, publish, transact } from '../../platform/server.ts'
import { aboFile } from '../data/abo.ts'
import { readBankAccount } from '../data/bankAccount.ts'
import { type Claim, costOf, isDerived, isMoney, isTaken, owedBy, sameCrowns, samePrice } from '../data/claims.ts'
import {
  hasNewPayee,
  isOverAYear,
  type ListedPayment,
  type OfferedPayment,
  type Payment,
  Payments,
  PaymentsApi,
  type Range,
  whyNotOrdered,
} from '../data/payments.ts'
import { plainAccount } from '../data/samePerson.ts'
import { alive, type Rental, Rentals } from '../data/rentals.ts'
import { distance, isMonthly } from '../data/terms.ts'
import { earlierLeases, ownPayments } from './earlierLeases.ts'

/** After a lease has changed: what was sent for one that goes or is divided counts for those that take its place. */
export function followLeases(rental: Rental): void {
  // those that share money are reckoned together
  const earlier = earlierLeases()
  for (const lease of earlier.relatedTo(rental)) followLease(lease, earlier)
}

const mayEdit = () => userIsInRoleOrIsCompanyAdmin('real_estate.edit')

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

const made = ({ rental: { user_id, company_id, _id }, term, period }: Claim) => ({
  user_id,
  company_id,
  rental_id: _id,
  term_id: term.id,
  period,
})

/** What a lease owes between two days, without what has a payment. */
const missingOf = (rental: Rental, from: Day, to: Day, earlier: ReturnType<typeof earlierLeases>) =>
  earlier
    .claimsOf(rental, to)
    .filter(({ due, payment, doubt, rest }) => due >= from && !payment && !doubt && rest)
    .map(claim => ({ ...made(claim), price: claim.rest, payment_date: utcMidnight(claim.due) }))

/** Makes what a lease owes between two days, each payment once. */
export function makePayments(rental: Rental, from: Day, to: Day, earlier = earlierLeases()): void {
  for (const payment of missingOf(rental, from, to, earlier)) Payments.insert(payment)
}

/** Payments that nobody has touched become what the lease says now. */
function followLease(rental: Rental, earlier = earlierLeases()): void {
  const derived = ownPayments(rental).filter(isDerived)
  const last = derived
    .map(({ payment_date }) => dayOf(payment_date))
    .sort()
    .at(-1)
  const claims = earlier.claimsOf(rental)
  for (const claim of claims) keepTyped(claim)
  for (const payment of derived) {
    const now = payment.supplements ? supplementNow(payment, claims) : paymentNow(payment, claims)
    if (now) Payments.update(payment._id, { $set: now })
    else Payments.remove(payment._id)
  }
  // whatever took the place of those that went
  if (last) makePayments(rental, '', notFar(utcMidnight(last)), earlier)
}

/** What was typed for a claim stands for it whatever that costs later. */
function keepTyped({ term, period, typed }: Claim): void {
  for (const { _id } of typed) Payments.update(_id, { $set: { term_id: term.id, period } })
}

const claimFor = (claims: readonly Claim[], term_id?: string, period?: string) =>
  claims.find(claim => claim.term.id === term_id && claim.period === period)

function paymentNow(payment: Payment, claims: readonly Claim[]) {
  const claim = claimFor(claims, payment.term_id, payment.period)
  // whoever accepted an offer has decided on the doubt
  const isAccepted = payment.covered !== undefined
  if (!claim?.rest || (claim.doubt && !isAccepted)) return undefined
  const { rest: price, due, covered } = claim
  return { price, payment_date: utcMidnight(due), ...(isAccepted && { covered }) }
}

/** What was added for a higher price goes with that price, or when the payment that it adds to is open again. */
function supplementNow({ term_id, supplements }: Payment, claims: readonly Claim[]) {
  const parts = supplements!.flatMap(({ period }) => {
    const claim = claimFor(claims, term_id, period)
    return claim && isRaised(claim) ? { period, price: claim.rest } : []
  })
  return parts.length ? { supplements: parts, price: sumOf(parts) } : undefined
}
const sumOf = (parts: readonly { price: number }[]) =>
  round(
    parts.reduce((sum, { price }) => sum + price, 0),
    2,
  )

const standingIds = () => Rentals.find(ownedWhere({ ...alive }), { fields: { _id: 1 } }).map(({ _id }) => _id)
/** As they are when their turn comes: somebody may have changed or deleted them meanwhile. */
function* stillStanding(ids: Iterable<string>): Generator<Rental> {
  for (const _id of ids) yield* Rentals.find({ _id, ...alive }).fetch()
}

answer(PaymentsApi.generateAllPayments, async range => {
  if (isOverAYear(range)) throw new Failure(422, 'payments.errors.greater_than_1_year')
  const [from, to] = [dayOf(range.start_date), dayOf(range.end_date)]
  for await (const portion of inPortions(standingIds()))
    transact(() => {
      const earlier = earlierLeases()
      for (const rental of stillStanding(portion)) makePayments(rental, from, to, earlier)
    })
})

const within = ({ start_date, end_date }: Range) => ({ payment_date: { $gte: start_date, $lte: end_date } })
const payeeOf = ({ _id, contract_number, lenders, bank_account_number, variable_symbol }: Rental) => ({
  _id,
  contract_number,
  lenders,
  bank_account_number,
  variable_symbol,
})

/** What a payment keeps of them. */
const paidTo = ({
  lenders,
  bank_account_number: account,
  variable_symbol: symbol,
}: NonNullable<ListedPayment['rental']>) => ({
  lenders: lenders.map(({ type, name, company_name }) => ({ type, name, company_name })),
  ...(account && { bank_account_number: account }),
  ...(symbol && { variable_symbol: symbol }),
})
/** Once a lease has another owner or account: what was sent before went to the former one, and old payments don't say so yet. */
export function keepPayee(now: Rental, before: Rental): void {
  const paid_to = paidTo(payeeOf(before))
  if (same(paid_to, paidTo(payeeOf(now)))) return
  const sent = { $or: [{ paid: { $ne: null } }, { ordered: { $ne: null } }] }
  Payments.update({ rental_id: before._id, paid_to: null, ...sent }, { $set: { paid_to } }, { multi: true })
}
/** The lease as the list of payments tells it: of one that was made, whom it went to. */
function payeeFor({ paid, paid_to }: Payment, rental: Rental) {
  const now = payeeOf(rental)
  return paid && paid_to ? { ...now, bank_account_number: null, variable_symbol: null, ...paid_to } : now
}

function listed(selector: object): ListedPayment[] {
  const payments = Payments.find(ownedWhere({ deleted: null, ...selector }), { sort: { payment_date: 1, created: 1 } })
  const found = payments.fetch()
  const ids = [...new Set(found.map(({ rental_id }) => rental_id))]
  const leases = new Map(Rentals.find(owned(ids)).map(rental => [rental._id, { rental, isOwed: owedBy(rental) }]))
  return found.map(payment => {
    const { rental, isOwed } = leases.get(payment.rental_id) ?? {}
    return {
      ...payment,
      rental: rental && payeeFor(payment, rental),
      ...(isGone(payment, rental, isOwed) && { isGone: true }),
    }
  })
}
function isGone(payment: Payment, rental: Rental | undefined, isOwed: ReturnType<typeof owedBy> | undefined): boolean {
  if (payment.paid) return false
  if (!rental || rental.deleted) return true
  return !!payment.ordered && !payment.by_hand && !isOwed?.(payment)
}

/** Says of money that was sent this year or for later where it is more than the lease costs by now. */
function withSurplus(payments: ListedPayment[]): ListedPayment[] {
  const earlier = earlierLeases()
  const thisYear = today().slice(0, 4)
  const overs = new Map<string, Map<string, number>>()
  /** By the payments of a lease. */
  function oversOf(rental: Rental): Map<string, number> {
    const known = overs.get(rental._id)
    if (known) return known
    const found = earlier
      .claimsOf(rental)
      .flatMap(({ payment, over }) => (payment ? [[payment._id, over] as const] : []))
    return overs.set(rental._id, new Map(found)).get(rental._id)!
  }
  return payments.map(payment => {
    const { rental_id, period = '', term_id, price } = payment
    if (!isMoney(payment) || !term_id || period < thisYear) return payment
    const rental = Rentals.findOne({ _id: rental_id, ...alive })
    const term = rental?.payments.find(({ id }) => id === term_id)
    // most leases cost what they always did, and the others take longer to judge
    const isAsEver = !rental?.agreements?.length && (!term || price - term.payment_price < 1)
    const over = rental && !isAsEver && oversOf(rental).get(payment._id)
    return over ? { ...payment, over } : payment
  })
}

/**
 * Months that nobody has opened yet would seem to cost nothing to a colleague who may only look: by opening them only those
 * who may edit leave payments in the leases.
 */
const seesPlanned = (range: Range) => !mayEdit() && !isOverAYear(range)
function plannedIn(range: Range, leases: Iterable<Rental>): ListedPayment[] {
  const [from, to] = [dayOf(range.start_date), dayOf(range.end_date)]
  const earlier = earlierLeases()
  const created = new Date()
  const planned = (rental: Rental) =>
    missingOf(rental, from, to, earlier).map(payment => ({
      ...payment,
      _id: randomId(),
      created,
      paid: null,
      rental: payeeOf(rental),
      isPlanned: true,
    }))
  return Array.from(leases, planned).flat()
}
const byDay = (payments: readonly ListedPayment[]): ListedPayment[] =>
  [...payments].sort((one, other) => +one.payment_date! - +other.payment_date!)

answer(PaymentsApi.getAllPayments, range => {
  const made = withSurplus(listed(within(range)))
  const planned = seesPlanned(range) ? plannedIn(range, Rentals.find(ownedWhere({ ...alive })).fetch()) : []
  return byDay([...made, ...planned])
})

const latest = { sort: { updated: -1 }, limit: 1, fields: { updated: 1 } } as const
publish(PaymentsApi.PUB.LATEST, () => [Payments.find({}, latest), Rentals.find({}, latest)])

const standingLeases = () =>
  Rentals.find(ownedWhere({ ...alive, $or: [{ payments: { $ne: [] } }, { agreements: { $exists: true } }] })).fetch()

/** The bank was told less than the lease costs now. */
const isRaised = (claim: Claim) => isTaken(claim) && claim.rest >= 1
const isOver = ({ term, due }: Claim) => isMonthly(term) && due < today()

/** What raised terms owe beside their payments: months that are over together, others each for itself. */
function raisesOf(claims: readonly Claim[]) {
  const raised = claims.filter(claim => isRaised(claim) && !claim.isSupplemented)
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
/** The one that was offered, told by its last year or month. */
const raiseFor = (claims: readonly Claim[], asked: Claim) => raisesOf(claims).find(({ claim }) => claim === asked)

answer(PaymentsApi.getOfferedPayments, ({ start_date, end_date }): OfferedPayment[] => {
  const last = notFar(end_date) > today() ? notFar(end_date) : today()
  const earlier = earlierLeases()
  const [from, to] = [dayOf(start_date), dayOf(end_date)]
  // whoever opens months before the entry looks for what wasn't paid then
  const isLookedFor = (claim: Claim) =>
    claim.doubt === 'settled' && claim.rest && claim.due >= from && claim.due <= to && to < dayOf(claim.term.entered)
  return standingLeases().flatMap(rental => {
    const claims = earlier.claimsOf(rental, last)
    const offer = ({ term, period, due }: Claim) => ({
      rental: payeeOf(rental),
      term_id: term.id,
      period,
      payment_date: utcMidnight(due),
    })
    const raises = raisesOf(claims).map(({ claim, first, supplements, price }) => ({
      ...offer(claim),
      price,
      doubt: 'raised' as const,
      covered: 0,
      ...(isOver(claim) && {
        payment_date: utcMidnight(today()),
        since: utcMidnight(first.due),
        months: supplements.length,
      }),
    }))
    const doubtful = claims.flatMap(claim => {
      const doubt = isLookedFor(claim) ? (claim.covered ? 'covered' : 'enteredLate') : claim.doubt
      return doubt && doubt !== 'settled' && !claim.payment && (claim.rest || claim.isCoveredElsewhere)
        ? { ...offer(claim), price: costOf(claim), doubt, covered: claim.covered }
        : []
    })
    return [...raises, ...doubtful]
  })
})

const leaseOf = (_id: string): Rental => {
  const rental = Rentals.findOne({ $and: [owned(_id), { ...alive }] })
  if (!rental) throw new Failure(404, 'common.notFound')
  return rental
}
/** An offer is never due later than people decide about. */
const endOf = (period: string): Day => {
  const [end, far] = [`${period.slice(0, 4)}-12-31`, notFar(addDays(new Date(), 366))]
  return end < far ? end : far
}

answer(PaymentsApi.dismissOffer, ({ rental_id, term_id, period }) => {
  transact(() => {
    const claims = earlierLeases().claimsOf(leaseOf(rental_id), endOf(period))
    const claim = claimFor(claims, term_id, period)
    if (!claim) throw new Failure(404, 'common.notFound')
    const raise = raiseFor(claims, claim)
    // made or dismissed by a colleague meanwhile
    if (claim.payment && !raise) return
    Payments.insert({
      ...made(claim),
      payment_date: utcMidnight(claim.due),
      deleted: new Date(),
      ...(raise
        ? { price: raise.price, supplements: raise.supplements, dismissed: 'raised' }
        : { price: costOf(claim), dismissed: claim.doubt, covered: claim.covered }),
    })
  })
})

answer(PaymentsApi.getNextPayments, ({ rental_id }) => {
  const rental = leaseOf(rental_id)
  const claims = earlierLeases().claimsOf(rental, notFar(addDays(new Date(), 366)))
  const told = ({ term, period, due }: Claim) => ({ term_id: term.id, period, payment_date: utcMidnight(due) })
  const partly = claims.filter(({ doubt, payment, rest }) => doubt === 'covered' && !payment && rest)
  const rests = [...raisesOf(claims), ...partly.map(claim => ({ claim, price: claim.rest }))]
  const isOpen = ({ payment, due }: Claim) => !payment || (!payment.paid && !payment.deleted && due >= today())
  const next = rental.payments.flatMap(({ id }) => {
    const own = claims.filter(({ term, doubt }) => term.id === id && !doubt)
    return own.find(({ payment }) => !payment) ?? own.find(isOpen) ?? []
  })
  return [
    ...rests.map(({ claim, price }) => ({ ...told(claim), price, isMade: false, isRest: true })),
    ...next.map(claim => ({ ...told(claim), price: costOf(claim), isMade: !!claim.payment })),
  ]
})

answer(PaymentsApi.getOverdue, ({ before }) => {
  // typed ones and those of ended leases, too
  const unpaid = { payment_date: { $lt: before }, deleted: null, paid: null, ordered: null }
  const owed = Payments.find(ownedWhere(unpaid))
    .frozen()
    .map(({ payment_date, price }) => ({ due: dayOf(payment_date), price }))
  const last = notFar(addDays(before, -1))
  const earlier = earlierLeases()
  for (const rental of standingLeases())
    for (const { due, rest, payment, doubt } of earlier.claimsOf(rental, last))
      // of a rent that was paid in part the rest is owed
      if (!payment && (!doubt || doubt === 'covered') && rest) owed.push({ due, price: rest })
  if (!owed.length) return undefined
  const [since] = owed.map(({ due }) => due).sort()
  return { price: sumOf(owed), since: utcMidnight(since!) }
})

answer(PaymentsApi.getPaymentsHistory, ({ rentalId, ...page }) =>
  pageOf(withSurplus(listed({ rental_id: rentalId })), page),
)

/** What is there already for a payment that somebody types: the same one, or the year's rent some days before or after. */
function alreadyPaid(claims: readonly Claim[], payments: readonly Payment[], day: Day, price: number) {
  const isSame = ({ deleted, payment_date, price: known }: Payment) =>
    !deleted && dayOf(payment_date) === day && samePrice(known, price)
  const isPaid = ({ paid, covered, rest, term, due }: Claim) =>
    !rest && sameCrowns(paid + covered, price) && distance(due, day) <= (isMonthly(term) ? 0 : 31)
  const claim = claims.find(isPaid)
  return payments.find(isSame) ?? (claim && { payment_date: utcMidnight(claim.due), price: claim.paid + claim.covered })
}
const refuseSecond = (known: Pick<Payment, 'payment_date' | 'price'> | undefined) => {
  if (known) throw new Failure(409, 'rentals.payment.twice', { payment_date: known.payment_date, price: known.price })
}

/** Makes the payment of a claim, with the whole price or what is open; it follows the lease then. */
function payClaim(claim: Claim, price: number, payment_date: Date): string {
  const isWhole = samePrice(price, costOf(claim))
  return Payments.insert({
    ...made(claim),
    price,
    payment_date,
    by_hand: !isWhole && !samePrice(price, claim.rest),
    ...(claim.doubt && { covered: claim.covered, is_whole: isWhole }),
  })
}

/** What is typed without an instalment is held against each of them: so many times at most. */
const MOST_HELD = 500_000

answer(PaymentsApi.generatePayment, ({ rental_id, price, payment_date, term_id, period, again, paid_on }) =>
  transact(() => {
    const marked = (_id: string) => void (paid_on && markPaid(Payments.findOne(_id)!, paid_on))
    const rental = leaseOf(rental_id)
    const day = dayOf(payment_date)
    const claims = earlierLeases().claimsOf(rental, dayOf(addDays(payment_date, 366)))
    const isMade = ({ payment }: Claim) => !!payment && !payment.deleted
    const asked = claimFor(claims, term_id, period)
    const raise = asked && raiseFor(claims, asked)
    if (raise && samePrice(raise.price, price)) {
      const { supplements } = raise
      marked(Payments.insert({ ...made(asked), price, payment_date: utcMidnight(day), supplements }))
      return undefined
    }
    if (!again)
      refuseSecond(
        asked ? (isMade(asked) ? asked.payment : undefined) : alreadyPaid(claims, ownPayments(rental), day, price),
      )
    const isDue = (claim: Claim) => claim.due === day && samePrice(claim.rest, price)
    const claim = [asked ?? claims.find(isDue)].find(each => each && !isMade(each))
    if (claim) {
      const _id = payClaim(claim, price, utcMidnight(day))
      followLease(rental)
      marked(_id)
      return undefined
    }
    const isLoose = ({ by_hand, term_id, deleted }: Payment) => by_hand && !term_id && !deleted
    if (claims.length * ownPayments(rental).filter(isLoose).length > MOST_HELD)
      throw new Failure(422, 'rentals.payment.tooMany')
    const typed = Payments.insert({
      user_id: rental.user_id,
      company_id: rental.company_id,
      rental_id,
      price,
      payment_date: utcMidnight(day),
      period: day.slice(0, 4),
      by_hand: true,
    })
    followLease(rental)
    marked(typed)
    const { term_id: id, period: stoodFor } = Payments.findOne(typed)!
    const due = id && claimFor(earlierLeases().claimsOf(rental), id, stoodFor)?.due
    return due ? utcMidnight(due) : undefined
  }),
)

const standing = (_id: string) => ({ $and: [owned(_id), { deleted: null }] })

/** Said now of an earlier day. Which leases money counts for goes by when it was said. */
function paidOn(day: Date | undefined) {
  if (day && dayOf(day) > today()) throw new Failure(422, 'rentals.payment.notYet')
  return { paid: new Date(), ...(day && { paid_on: utcMidnight(dayOf(day)) }) }
}
function markPaid({ _id, rental_id, ordered, paid_to }: Payment, day: Date | undefined): void {
  const rental = ordered && paid_to ? undefined : Rentals.findOne(rental_id)
  Payments.update(_id, { $set: { ...paidOn(day), ...(rental && { paid_to: paidTo(rental) }) } })
}

answer(PaymentsApi.pay, ({ _id, paid_on }) => {
  const payment = Payments.findOne(standing(_id))
  if (!payment) throw new Failure(404, 'common.notFound')
  // the first one to say so has said when
  if (!payment.paid) markPaid(payment, paid_on)
})

answer(PaymentsApi.unpay, ({ _id }) =>
  transact(() => {
    Payments.change(standing(_id), { $set: { paid: null }, $unset: { paid_on: true } })
    // the lease may have changed since it was paid
    const { rental_id, ordered } = Payments.findOne(_id)!
    const rental = Rentals.findOne(rental_id)
    if (rental && !rental.deleted) followLease(rental)
    else if (!ordered) Payments.update(_id, { $set: { deleted: new Date() } })
    return !!Payments.findOne(standing(_id))
  }),
)

/** Payments that are marked as made at once, in some milliseconds. */
const MARKED_AT_ONCE = 500

answer(PaymentsApi.payOrdered, async ({ ids, paid_on }) => {
  const marked: string[] = []
  for await (const portion of inPortions(ids, { items: MARKED_AT_ONCE })) {
    const ordered = { $and: [owned([...portion]), { deleted: null, paid: null, ordered: { $ne: null } }] }
    const unpaid = Payments.find(ordered).fetch()
    transact(() => unpaid.forEach(payment => markPaid(payment, paid_on)))
    marked.push(...unpaid.map(({ _id }) => _id))
  }
  return marked
})

/** Kč that are open beside payments of a lease. */
function openBeside(rental: Rental): (payment: Payment) => number {
  const claims = earlierLeases().claimsOf(rental).filter(isRaised)
  return ({ term_id, period }) => claimFor(claims, term_id, period)?.rest ?? 0
}

answer(PaymentsApi.deletePayment, ({ _id }) =>
  transact(() => {
    const payment = Payments.findOne(standing(_id))
    if (!payment) throw new Failure(404, 'common.notFound')
    const { rental_id, period = '', price, by_hand, created } = payment
    const rental = Rentals.findOne({ _id: rental_id, ...alive })
    const openBefore = rental && openBeside(rental)
    Payments.update(_id, { $set: { deleted: new Date() } })
    if (!rental) return
    const openNow = openBeside(rental)
    // cash that was typed beside it had to count for later rent, and may take its place now
    const isAhead = (other: Payment) => other.by_hand && other.period! > period && sameCrowns(other.price, price)
    // what was added to a part is itself only a part now; its rent wasn't raised
    const isAdded = (other: Payment) =>
      by_hand && !other.supplements && other.created > created && openNow(other) > openBefore!(other)
    for (const other of ownPayments(rental).filter(each => isMoney(each) && each.term_id))
      if (isAhead(other) || isAdded(other))
        Payments.update(other._id, {
          $set: { period: dayOf(other.payment_date).slice(0, 4), by_hand: true },
          $unset: { term_id: true, covered: true },
        })
    followLease(rental)
  }),
)

const payer = () => ownerOfFarm()?.profile?.company

answer(PaymentsApi.getPayer, () => {
  const account = payer()?.accountNumber
  return readBankAccount(account) && account
})

const isReady = ({ paid, price, rental, isGone }: ListedPayment) => !paid && !isGone && !whyNotOrdered(price, rental)

function payingAccount() {
  const account = readBankAccount(payer()?.accountNumber)
  if (!account) throw new Failure(422, 'rentals.abo.noPayer')
  return account
}

/** The file for the bank, with those of the payments that can stand in it. */
function fileOf(payments: readonly ListedPayment[], today: Date): string {
  const account = payingAccount()
  const orders = payments.filter(isReady).map(({ price, payment_date, rental }) => ({
    payee: readBankAccount(rental?.bank_account_number)!,
    price,
    due: payment_date!,
    variableSymbol: rental?.variable_symbol?.trim() ?? '',
    message: `PACHTOVNE ${rental?.contract_number || dayOf(payment_date).slice(0, 4)}`,
  }))
  return aboFile(account, payer()?.name ?? '', orders, today)
}

/** Those that can stand in the bank's file, each with a record that says whose account it goes to. */
function withPayees(payments: readonly ListedPayment[]): ListedPayment[] {
  return payments.filter(isReady).map(each => {
    const { _id, rental, isPlanned, ...payment } = each
    const told = { payee: plainAccount(rental!), paid_to: paidTo(rental!) }
    if (isPlanned) return { ...payment, rental, _id: Payments.insert({ ...payment, ...told }) }
    Payments.update(_id, { $set: told })
    return each
  })
}

/**
 * The payments are marked, so that the next file leaves them out, whoever makes it: rents would be paid twice if a colleague
 * who may only look took his own to the bank unnoticed. All at once, for what is marked before the server breaks off is in no file.
 */
const markOrdered = (payments: readonly ListedPayment[], today: Date) =>
  Payments.update(owned(payments.map(({ _id }) => _id)), { $set: { ordered: today } }, { multi: true })

answer(PaymentsApi.generateAbo, ({ _id, today, again }) =>
  transact(() => {
    const [payment] = listed({ _id })
    if (!payment) throw new Failure(404, 'common.notFound')
    if (payment.ordered && !again) throw new Failure(409, 'rentals.abo.twice', { ordered: payment.ordered })
    const ready = withPayees([payment])
    markOrdered(ready, today)
    return fileOf(ready, today)
  }),
)

/** The largest farms pay some thousands in a month. */
const MOST_ORDERED = 5000

answer(PaymentsApi.generateAboForAllPayments, async ({ today, ...range }) => {
  payingAccount()
  const open = { deleted: null, paid: null, ordered: null }
  const ids = Payments.find(ownedWhere({ ...within(range), ...open }), { fields: { _id: 1 } }).map(({ _id }) => _id)
  if (ids.length > MOST_ORDERED) throw new Failure(413, 'rentals.abo.tooMany')
  const ready: ListedPayment[] = []
  for await (const portion of inPortions(ids, { items: MARKED_AT_ONCE }))
    ready.push(...transact(() => withPayees(listed({ _id: { $in: [...portion] }, ...open }))))
  if (seesPlanned(range))
    for await (const portion of inPortions(standingIds()))
      ready.push(...transact(() => withPayees(plannedIn(range, stillStanding(portion)))))
  const ordered = transact(() => {
    // a colleague may have taken some of them to the bank meanwhile, or changed what a lease costs
    const stillOpen = { $and: [owned(ready.map(({ _id }) => _id)), open] }
    const found = Payments.find(stillOpen, { fields: { price: 1, payment_date: 1 } }).fetch()
    const byNow = new Map(found.map(({ _id, price, payment_date }) => [_id, { price, payment_date }]))
    const all = ready.flatMap(each => (byNow.has(each._id) ? { ...each, ...byNow.get(each._id) } : [])).filter(isReady)
    markOrdered(all, today)
    return all
  })
  return fileOf(byDay(ordered), today)
})

answer(PaymentsApi.repeatAbo, ({ ordered, today }) =>
  fileOf(
    listed({ ordered, paid: null }).filter(payment => !hasNewPayee(payment)),
    today,
  ),
)
