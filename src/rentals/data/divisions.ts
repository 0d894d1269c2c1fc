// A year owes its rent once, however that is divided meanwhile: what the former instalments would have come to at the price
// that held on the day of each. What was due by the day of a change stays so, and stands for the new instalments as far as
// the year would cost more with them. Where these begin too late to make up the year's rent, the former ones go on until it
// is whole.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'
import { agreementsOf, type FormerAgreement } from './agreements.ts'
import type { Due, TermDue } from './dues.ts'
import type { Rental } from './rentals.ts'
import { inDays, isOneDay, priceOn, withoutPrice, yearlyTotal } from './terms.ts'

type Terms = Rental['payments']
interface Division {
  changed: Day
  now: Terms
  /** The lease as if its instalments hadn't been changed then. */
  former: Rental
}

/**
 * When a lease got other instalments last, if it ever did. Where their prices have changed since then, that comes first: such a
 * change divides nothing.
 */
export function lastDivision({ agreements = [], ...rental }: Rental): Division | undefined {
  const now = rental.payments
  const last = lastDivided(now, agreements)
  if (last < 0) return undefined
  const first = agreements[last + 1]
  const changedAt = first && !same(first.payments, now) ? last + 1 : last
  const { payments, changed } = agreements[changedAt]!
  const kept = agreements.map((agreement, i) => (i > changedAt ? { ...agreement, payments } : agreement))
  return { changed: dayOf(changed), now, former: { ...rental, payments, agreements: kept } }
}

/** The last agreement with other instalments. */
const lastDivided = (now: Terms, agreements: readonly FormerAgreement[]): number =>
  agreements.map(({ payments }) => haveSameDays(now, payments)).lastIndexOf(false)
/** The day on which a lease got other instalments last; "" if it never did. */
export const dividedOn = ({ payments, agreements = [] }: Rental): Day =>
  dayOf(agreements[lastDivided(payments, agreements)]?.changed)

/**
 * A lease as if it hadn't got an earlier end since it was divided last, if it did: that takes away what is due after it, but
 * leaves no more to what was due before.
 */
export function withoutNewEnd(rental: Rental): Rental | undefined {
  const { payments, agreements = [] } = rental
  const last = lastDivided(payments, agreements)
  const then = agreements[last + 1]
  const [end, endThen] = [agreementsOf(rental).at(-1), then].map(agreement => dayOf(agreement?.valid_to))
  if (last < 0 || !then || !end || (endThen && endThen <= end)) return undefined
  const { valid_to } = then
  const kept = agreements.map((agreement, i) => (i > last ? { ...agreement, valid_to } : agreement))
  return { ...rental, valid_to, notice_period_end_date: null, agreements: kept }
}

const priceOf = ({ agreed, due }: Due): number => priceOn(agreed, due)
const openOf = (due: Due): number => priceOf(due) + (due.left ?? 0) - (due.covered ?? 0)
const sumOf = (dues: readonly Due[]): number => dues.reduce((sum, due) => sum + openOf(due), 0)
const keyOf = ({ term_id, period }: TermDue): string => `${term_id} ${period}`
export const sameIn = (dues: readonly TermDue[], due: TermDue) => dues.find(each => keyOf(each) === keyOf(due))
function byYear(dues: readonly TermDue[]): Map<string, TermDue[]> {
  const years = new Map<string, TermDue[]>()
  for (const due of [...dues].sort((one, other) => (one.due === other.due ? 0 : one.due < other.due ? -1 : 1))) {
    const year = due.due.slice(0, 4)
    const same = years.get(year)
    if (same) same.push(due)
    else years.set(year, [due])
  }
  return years
}

