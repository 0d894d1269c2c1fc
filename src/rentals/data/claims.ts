import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import type { AgreedTerm as Term } from './agreements.ts'
import { type Doubt, type Due, doubtsOf, duesOf, enteredOn, termsOf } from './dues.ts'
import type { Payment } from './payments.ts'
import type { Rental } from './rentals.ts'
import { isMonthly, priceOn, withoutPrice } from './terms.ts'

/** What a lease's term owes in one of its years or months. */
export interface Claim extends Due {
  rental: Rental
  /** As it was last. */
  term: Term
  /** Since when the lease has it. */
  entered: Day
  /** The payment that was made for it, also one that somebody has removed. */
  payment?: Payment | undefined
  /** Most of what was due before a lease was entered is settled. */
  doubt?: Doubt | 'settled' | undefined
  /** Kč that were sent or typed for it. */
  paid: number
  /** Kč of a raise, or of former instalments, that nobody owes, as somebody has said. */
  waived: number
  /** Kč of other money that was paid for the same time. */
  covered: number
  /** Some of that was paid for another lease, whose place this one seems to take. */
  isCoveredElsewhere?: boolean
  /** Kč that are still open. */
  rest: number
  /** Kč that were paid beyond what it costs now and stand for nothing else. */
  over: number
  /** What somebody has typed without a term, and turns out to stand for this. */
  typed: Payment[]
  /** A payment that isn't sent yet adds what is missing. */
  isSupplemented: boolean
}
export const samePrice = (one: number, other: number): boolean => one.toFixed(2) === other.toFixed(2)
/** Cash is paid in whole crowns. */
export const sameCrowns = (one: number, other: number): boolean => Math.abs(one - other) < 1

/** It was made from the lease and nobody has relied on it yet, so it changes with the lease. */
export const isDerived = ({ paid, ordered, deleted, by_hand }: Payment): boolean =>
  !paid && !ordered && !deleted && !by_hand
/** It was sent or typed. */
export const isMoney = (payment: Payment): boolean => !payment.deleted && !isDerived(payment)
/** Whether its payment was sent or typed. */
export const isTaken = ({ payment }: Claim): boolean => !!payment && isMoney(payment)

/**
 * Whoever deletes it says that its year or month isn't owed. What somebody has typed was typed wrongly, and what that was spent
 * on is owed again.
 */
export const standsForTerm = ({ term_id, supplements, by_hand }: Payment): boolean =>
  !!term_id && !supplements && !by_hand

/** A term that counts by months now and not by years has none of its earlier payments. */
export const isFor = (term: Term, { term_id, period }: Payment): boolean =>
  term_id === term.id && !!period && period.includes('-') === isMonthly(term)
/** The years or months that a payment stands for. */
export const partsOf = ({ period, price, supplements }: Payment) => supplements ?? [{ period: period!, price }]
/** What payments come to for each year or month. */
function sumsOf(payments: readonly Payment[]): (period: string) => number {
  const sums = new Map<string, number>()
  for (const { period, price } of payments.flatMap(partsOf)) sums.set(period, (sums.get(period) ?? 0) + price)
  return period => sums.get(period) ?? 0
}

/** What a lease owes until a day, with the payments that were made for it. What was sent stays, whatever is agreed since. */
export function claimsOf(rental: Rental, payments: readonly Payment[], to: Day): Claim[] {
  const all = duesOf(rental, to)
  return termsOf(rental).flatMap(term => {
    const dues = all.filter(({ term_id }) => term_id === term.id).map((due): [string, Due] => [due.period, due])
    return claimsOfTerm(rental, term, new Map(dues), payments)
  })
}

