import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { formerAgreements } from './agreements.ts'
import { settle } from './covering.ts'
import { entered } from './entered.ts'
import { type Rental, type RentalPaymentTerm, Rentals } from './rentals.ts'
import { dueBetween, dueIn, isMonthly, yearlyTotal } from './terms.ts'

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

/** The next payment that nobody makes because its term begins later than it did; a term entered anew stands for the one that went. */
export function droppedDue(
  term: Term,
  terms: readonly Term[],
  before: readonly RentalPaymentTerm[],
  today: Day,
): Day | undefined {
  const gone = before.filter(({ id }) => !terms.some(other => other.id === id))
  const added = terms.filter(({ id }) => !before.some(other => other.id === id))
  const replaced = gone.length === 1 && added.length === 1 && added[0] === term ? gone[0] : undefined
  const known = before.find(({ id }) => id && id === term.id) ?? replaced
  const now = { ...known, ...term } as RentalPaymentTerm
  const first = dayOf(term.payment_date)
  if (!known || !first || isMonthly(known) !== isMonthly(now)) return undefined
  return dueBetween(known, today, first).find(({ period }) => dueIn(now, period) < first)?.due
}

/** What a lease comes to this year with other instalments, in Kč, where that is less than its rent: some may begin too late. */
export function shortYear(
  stored: Rental,
  { payments = [], valid_from }: Partial<Rental>,
): { sum: number; rent: number } | undefined {
  const now = new Date()
  const year = dayOf(now).slice(0, 4)
  const dueThisYear = (rental: Rental) =>
    settle([{ rental, payments: [], heirs: new Set() }], `${year}-12-31`)
      .filter(({ due }) => due.startsWith(year))
      .reduce((sum, { rest }) => sum + rest, 0)
  const terms = payments
    .filter(({ payment_date, payment_price }) => payment_date && payment_price)
    .map((term, i) => ({ ...term, id: term.id ?? `new ${i}` }))
  const next = { ...stored, payments: entered(terms, stored, valid_from) }
  const sum = dueThisYear({ ...next, agreements: formerAgreements(stored, next, now) })
  const rent = Math.min(dueThisYear(stored), yearlyTotal(terms))
  return rent - sum >= 1 ? { sum, rent } : undefined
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