/** What a lease owes by its new instalments, and by what it owed before these. */
export function divided(
  agreed: readonly TermDue[],
  before: readonly TermDue[],
  { changed, now, former }: Division,
): TermDue[] {
  const isPast = ({ due }: Due) => due <= changed
  const isOnlyPriced = haveSameDays(now, former.payments)
  const known = new Map(before.map(due => [keyOf(due), due]))
  const isAsBefore = (due: TermDue) => {
    const other = known.get(keyOf(due))
    return other?.due === due.due && (isPast(due) || isOnlyPriced || priceOf(other) === priceOf(due))
  }
  const dues = agreed.map(due => {
    const other = known.get(keyOf(due))
    // what was left to an instalment stays due, though that has got a later day
    if (other?.left && isPast(other) && !isPast(due)) return other
    return (other?.left || other?.covered) && isAsBefore(due)
      ? { ...due, left: other.left, covered: other.covered }
      : due
  })
  dues.push(...before.filter(due => (isPast(due) || isOnlyPriced) && due.left && !sameIn(dues, due)))
  if (isOnlyPriced) return dues.map(due => repriced(due, now, former.payments))

  const years = byYear(dues)
  const since = newPriceSince(now, former.payments, changed)
  for (const [year, was] of byYear(before)) {
    if (year < since.slice(0, 4)) continue
    const own = years.get(year) ?? []
    const rate = rateOn(`${year}-12-31`, now, former.payments)
    const isNewlyPriced = ({ due }: Due) => due >= since
    const costOf = (due: TermDue) => openOf(due) * (isNewlyPriced(due) ? rate : 1)
    const missing = was.reduce((sum, due) => sum + costOf(due), 0) - sumOf(own)
    coverEach(
      own.filter(due => !isAsBefore(due)),
      Math.min(-missing, sumOf(own.filter(isPast)) * rate),
    )
    goOn(dues, was.filter(isNewlyPriced), costOf, missing)
  }
  return dues
}

/** Since when a year costs what the new instalments come to: the day after the change, or an earlier one that was named. */
function newPriceSince(now: Terms, former: Terms, changed: Day): Day {
  const daysOf = (terms: Terms) => terms.map(term => dayOf(term.raised_since))
  const named = daysOf(now).filter(day => day && day < changed && !daysOf(former).includes(day))
  return [...named, inDays(changed, 1)].sort()[0]!
}

const haveSameDays = (now: Terms, former: Terms): boolean =>
  now.length === former.length && now.every(term => former.some(each => each.id === term.id && isOneDay(each, term)))

/** Kč that instalments come to in a year, at the prices of a day. */
const rentOn = (day: Day, terms: Terms): number =>
  yearlyTotal(terms.map(term => ({ ...term, payment_price: priceOn(term, day) })))
/** How many times as much. */
function rateOn(day: Day, now: Terms, former: Terms): number {
  const last = rentOn(day, former)
  return last ? rentOn(day, now) / last : 1
}

/** What an earlier division has left to an instalment, or covered of it, changes with the rent. */
function repriced(due: TermDue, now: Terms, former: Terms): TermDue {
  const { left, covered } = due
  if (!left && !covered) return due
  const rate = rateOn(due.due, now, former)
  return { ...due, left: left && round(left * rate, 2), covered: covered && round(covered * rate, 2) }
}

function coverEach(dues: readonly TermDue[], sum: number): void {
  for (const due of dues) {
    const part = Math.max(0, Math.min(sum, openOf(due)))
    due.covered = round((due.covered ?? 0) + part, 2)
    sum -= part
  }
}

function goOn(dues: TermDue[], former: readonly TermDue[], costOf: (due: TermDue) => number, missing: number): void {
  if (missing < 1) return
  for (const due of former) {
    const other = sameIn(dues, due)
    const left = round(Math.min(missing, costOf(due) - (other ? openOf(other) : 0)), 2)
    // a year can't always be divided to the heller
    if (left < 1) continue
    missing -= left
    if (other) other.left = left + (other.left ?? 0)
    else dues.push({ ...due, agreed: withoutPrice(due.agreed), left, covered: undefined })
  }
}
