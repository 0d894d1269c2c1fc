// A year owes its rent once, however that is divided meanwhile: what the former instalments would have come to at the price
// that held on the day of each. What was due by the day of a change stays so, and stands for the new instalments as far as
// the year would cost more with them. Where these begin too late to make up the year's rent, the former ones go on until it
// is whole.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { addUnder, same } from '../../platform/data.ts'
import { agreementsOf, type FormerAgreement } from './agreements.ts'
import type { Due, TermDue } from './dues.ts'
import type { Rental } from './rentals.ts'
import { haveSameDays, inDays, priceOn, withoutPrice, yearlyRent } from './terms.ts'

type Terms = Rental['payments']
export interface Division {
  changed: Day
  /** What is due from this day on is divided anew: from the next day, or an earlier one that was named. */
  since: Day
  now: Terms
  /** The lease as if its instalments hadn't been changed then. */
  former: Rental
}

/** When the instalments of a lease were changed last, if they ever were. */
export function lastDivision({ agreements = [], ...rental }: Rental): Division | undefined {
  const now = rental.payments
  const last = lastWith(agreements, payments => !same(payments, now))
  if (last < 0) return undefined
  const { payments, changed } = agreements[last]!
  const kept = agreements.map((agreement, i) => (i > last ? { ...agreement, payments } : agreement))
  const day = dayOf(changed)
  const [past] = now
    .flatMap(({ former_prices = [] }) => former_prices)
    .filter(each => dayOf(each.changed) === day && dayOf(each.until) < day)
    .map(({ until }) => dayOf(until))
    .sort()
  // what is due on the day of a change costs a new price, but isn't divided anew
  const since = past ?? (haveSameDays(now, payments) ? day : inDays(day, 1))
  return { changed: day, since, now, former: { ...rental, payments, agreements: kept } }
}

/** The last agreement with other instalments. */
const lastDivided = (now: Terms, agreements: readonly FormerAgreement[]): number =>
  lastWith(agreements, payments => !haveSameDays(now, payments))
function lastWith(agreements: readonly FormerAgreement[], isWanted: (payments: Terms) => boolean): number {
  let last = agreements.length - 1
  while (last >= 0 && !isWanted(agreements[last]!.payments)) last--
  return last
}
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
    addUnder(years, year, due)
  }
  return years
}

/** What a lease owes, and the rent that it comes to in a year, as that was agreed last for a day. */
export interface Reckoning {
  dues: TermDue[]
  rentOn: (day: Day) => number
}

/** What a lease owes by its new instalments, and by what it owed before these. */
export function divided(
  agreed: readonly TermDue[],
  before: Reckoning,
  { changed, since, now, former }: Division,
): Reckoning {
  const isPast = ({ due }: Due) => due <= changed
  const isOnlyPriced = haveSameDays(now, former.payments)
  const known = new Map(before.dues.map(due => [keyOf(due), due]))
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
  dues.push(...before.dues.filter(due => (isPast(due) || isOnlyPriced) && due.left && !sameIn(dues, due)))

  const rentOn = (day: Day) => (day < since ? before.rentOn(day) : yearlyRent(day, now))
  /** How many times as much as before. */
  const rateOn = (day: Day) => (before.rentOn(day) ? rentOn(day) / before.rentOn(day) : 1)
  if (isOnlyPriced) return { dues: dues.map(due => repriced(due, rateOn(due.due))), rentOn }

  const years = byYear(dues)
  for (const [year, was] of byYear(before.dues)) {
    if (year < since.slice(0, 4)) continue
    const own = years.get(year) ?? []
    const costOf = (due: TermDue) => openOf(due) * rateOn(due.due)
    const missing = was.reduce((sum, due) => sum + costOf(due), 0) - sumOf(own)
    // a year of which less was due before may owe more now, beside the share of its rent that was due by the change
    const rent = rentOn(`${year}-12-31`)
    const shareOf = (due: TermDue) => (costOf(due) * rent) / (rentOn(due.due) || rent || 1)
    const past = own.filter(isPast).reduce((sum, due) => sum + shareOf(due) + openOf(due) - costOf(due), 0)
    const later = own.filter(due => !isAsBefore(due))
    // a rent that is lower since a past day takes away from what was due since
    const dueSince = own.filter(due => !later.includes(due) && isPast(due) && due.due >= since)
    coverEach([...later, ...dueSince.reverse()], Math.min(-missing, past))
    goOn(
      dues,
      was.filter(({ due }) => due >= since),
      costOf,
      missing,
    )
  }
  return { dues, rentOn }
}

/**
 * What an earlier division has left to an instalment, or covered of it, changes with the rent. So does what was due before
 * that, where the rent has changed since a day before it.
 */
function repriced(due: TermDue, rate: number): TermDue {
  const left = (due.left ?? 0) * rate + (due.agreed.until ? priceOf(due) * (rate - 1) : 0)
  const covered = (due.covered ?? 0) * rate
  return { ...due, left: round(left, 2), covered: round(covered, 2) }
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
