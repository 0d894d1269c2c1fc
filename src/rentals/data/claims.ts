import { type Day, dayOf } from '../../core/data/dates.ts'
import type { Payment } from './payments.ts'
import { type Rental, type RentalPaymentTerm, Rentals } from './rentals.ts'
import { dueBetween, isMonthly } from './terms.ts'

/** What a lease's term owes in one of its years or months. */
export interface Claim {
  term: RentalPaymentTerm & { id: string }
  period: string
  due: Day
  /** The payment that was made for it, also one that somebody has removed. */
  payment?: Payment
  /** It falls due after the lease has ended: people decide whether it is still owed. */
  afterEnd: boolean
}

export const samePrice = (one: number, other: number): boolean => one.toFixed(2) === other.toFixed(2)

/**
 * What a lease owes between two days, each year or month of a term once. A payment knows its term and period, so it
 * stays theirs when day or price move. One whose term is gone, or that was made by hand, belongs to whatever is due on
 * its day: first to a claim of the same price.
 */
export function claimsOf(rental: Rental, payments: readonly Payment[], from: Day, to: Day): Claim[] {
  const terms = rental.payments.filter((term): term is Claim['term'] => !!term.id && term.payment_price > 0)
  const [begin, end] = [dayOf(rental.valid_from), dayOf(Rentals.getValidTo(rental))]
  const claims = terms
    .flatMap(term => {
      const first = begin > from ? begin : from
      const dues = dueBetween(term, first, to).map(due => ({ term, ...due, afterEnd: !!end && due.due > end }))
      // the first one after the end may still pay for the last year
      const last = end && dueBetween(term, end, nextYear(end)).find(({ due }) => due > end)?.due
      return dues.filter(({ afterEnd, due }) => !afterEnd || due === last)
    })
    .filter(claim => !isPaidOtherwise(claim, payments))
    .sort((one, other) => (one.due < other.due ? -1 : 1)) as Claim[]

  const known = new Set(terms.map(({ id }) => id))
  const loose = new Set(payments.filter(({ term_id }) => !term_id || !known.has(term_id)))
  for (const claim of claims) {
    const own = payments.filter(payment => payment.term_id === claim.term.id && payment.period === claim.period)
    const payment = own.find(({ deleted }) => !deleted) ?? own[0]
    if (payment) claim.payment = payment
  }
  for (const fits of [samePrice, () => true])
    for (const claim of claims.filter(({ payment }) => !payment)) {
      const found = [...loose].find(
        payment => dayOf(payment.payment_date) === claim.due && fits(payment.price, claim.term.payment_price),
      )
      if (!found) continue
      loose.delete(found)
      claim.payment = found
    }
  return claims
}

const nextYear = (day: Day): Day => `${Number(day.slice(0, 4)) + 1}${day.slice(4)}`

/** A term that was paid by years and now is by months, or the other way, owes nothing anew up to its last payment. */
const isPaidOtherwise = ({ term, due }: Pick<Claim, 'term' | 'due'>, payments: readonly Payment[]): boolean =>
  payments.some(
    ({ term_id, period, payment_date, deleted }) =>
      term_id === term.id && !deleted && period?.includes('-') !== isMonthly(term) && dayOf(payment_date) >= due,
  )
