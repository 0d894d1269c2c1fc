import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { formerAgreements } from './agreements.ts'
import { settle } from './covering.ts'
import { entered } from './entered.ts'
import type { Payment } from './payments.ts'
import { type Rental, type RentalPaymentTerm, Rentals } from './rentals.ts'
import { isMonthly, yearlyTotal } from './terms.ts'

type Term = Partial<RentalPaymentTerm>
const perYear = (term: Term): number => (isMonthly({ payment_date: null, payment_period: 'yearly', ...term }) ? 12 : 1)

/** The terms with what the lease costs a year: those whose price nobody has typed share what the others leave. */
export function sharedOut<T extends Term>(terms: readonly T[], total: number): T[] {
  const open = terms.filter(({ price_typed }) => !price_typed)
  let rest = Math.max(0, total - yearlyTotal(terms.filter(({ price_typed }) => price_typed)))
  let left = open.length
  return terms.map(term => {
    if (term.price_typed) return term
    const share = round(rest / left--, 2)
    rest -= share
    const payment_price = round(share / perYear(term), 2)
    // since when an older price held says nothing of this one
    return payment_price === term.payment_price ? term : { ...term, payment_price, raised_since: undefined }
  })
}

/**
 * What is overdue of the time since a lease has ended, in Kč, once it is prolonged: it runs through then, unless it begins
 * anew.
 */
export function owedSinceEnd(
  stored: Rental,
  { payments = [], ...values }: Partial<Rental>,
  paid: readonly Payment[],
): number {
  const now = new Date()
  const [end, today] = [Rentals.getValidTo(stored), dayOf(now)]
  if (!end || dayOf(end) >= today) return 0
  const next = { ...stored, ...values, payments: entered(payments, stored, values.valid_from) }
  const rental = { ...next, agreements: formerAgreements(stored, next, now) }
  return settle([{ rental, payments: paid, heirs: new Set() }], today)
    .filter(({ due, doubt }) => due > dayOf(end) && due < today && (!doubt || doubt === 'covered'))
    .reduce((sum, { rest }) => sum + rest, 0)
}

export type InstalmentFault = 'none' | 'noDate' | 'differs'
type Priced = Pick<Rental, 'total_price' | 'payments' | 'valid_from' | 'valid_to' | 'notice_period_end_date'>

/** Why a lease that costs something won't be paid as agreed. */
export function instalmentFault({
  total_price,
  payments = [],
  ...dates
}: Partial<Priced>): InstalmentFault | undefined {
  if (!total_price || Rentals.getStatus(dates) === Rentals.STATUS.AFTER_VALIDITY) return undefined
  const terms = payments.filter(({ payment_price }) => payment_price > 0)
  if (!terms.length) return 'none'
  if (terms.some(({ payment_date }) => !payment_date)) return 'noDate'
  // a year can't always be divided into months to the heller
  const tolerance = 0.005 + 0.06 * terms.filter(isMonthly).length
  return Math.abs(yearlyTotal(terms) - total_price) > tolerance ? 'differs' : undefined
}
