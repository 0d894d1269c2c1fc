import { type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import type { RentalPaymentTerm } from './rentals.ts'
import { paymentPeriods } from './tables/kinds.ts'

type Term = Pick<RentalPaymentTerm, 'payment_date' | 'payment_period'>

export const isMonthly = ({ payment_period: period }: Term): boolean => period === paymentPeriods.MONTHLY

export const isOneDay = ({ payment_date: one }: Term, { payment_date: other }: Term): boolean =>
  one?.getTime() === other?.getTime() || dayOf(one) === dayOf(other)
/** Whether only prices differ. */
export const haveSameDays = (now: readonly RentalPaymentTerm[], former: readonly RentalPaymentTerm[]): boolean =>
  now.length === former.length && now.every(term => former.some(each => each.id === term.id && isOneDay(each, term)))

const two = (number: number) => String(number).padStart(2, '0')
/** A month that is too short has the day at its end. */
const dayIn = (year: number, month: number, day: number): Day =>
  `${year}-${two(month)}-${two(day > 28 ? Math.min(day, new Date(Date.UTC(year, month, 0)).getUTCDate()) : day)}`

/** The years or months in which a term is due between two days, with the day; never before the term's own date. */
export function dueBetween(term: Term, from: Day, to: Day): { period: string; due: Day }[] {
  const first = dayOf(term.payment_date)
  if (!first) return []
  const begin = from > first ? from : first
  const [[year, month], [lastYear, lastMonth]] = [begin, to].map(day => day.split('-').map(Number)) as [
    number[],
    number[],
  ]
  const [, ownMonth, day] = first.split('-').map(Number)
  const dues: Day[] = []
  if (isMonthly(term))
    for (let i = year! * 12 + month! - 1; i < lastYear! * 12 + lastMonth!; i++)
      dues.push(dayIn(Math.floor(i / 12), (i % 12) + 1, day!))
  else for (let i = year!; i <= lastYear!; i++) dues.push(dayIn(i, ownMonth!, day!))
  const periodOf = (due: Day) => due.slice(0, isMonthly(term) ? 7 : 4)
  return dues.filter(due => due >= begin && due <= to).map(due => ({ period: periodOf(due), due }))
}

/** How many times terms are due from their first day until people may pay ahead, some two years from now. */
export function countDues(terms: readonly Term[]): number {
  const end = new Date().getFullYear() + 2
  const years = ({ payment_date }: Term) => (payment_date ? end - Number(dayOf(payment_date).slice(0, 4)) : 0)
  return terms.reduce((sum, term) => sum + Math.max(0, years(term)) * (isMonthly(term) ? 12 : 1), 0)
}

/** Each payment of a lease is held against all that it has ever owed. */
export const MOST_DUES = 4000
/** Several monthly instalments since a year that somebody has mistyped would come to more. */
export const areFewDues = (terms: readonly Term[]): true | string =>
  countDues(terms) <= MOST_DUES || 'rentals.form.tooManyDues'

/** Each of many instalments looks for its price among all that the lease has ever had. Rents are raised once a year or so. */
export const MOST_PRICE_CHANGES = 50
export const countPriceChanges = (terms: readonly RentalPaymentTerm[]): number =>
  new Set(terms.flatMap(({ former_prices = [] }) => former_prices.map(({ until }) => +until))).size

function formerPriceOn({ former_prices = [] }: RentalPaymentTerm, due: Day) {
  const last = former_prices.at(-1)
  return last && due < dayOf(last.until) ? former_prices.find(({ until }) => due < dayOf(until)) : undefined
}
/** Kč that a term costs when it is due on a day. */
export const priceOn = (term: RentalPaymentTerm, due: Day): number =>
  formerPriceOn(term, due)?.price ?? term.payment_price

export const withoutPrice = <T extends RentalPaymentTerm>(term: T): T => ({
  ...term,
  payment_price: 0,
  former_prices: undefined,
})

/** What a term cost until its price was changed, today or since the day that somebody has named. */
export function formerPrices(
  term: RentalPaymentTerm,
  before: RentalPaymentTerm,
  changed: Date,
): RentalPaymentTerm['former_prices'] {
  if (isMonthly(term) !== isMonthly(before)) return undefined
  const known = before.former_prices ?? []
  const isSame = term.payment_price === before.payment_price
  const last = isSame ? known.at(-1)?.price : before.payment_price
  const today = dayOf(changed)
  const since = dayOf(term.raised_since) || today
  // a price that was never agreed holds for nothing
  if (
    !last ||
    !term.payment_price ||
    (isSame && (!term.raised_since || since === (dayOf(before.raised_since) || today)))
  )
    return known
  const price = known.find(({ until }) => dayOf(until) >= since)?.price ?? last
  // what followed the last change is another price now, too
  const earlier = known.map(each => (isSame && each === known.at(-1) ? { ...each, changed } : each))
  return [...earlier.filter(({ until }) => dayOf(until) < since), { until: utcMidnight(since), price, changed }]
}

export const inDays = (day: Day, days: number): Day =>
  new Date(utcMidnight(day).getTime() + days * 86_400_000).toISOString().slice(0, 10)
export const distance = (one: Day, other: Day): number =>
  Math.abs(utcMidnight(one).getTime() - utcMidnight(other).getTime()) / 86_400_000

/** Kč that the terms come to in a year. */
export const yearlyTotal = (terms: readonly Partial<Pick<RentalPaymentTerm, 'payment_period' | 'payment_price'>>[]) =>
  terms.reduce(
    (sum, { payment_period: period, payment_price: price }) =>
      sum + (price || 0) * (period === paymentPeriods.MONTHLY ? 12 : 1),
    0,
  )
/** The same at the prices of a day. */
export const yearlyRent = (day: Day, terms: readonly RentalPaymentTerm[]): number =>
  yearlyTotal(terms.map(term => ({ ...term, payment_price: priceOn(term, day) })))

/** Days in which whoever has entered a lease puts right what he has mistyped. */
export const PUT_RIGHT = 7
