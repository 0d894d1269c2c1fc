// Until December 2026 a lease kept only those of its former terms and dates by which something had been due. What was agreed
// until when is found again from these and from the present terms, once, when the server starts: the next change of a lease
// would drop them.
import { Companies } from '../../accounts/data/companies.ts'
import { type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { asUser, convertFirst, transact } from '../../platform/server.ts'
import type { FormerAgreement } from '../data/agreements.ts'
import { addedSince } from '../data/entered.ts'
import { type Rental, type RentalPaymentTerm, Rentals } from '../data/rentals.ts'
import { priced } from '../data/rents.ts'
import { haveSameDays, inDays, yearlyTotal } from '../data/terms.ts'
import { followLeases } from './payments.ts'

type Terms = Rental['payments']
type Dates = Pick<Rental, 'valid_from' | 'valid_to'>
interface StoredTerm extends RentalPaymentTerm {
  /** The day after the one on which it took the place of others. */
  succeeds?: { on: Date }
  /** The day after the one on which it was changed or taken out. */
  until?: Date
}
interface StoredLease extends Omit<Rental, 'payments'> {
  payments: StoredTerm[]
  former_terms?: StoredTerm[]
  former_dates?: Dates[]
}

const dayBefore = (date: Date | null | undefined): Day => (date ? inDays(dayOf(date), -1) : '')
const lastOf = (...days: Day[]): Day => days.sort().at(-1)!

/** Each term with the days on which the lease got it like this and lost it. */
function termsWithDays({ payments, former_terms = [], created }: StoredLease) {
  const lost = new Map<string | undefined, Day>()
  return [...former_terms, ...payments].map(term => {
    const { id, entered, succeeds, until } = term
    const got = lastOf(dayOf(entered ?? created), dayBefore(succeeds?.on), lost.get(id) ?? '')
    lost.set(id, dayBefore(until))
    return { term, got, lost: dayBefore(until) }
  })
}

/** A term as it stood in the evening of a day. Of its former prices it has those that were changed on that day. */
function termOn(day: Day, { until: _u, succeeds: _s, former_prices = [], raised_since: _r, ...term }: StoredTerm) {
  const changes = former_prices.filter(({ changed }) => dayOf(changed) === day)
  const later = former_prices.find(({ changed }) => dayOf(changed) > day)
  return {
    ...term,
    payment_price: later?.price ?? term.payment_price,
    ...(changes.length && { former_prices: changes, raised_since: changes.at(-1)!.until }),
  }
}

/**
 * The terms of an evening on which their rent was divided anew. Where a price was changed later, but since a day before that, the
 * one between is lost: then the rent had stayed the same, and was shared like the present one.
 */
function dividedAnew(terms: Terms, before: Terms, stored: readonly StoredTerm[], day: Day): Terms {
  const isLost = ({ id, former_prices = [] }: StoredTerm) =>
    before.some(term => term.id === id) &&
    former_prices.some(({ until, changed }) => dayOf(until) <= day && dayOf(changed) > day)
  if (haveSameDays(terms, before) || !stored.some(isLost)) return terms
  const rate = yearlyTotal(before) / (yearlyTotal(stored) || 1)
  return terms.map((term, i) => ({ ...term, payment_price: round(stored[i]!.payment_price * rate, 2) }))
}

/** What has come to the terms by dividing their rent is as old as they are: nobody has owed it beside them. */
function withEntry(terms: Terms, before: Terms, changed: Date): Terms {
  const gone = before.filter(({ id }) => !terms.some(term => term.id === id))
  const since = addedSince(terms, before, gone, changed)
  return terms.map(({ entered: _, ...term }) => {
    const old = before.find(({ id }) => id === term.id)
    const entered = old ? old.entered : since
    return { ...term, ...(entered && { entered }) }
  })
}

/** The terms of an evening with all that they have cost before. */
function withFormerPrices(terms: Terms, before: Terms, lease: StoredLease, changed: Date): Terms {
  if (haveSameDays(terms, before))
    return terms.map(({ former_prices: changes = [], ...term }) => {
      const { former_prices = [], raised_since } = before.find(({ id }) => id === term.id)!
      const [first] = changes
      const prices = [...former_prices.filter(({ until }) => !first || until < first.until), ...changes]
      return { ...(raised_since && { raised_since }), ...term, ...(prices.length && { former_prices: prices }) }
    })
  const said = terms.map(({ former_prices: _, raised_since, ...term }) =>
    // else nobody has named a day
    raised_since && dayOf(raised_since) !== dayOf(changed) ? { ...term, raised_since } : term,
  )
  return priced(said, { ...lease, payments: before }, null, changed)
}

/** When a lease held before it was renewed. Nobody has written down on which day that was. */
const datesBefore = ({ former_dates = [], valid_from, updated }: StoredLease) =>
  former_dates.map((dates, i) => {
    const next = dayBefore((former_dates[i + 1] ?? { valid_from }).valid_from)
    return { dates, lost: next < dayOf(updated) ? next : dayOf(updated) }
  })
/** An end within a year may have been agreed at the last change only, and till then that year's rent was divided whole. */
function endBefore({ valid_from, updated }: StoredLease, end: Day) {
  const yearEnd = `${end.slice(0, 4)}-12-31`
  return end && end < yearEnd ? [{ dates: { valid_from, valid_to: utcMidnight(yearEnd) }, lost: dayOf(updated) }] : []
}

function agreed(lease: StoredLease): { payments: Terms; agreements: FormerAgreement[] } {
  const [terms, entered] = [termsWithDays(lease), dayOf(lease.created)]
  const now: Dates = { valid_from: lease.valid_from, valid_to: Rentals.getValidTo(lease) ?? null }
  const isDivided = terms.some(({ got, lost }) => got > entered || lost)
  const dates = [...datesBefore(lease), ...(isDivided ? endBefore(lease, dayOf(now.valid_to)) : [])]
  const storedOn = (day: Day) =>
    terms.filter(({ got, lost }) => got <= day && !(lost && lost <= day)).map(({ term }) => term)

  const days = [...terms.flatMap(({ got, lost }) => [got, lost]), ...dates.map(({ lost }) => lost)]
  const prices = terms.flatMap(({ term }) => term.former_prices ?? [])
  const changes = new Map(days.map(day => [day, utcMidnight(day)]))
  for (const { changed } of prices) changes.set(dayOf(changed), changed)

  let payments: Terms = storedOn(entered).map(term => termOn(entered, term))
  const agreements: FormerAgreement[] = []
  for (const [day, changed] of [...changes]
    .filter(([day]) => day > entered)
    .sort(([one], [other]) => (one < other ? -1 : 1))) {
    const { valid_from, valid_to } = dates.find(({ lost }) => day <= lost)?.dates ?? now
    agreements.push({ changed, payments, valid_from, valid_to })
    const stored = storedOn(day)
    const evening = stored.map(term => termOn(day, term))
    const standing = withEntry(dividedAnew(evening, payments, stored, day), payments, changed)
    payments = withFormerPrices(standing, payments, lease, changed)
  }
  return { payments, agreements }
}

export function findAgreements(): void {
  transact(() => {
    for (const lease of Rentals.find({ agreements: null }).fetch() as StoredLease[]) {
      const { payments, agreements } = agreed(lease)
      if (!agreements.length) continue
      Rentals.direct.update(lease._id, { $set: { payments, agreements } })
      const owner = Companies.findOne(lease.company_id)?.user_id ?? lease.user_id
      if (!lease.deleted) asUser(owner, () => followLeases(Rentals.findOne(lease._id)!))
    }
  })
}
convertFirst(findAgreements)
