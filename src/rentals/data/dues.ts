// What leases owe, as a plain list made from their agreements: each instalment is due once in each of its years or months,
// on the day and at the price that held then. What has been paid changes nothing here.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { type AgreedTerm as Term, termsEver, validityOf } from './agreements.ts'
import { type Division, divided, lastDivision, type Reckoning, sameIn, withoutNewEnd } from './divisions.ts'
import type { Rental } from './rentals.ts'
import { dueBetween, inDays, isMonthly, PUT_RIGHT, yearlyRent } from './terms.ts'

/** A year or month in which a term is due. */
export interface Due {
  period: string
  due: Day
  /** As the term stood then. */
  agreed: Term
  /** Kč that it owes beside its price, as those that took its place begin too late to make up the year's rent. */
  left?: number | undefined
  /** Kč of it that were due earlier in the year, when its rent was divided another way. */
  covered?: number | undefined
}
/** With the term that it is due for. */
export type TermDue = Due & { term_id: string }

const nextYear = (day: Day): Day => `${Number(day.slice(0, 4)) + 1}${day.slice(4)}`

/** The instalments of a lease, and those that it had before: each as it was last. */
export const termsOf = (rental: Rental, ever = termsEver(rental)): Term[] => [
  ...new Map(ever.map(term => [term.id, term])).values(),
]
export const enteredOn = ({ rental, term }: { rental: Rental; term: Term }): Day =>
  dayOf(term.entered ?? rental.created)

/** All that a lease owes until a day. */
export const duesOf = (rental: Rental, to: Day): TermDue[] =>
  reckoned(rental, lastDayOf(to)).dues.filter(({ due }) => due <= to)

/** What a lease owes in whole years. */
function reckoned(rental: Rental, to: Day, validity = validityOf(rental)): Reckoning {
  const ever = termsEver(rental)
  const agreedSince = (from: Day): TermDue[] =>
    termsOf(rental, ever).flatMap(term =>
      [...agreedDues(term, ever, enteredOn({ rental, term }), validity, [from, to]).values()].map(due => ({
        ...due,
        term_id: term.id,
      })),
    )
  const lasting = withoutNewEnd(rental)
  if (lasting) {
    const agreed = agreedSince('')
    // what is left of a year's rent may be due after the end
    const stays = (due: TermDue) =>
      validity.isWithin(due.due) || sameIn(agreed, due) || (due.left && !isMonthly(due.agreed))
    const { dues, rentOn } = reckoned(lasting, to)
    return { dues: dues.filter(stays), rentOn }
  }
  const division = lastDivision(rental)
  if (!division) return { dues: agreedSince(''), rentOn: day => yearlyRent(day, rental.payments) }
  // earlier years stay as they were, and later ones go by the new instalments alone
  const [begin, end] = touchedBy(division, rental)
  const { dues, rentOn } = reckoned(division.former, end < to ? end : to, validity)
  const isEarlier = ({ due }: Due) => due < begin
  const now = divided(agreedSince(begin), { dues: dues.filter(due => !isEarlier(due)), rentOn }, division)
  return { ...now, dues: [...dues.filter(isEarlier), ...now.dues] }
}

const lastDayOf = (day: Day): Day => `${day.slice(0, 4)}-12-31`
/** The first and the last day of the years that a change touches. */
function touchedBy({ changed, since, now, former }: Division, rental: Rental): [Day, Day] {
  // what has just been entered, or had no price, may have been due before
  const isNew = (term: Rental['payments'][number]) =>
    !term.payment_price || changed <= inDays(dayOf(term.entered ?? rental.created), PUT_RIGHT)
  const last = [changed, ...now.map(term => dayOf(term.payment_date))].sort().at(-1)!
  return [[...now, ...former.payments].some(isNew) ? '' : `${since.slice(0, 4)}-01-01`, lastDayOf(last)]
}

/** Each year or month is due once, by what held on its day. What was due before the entry goes by what was entered. */
function agreedDues(
  term: Term,
  ever: readonly Term[],
  entered: Day,
  validity: ReturnType<typeof validityOf>,
  [from, to]: readonly [Day, Day],
): Map<string, Due> {
  const { endKnownOn, isWithin } = validity
  const dues = new Map<string, Due>()
  const add = (agreed: Term, since: Day, until: Day) => {
    const first = dayOf(agreed.payment_date)
    // the first one after an end may still pay for the last year, and one agreed for before the beginning for the first
    const isLast = (day: Day) => {
      const end = endKnownOn(day)
      if (!end || day > nextYear(end)) return false
      return dueBetween(agreed, end, nextYear(end)).find(({ due }) => due > end)?.due === day
    }
    for (const { period, due } of dueBetween(agreed, since > from ? since : from, until < to ? until : to))
      if (!dues.has(period) && (isWithin(due) || due === first || isLast(due)))
        dues.set(period, { period, due, agreed })
  }
  const own = ever.filter(({ id, until }) => id === term.id && !(until && until <= from))
  const begun = own.find(({ until }) => !until || until > inDays(entered, PUT_RIGHT)) ?? term
  add(begun, '', inDays(entered, -1))
  for (const agreed of own) {
    const until = agreed.until ? inDays(agreed.until, -1) : to
    add(agreed, agreed.since > entered ? agreed.since : entered, until)
  }
  return dues
}

/** Why people must decide whether something is owed at all. */
export type Doubt = 'afterEnd' | 'beforeBegin' | 'covered' | 'enteredLate' | 'raised'

/** Of what was due before a term was entered somebody may know whether the last one was paid; the others are settled. */
export function doubtsOf(rental: Rental, term: Term, dues: Iterable<Due>) {
  const entered = enteredOn({ rental, term })
  const { endKnownOn, isWithin } = validityOf(rental)
  const newest = [...dues]
    .map(({ due }) => due)
    .filter(due => due < entered)
    .sort()
    .at(-1)
  const asked = term.entered && newest && newest >= inDays(entered, -366) ? newest : undefined
  return (due: Day): Doubt | 'settled' | undefined => {
    if (due < entered && due !== asked) return 'settled'
    if (!isWithin(due)) return endKnownOn(due) ? 'afterEnd' : 'beforeBegin'
    return due < entered ? 'enteredLate' : undefined
  }
}
