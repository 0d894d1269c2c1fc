import { addDays, type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import type { Payment } from './payments.ts'
import { type Rental, type RentalPaymentTerm, Rentals } from './rentals.ts'
import { dueBetween, dueIn, dueNear, isMonthly } from './terms.ts'

type Term = RentalPaymentTerm & { id: string }

/** What a lease's term owes in one of its years or months. */
export interface Claim {
  term: Term
  period: string
  due: Day
  /** The payment that was made for it, also one that somebody has removed. */
  payment?: Payment | undefined
  /** Why people must decide whether it is owed at all. */
  doubt?: Doubt | undefined
  /** Kč that were paid for the same time by other terms, which the lease no longer has or which have become cheaper. */
  covered: number
  /** Kč that are neither paid nor ordered; of months that are over only what they should have cost by a later raise. */
  rest: number
}
export type Doubt = 'afterEnd' | 'beforeBegin' | 'covered' | 'enteredLate' | 'raised'

export const samePrice = (one: number, other: number): boolean => one.toFixed(2) === other.toFixed(2)

/** It was made from the lease and nobody has relied on it yet, so it changes with the lease. */
export const isDerived = ({ paid, ordered, deleted, by_hand }: Payment): boolean =>
  !paid && !ordered && !deleted && !by_hand

/** What was due before a lease was entered here has been settled in some other way. */
export const keptSince = ({ created }: Pick<Rental, 'created'>): Day => dayOf(created)
const later = (...days: Day[]): Day => days.sort().at(-1)!

const termsOf = ({ payments }: Pick<Rental, 'payments'>) =>
  payments.filter((term): term is Term => !!term.id && term.payment_price > 0 && !!term.payment_date)
const boundsOf = (rental: Rental) => [dayOf(rental.valid_from), dayOf(Rentals.getValidTo(rental))] as const
const isWithin = (rental: Rental, day: Day): boolean => {
  const [begin, end] = boundsOf(rental)
  return day >= begin && (!end || day <= end)
}

const isOfKind = (term: Term, period: string) => period.includes('-') === isMonthly(term)
/** The term that a payment was made for, unless it is gone or counts by months now and not by years. */
const termOf = (rental: Rental, { term_id, period }: Payment): Term | undefined =>
  termsOf(rental).find(term => term.id === term_id && isOfKind(term, period!))

/** Payments that stand although the lease no longer has their term. */
const straysOf = (rental: Rental, payments: readonly Payment[]): Payment[] =>
  payments.filter(payment => isLeft(rental, payment) && !payment.deleted)
const isLeft = (rental: Rental, payment: Payment) => !!payment.period && !isDerived(payment) && !termOf(rental, payment)
/** Typed as rent of a year, and not for a certain term. */
const isLoose = ({ term_id, period }: Payment) => !term_id && !!period

interface Paid {
  term_id?: string | undefined
  period: string
  price: number
  /** The payment that it comes from, if that has no term here. */
  payment?: Payment
}
/** The years or months that a payment stands for. */
const partsOf = ({ period, price, supplements }: Payment) => supplements ?? [{ period: period!, price }]
const keyOf = ({ term_id, period }: Pick<Payment, 'term_id' | 'period'>) => `${term_id} ${period}`

/** What was paid or ordered for each term and period, with what somebody has said isn't owed beside it. */
function paidFor(rental: Rental, payments: readonly Payment[]): Map<string, Paid> {
  const paid = new Map<string, Paid>()
  for (const payment of payments) {
    const counts = !isDerived(payment) && (!payment.deleted || payment.dismissed === 'raised')
    if (!payment.period || !counts || !termOf(rental, payment)) continue
    const { term_id } = payment
    for (const { period, price } of partsOf(payment)) {
      const key = keyOf({ term_id, period })
      paid.set(key, { term_id, period, price: (paid.get(key)?.price ?? 0) + price })
    }
  }
  return paid
}

/** Kč beyond what the lease's terms cost now: of terms that are gone, and of those that have become cheaper. */
export function surplusOf(rental: Rental, payments: readonly Payment[]): Paid[] {
  const prices = new Map(termsOf(rental).map(({ id, payment_price }) => [id, payment_price]))
  const dearer = [...paidFor(rental, payments).values()].map(paid => ({
    ...paid,
    price: paid.price - prices.get(paid.term_id!)!,
  }))
  const strays = straysOf(rental, payments).flatMap(payment =>
    partsOf(payment).map(({ period, price }) => ({ period, price, payment })),
  )
  return [...strays, ...dearer.filter(({ price }) => price >= 1)]
}

/** Kč that these come to for a year or month: "2026" and "2026-09" have time in common. */
const coveredBy = (surplus: readonly Paid[], period: string, term_id?: string): number =>
  surplus
    .filter(paid => !paid.term_id || paid.term_id !== term_id)
    .filter(({ period: other }) => period.startsWith(other) || other.startsWith(period))
    .reduce((sum, { price }) => sum + price, 0)

/** Whether other terms were paid for a payment's year or month already. */
export const isCovered = (rental: Rental, payments: readonly Payment[], { period, term_id }: Payment): boolean =>
  coveredBy(surplusOf(rental, payments), period!, term_id) > 0

/** Kč that a payment which follows its lease costs now, less what was sent for the same. */
export const priceNow = (rental: Rental, payments: readonly Payment[], payment: Payment): number =>
  termOf(rental, payment)!.payment_price - (paidFor(rental, payments).get(keyOf(payment))?.price ?? 0)

/** What is left of a supplement now that the lease may cost less again, or the payment that it adds to is open. */
export function supplementsNow(rental: Rental, payments: readonly Payment[], supplement: Payment) {
  const [term, paid] = [termOf(rental, supplement), paidFor(rental, payments)]
  const sent = new Set(payments.filter(each => !each.supplements && !each.deleted && !isDerived(each)).map(keyOf))
  return partsOf(supplement).flatMap(({ period, price }) => {
    const key = keyOf({ term_id: supplement.term_id, period })
    if (!term || !sent.has(key)) return []
    const left = price - Math.max(0, paid.get(key)!.price - term.payment_price)
    return left >= 1 ? [{ period, price: left }] : []
  })
}

/** What a lease owes between two days, each year or month of a term once, however often its day and price move. */
export function claimsOf(rental: Rental, payments: readonly Payment[], from: Day, to: Day): Claim[] {
  // what was paid beyond the terms makes up for the first claims of its year, whichever months are asked for
  const { claims } = settled(rental, payments, from.slice(0, 4), to.slice(0, 4))
  return claims.filter(({ due }) => due >= from && due <= to)
}

/** What was paid beyond the terms, less what it makes up for. */
export function surplusLeft(rental: Rental, payments: readonly Payment[]): Paid[] {
  const years = surplusOf(rental, payments)
    .map(({ period }) => period.slice(0, 4))
    .sort()
  return years.length ? settled(rental, payments, years[0]!, years.at(-1)!).left : []
}

function settled(rental: Rental, payments: readonly Payment[], firstYear: string, lastYear: string) {
  // what was paid for the same month goes first
  const left = surplusOf(rental, payments)
    .map(paid => ({ ...paid }))
    .sort((one, other) => other.period.length - one.period.length)
  const known = { paid: paidFor(rental, payments), made: madeFor(payments) }
  const claims = termsOf(rental)
    .flatMap(term => claimsOfTerm(rental, known, term, `${firstYear}-01-01`, `${lastYear}-12-31`))
    .sort((one, other) => (one.due < other.due ? -1 : 1))
  const covered = new Map(typedFirst(claims, left).map(claim => [claim, withSurplus(claim, left)]))
  return { claims: claims.map(claim => covered.get(claim)!), left: left.filter(({ price }) => price > 0) }
}

/** What somebody has typed is meant for that time and later, rather than for what was due long before. */
function typedFirst(claims: readonly Claim[], surplus: readonly Paid[]): Claim[] {
  const [typed] = surplus
    .flatMap(({ payment }) => (payment && isLoose(payment) ? dayOf(payment.payment_date) : []))
    .sort()
  const since = typed ? dayOf(addDays(utcMidnight(typed), -15)) : ''
  return [...claims.filter(({ due }) => due >= since), ...claims.filter(({ due }) => due < since)]
}

interface Known {
  paid: Map<string, Paid>
  made: Map<string, Payment>
}
function claimsOfTerm(rental: Rental, { paid, made }: Known, term: Term, from: Day, to: Day): Claim[] {
  const [begin, end] = boundsOf(rental)
  // the first one after the end may still pay for the last year, and one agreed for before the beginning for the first
  const first = dayOf(term.payment_date)
  const last = end && dueBetween(term, end, nextYear(end)).find(({ due }) => due > end)?.due
  const entered = dayOf(term.entered)
  // somebody knows whether that was paid in the last year, and nobody asks for more
  const asked = term.entered ? dayOf(addDays(term.entered, -366)) : ''
  return dueBetween(term, later(from, keptSince(rental), asked), to)
    .filter(({ due }) => isWithin(rental, due) || due === last || (due === first && due < begin))
    .map(({ period, due }) => {
      const doubt =
        (due < begin && 'beforeBegin') || (!!end && due > end && 'afterEnd') || (due < entered && 'enteredLate')
      const key = keyOf({ term_id: term.id, period })
      const payment = made.get(key)
      const since = dayOf(term.raised_since)
      // months that are over were paid as they cost then
      const isOver = isMonthly(term) && due < dayOf(new Date()) && !(since && due >= since)
      const rest = payment && isOver ? 0 : Math.max(0, term.payment_price - (paid.get(key)?.price ?? 0))
      return { term, period, due, covered: 0, doubt: doubt || undefined, rest, payment }
    })
}

/** The payment of each term and period, rather one that stands than one that somebody has removed. */
function madeFor(payments: readonly Payment[]): Map<string, Payment> {
  const made = new Map<string, Payment>()
  for (const payment of payments.filter(({ supplements }) => !supplements)) {
    const known = made.get(keyOf(payment))
    if (!known || (known.deleted && !payment.deleted)) made.set(keyOf(payment), payment)
  }
  return made
}

/** Each crown that was paid beyond the terms makes up for one claim: the first that is still open. */
function withSurplus(claim: Claim, left: Paid[]): Claim {
  const { payment, rest, term } = claim
  if (payment && !payment.deleted)
    return isDerived(payment) ? claim : { ...claim, rest: rest - take(claim, rest, left) }
  const isOfLease = claim.doubt !== 'beforeBegin' && claim.doubt !== 'afterEnd'
  const covered = isOfLease ? take(claim, term.payment_price, left) : 0
  const now = { ...claim, covered, doubt: covered ? ('covered' as const) : claim.doubt }
  return { ...now, payment: isOutdated(now) ? undefined : payment }
}

function take({ term, period }: Claim, wanted: number, left: Paid[]): number {
  let taken = 0
  for (const paid of left) {
    const isSameTime = period.startsWith(paid.period) || paid.period.startsWith(period)
    if (!isSameTime || paid.term_id === term.id) continue
    const part = Math.min(wanted - taken, paid.price)
    paid.price -= part
    taken += part
  }
  return taken
}

/** What was dismissed for one reason may be owed since that has gone, as when a lease is prolonged, or has become dearer. */
function isOutdated({ payment, doubt, covered, term }: Claim): boolean {
  if (!payment?.dismissed) return false
  if (payment.dismissed !== (doubt ?? '')) return true
  const openThen = payment.price - (payment.covered ?? 0)
  return doubt === 'covered' && term.payment_price - covered - openThen >= 1
}

const nextYear = (day: Day): Day => `${Number(day.slice(0, 4)) + 1}${day.slice(4)}`

/**
 * The day on which a payment is due by its lease as that stands now; nothing when the lease no longer owes it. What was
 * due already stays so, and nothing moves into the past or out of the lease.
 */
export function dueNow(rental: Rental, payment: Payment, today: Day): Day | undefined {
  const term = termOf(rental, payment)
  if (!term) return undefined
  const [known, moved] = [dayOf(payment.payment_date), dueIn(term, payment.period!)]
  if (known >= today) {
    if (moved < dayOf(term.payment_date)) return undefined
    if (moved >= today && isWithin(rental, moved)) return moved
  }
  return isWithin(rental, known) ? known : undefined
}

/**
 * Payments whose term was taken out, or is entered only now, each with the new one for the same time. Where fewer terms
 * took the place of several, one that owes more than was paid is left to people.
 */
export function takenOver(rental: Rental, payments: readonly Payment[], before: Rental): Map<Payment, Taken> {
  const newTerms = termsOf(rental).filter(({ id }) => !before.payments.some(term => term.id === id))
  const goneTerms = before.payments.filter(({ id }) => !rental.payments.some(term => term.id === id))
  const fits = [
    ({ price }: Payment, term: Term) => samePrice(price, term.payment_price),
    (payment: Payment, term: Term) => !payment.deleted && !isLoose(payment) && payment.price > term.payment_price,
    (payment: Payment) => !isLoose(payment) && newTerms.length === goneTerms.length,
  ]
  const left = payments.filter(each => isLeft(rental, each) && !(isLoose(each) && each.deleted))
  const found = new Map<Payment, Taken>()
  for (const isFitting of fits)
    for (const payment of left.filter(each => !each.supplements && !found.has(each))) {
      const taken = newTerms
        .filter(term => isFitting(payment, term))
        .map(term => ({ term, period: periodIn(term, payment) }))
        .find(({ term, period }) => {
          const isFree = ![...found.values()].some(other => other.term === term && other.period === period)
          return isFree && isOfKind(term, period) && dueIn(term, period) >= dayOf(term.payment_date)
        })
      if (taken) found.set(payment, taken)
    }
  for (const supplement of left.filter(({ supplements }) => supplements)) {
    const raised = [...found].find(([payment]) => keyOf(payment) === keyOf(supplement))
    // what it adds to may be unpaid again, and is made anew
    const [term] = newTerms.length === 1 && goneTerms.length === 1 ? newTerms : []
    if (raised) found.set(supplement, raised[1])
    else if (term && isOfKind(term, supplement.period!)) found.set(supplement, { term, period: supplement.period! })
  }
  return found
}
interface Taken {
  term: Term
  period: string
}
const periodIn = (term: Term, payment: Payment): string =>
  (isLoose(payment) && dueNear(term, dayOf(payment.payment_date))?.period) || payment.period!