function claimsOfTerm(rental: Rental, term: Term, dues: Map<string, Due>, payments: readonly Payment[]): Claim[] {
  const own = payments.filter(payment => isFor(term, payment) && !(payment.deleted && payment.by_hand))
  const supplements = own.filter(payment => payment.supplements)
  const made = new Map<string, Payment>()
  for (const payment of own.filter(({ supplements }) => !supplements)) {
    const known = made.get(payment.period!)
    // one that stands goes before those that somebody has removed
    if (!known || known.deleted) made.set(payment.period!, payment)
  }

  for (const [period, payment] of made) {
    // until it is sent it goes by what is agreed
    const isFollowing = payment.by_hand || isDerived(payment)
    if (payment.deleted || (isFollowing && dues.has(period))) continue
    if (!isDerived(payment) || staysDue(term, payment))
      dues.set(period, {
        // what was sent for an instalment that is gone is left for those in its place
        agreed: isFollowing ? term : withoutPrice(term),
        ...dues.get(period),
        period,
        due: dayOf(payment.payment_date),
      })
  }
  const [doubtOf, entered] = [doubtsOf(rental, term, dues.values()), enteredOn({ rental, term })]
  const paid = sumsOf(own.filter(isMoney))
  const waived = sumsOf(supplements.filter(({ deleted, dismissed }) => deleted && dismissed))
  const supplemented = sumsOf(supplements.filter(isDerived))
  const claims = [...dues.values()].map(({ period, due, agreed, left, covered = 0 }) => ({
    rental,
    term,
    entered,
    period,
    due,
    agreed,
    left,
    payment: made.get(period),
    doubt: doubtOf(due),
    typed: [],
    covered,
    rest: 0,
    over: 0,
    paid: paid(period),
    waived: waived(period),
    isSupplemented: !!supplemented(period),
  }))
  return claims.map(claim => (isDearer(claim) ? { ...claim, payment: undefined } : claim))
}

/** An offer that was accepted is owed whatever is agreed. */
const staysDue = ({ until }: Term, { payment_date, covered }: Payment): boolean =>
  covered !== undefined && !(until && dayOf(payment_date) >= until)

/** What was paid when somebody dismissed it isn't the whole any more. */
const isDearer = (claim: Claim): boolean =>
  claim.payment?.dismissed === 'covered' &&
  hasPresentPrice(claim) &&
  claim.term.payment_price - claim.payment.price >= 1

const hasPresentPrice = ({ agreed, due }: Claim): boolean => due >= dayOf(agreed.raised_since)

/** It was due before its term was entered. */
export const isLate = ({ due, entered }: Claim): boolean => due < entered

/** Kč that a year or month costs. What was corrected on the day of the entry was never the price of an earlier year. */
export function costOf(claim: Claim): number {
  const { agreed, due, left = 0 } = claim
  if (!isLate(claim)) return priceOn(agreed, due) + left
  const raised = agreed.former_prices?.filter(({ until }) => dayOf(until) !== claim.entered)
  return priceOn({ ...agreed, former_prices: raised }, due) + left
}

/** Kč that are still open. */
export function restOf(claim: Claim): number {
  const { paid, waived, covered } = claim
  const open = costOf(claim) - paid - waived - (claim.payment?.is_whole ? 0 : covered)
  if (open <= 0) return 0
  // most rents are whole crowns, and rounding takes long
  const rest = Number.isInteger(open) ? open : round(open, 2)
  // a year can't always be divided to the heller
  return rest < (paid || covered || waived ? 1 : 0) ? 0 : rest
}

/** Tells of the payments that were made from a lease whether it, as it stands now, still owes them. */
export function owedBy(rental: Rental): (payment: Payment) => boolean {
  let terms: Term[] | undefined
  const years = new Map<string, Set<string>>()
  const keyOf = ({ term_id, period }: Pick<Payment, 'term_id' | 'period'>) => `${term_id} ${period}`
  function duesOfYear(year: string): Set<string> {
    const known = years.get(year) ?? new Set(duesOf(rental, `${year}-12-31`).map(keyOf))
    years.set(year, known)
    return known
  }
  return payment => {
    terms ??= termsOf(rental)
    const isAccepted = terms.some(term => isFor(term, payment) && staysDue(term, payment))
    return isAccepted || duesOfYear(payment.period?.slice(0, 4) ?? '').has(keyOf(payment))
  }
}
