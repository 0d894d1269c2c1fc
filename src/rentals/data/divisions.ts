// A year owes its rent once, however that is divided meanwhile. What was due by the day of a change stays so, and stands for
// the new instalments as far as the year would cost more with them. Where these begin too late to make up the year's rent,
// the former ones go on until it is whole.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'
import type { Due, TermDue } from './dues.ts'
import type { Rental } from './rentals.ts'
import { isOneDay, priceOn, withoutPrice, yearlyTotal } from './terms.ts'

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
  const last = agreements.map(({ payments }) => haveSameDays(now, payments)).lastIndexOf(false)
  if (last < 0) return undefined
  const first = agreements[last + 1]
  const changedAt = first && !same(first.payments, now) ? last + 1 : last
  const { payments, changed } = agreements[changedAt]!
  const kept = agreements.map((agreement, i) => (i > changedAt ? { ...agreement, payments } : agreement))
  return { changed: dayOf(changed), now, former: { ...rental, payments, agreements: kept } }
}

const priceOf = ({ agreed, due }: Due): number => priceOn(agreed, due)
const openOf = (due: Due): number => priceOf(due) + (due.left ?? 0) - (due.covered ?? 0)
const sumOf = (dues: readonly Due[]): number => dues.reduce((sum, due) => sum + openOf(due), 0)
const sameIn = (dues: readonly TermDue[], { term_id, period }: TermDue) =>
  dues.find(each => each.term_id === term_id && each.period === period)
const inYear = (dues: readonly TermDue[], year: string) =>
  dues.filter(({ due }) => due.startsWith(year)).sort((one, other) => (one.due < other.due ? -1 : 1))

/** What a lease owes by its new instalments, and by what it owed before these. */
export function divided(
  agreed: readonly TermDue[],
  before: readonly TermDue[],
  { changed, now, former }: Division,
): TermDue[] {
  const isPast = ({ due }: Due) => due <= changed
  const isOnlyPriced = haveSameDays(now, former.payments)
  const isAsBefore = (due: TermDue) => {
    const other = sameIn(before, due)
    return other?.due === due.due && (isPast(due) || isOnlyPriced || priceOf(other) === priceOf(due))
  }
  const dues = agreed.map(due => {
    const other = sameIn(before, due)
    // what was left to an instalment stays due, though that has got a later day
    if (other?.left && isPast(other) && !isPast(due)) return other
    return isAsBefore(due) ? { ...due, left: other?.left, covered: other?.covered } : due
  })
  dues.push(...before.filter(due => (isPast(due) || isOnlyPriced) && due.left && !sameIn(dues, due)))
  if (isOnlyPriced) return dues

  const years = new Set(before.map(({ due }) => due.slice(0, 4)))
  for (const year of [...years].filter(year => year >= changed.slice(0, 4))) {
    const [own, was] = [inYear(dues, year), inYear(before, year)]
    const [next, last] = [rentIn(year, now), rentIn(year, former.payments)]
    const past = sumOf(was.filter(isPast))
    // a higher rent holds for the whole year, a lower one for what wasn't due yet
    const rent = next - last >= 1 ? next : past + (sumOf(was) - past) * (last ? next / last : 1)
    const over = Math.min(sumOf(own) - rent, sumOf(own.filter(isPast)))
    coverEach(
      own.filter(due => !isAsBefore(due)),
      over,
    )
    const missing = Math.min(rent, sumOf(was)) - sumOf(own)
    goOn(
      dues,
      was.filter(due => !isPast(due)),
      missing,
    )
  }
  return dues
}

const haveSameDays = (now: Terms, former: Terms): boolean =>
  now.length === former.length && now.every(term => former.some(each => each.id === term.id && isOneDay(each, term)))

/** Kč that instalments come to in a year. */
const rentIn = (year: string, terms: Terms): number =>
  yearlyTotal(terms.map(term => ({ ...term, payment_price: priceOn(term, `${year}-12-31`) })))

function coverEach(dues: readonly TermDue[], sum: number): void {
  for (const due of dues) {
    const part = Math.max(0, Math.min(sum, openOf(due)))
    due.covered = round((due.covered ?? 0) + part, 2)
    sum -= part
  }
}

function goOn(dues: TermDue[], former: readonly TermDue[], missing: number): void {
  for (const due of former) {
    const other = sameIn(dues, due)
    const left = round(Math.min(missing, openOf(due) - (other ? openOf(other) : 0)), 2)
    // a year can't always be divided to the heller
    if (left < 1) continue
    missing -= left
    if (other) other.left = left + (other.left ?? 0)
    else dues.push({ ...due, agreed: withoutPrice(due.agreed), left, covered: undefined })
  }
}
