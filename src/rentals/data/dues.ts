// What leases owe, as a plain list made from their agreements: each instalment is due once in each of its years or months,
// on the day and at the price that held then. What has been paid changes nothing here.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { type AgreedTerm as Term, endKnownOn, isWithin, termsEver } from './agreements.ts'
import type { Rental } from './rentals.ts'
import { dueBetween, dueIn, inDays, isMonthly } from './terms.ts'

/** A year or month in which a term is due. */
export interface Due {
  period: string
  due: Day
  /** As the term stood then. */
  agreed: Term
}

const nextYear = (day: Day): Day => `${Number(day.slice(0, 4)) + 1}${day.slice(4)}`

/** The instalments of a lease, and those that it had before: each as it was last. */
export const termsOf = (rental: Rental): Term[] => {
  const ever = termsEver(rental)
  return ever.filter((term, i) => !ever.slice(i + 1).some(({ id }) => id === term.id))
}
export const enteredOn = ({ rental, term }: { rental: Rental; term: Term }): Day =>
  dayOf(term.entered ?? rental.created)

/** Each year or month is due once, by what held on its day. What was due before the entry goes by what holds now. */
export function duesOf(rental: Rental, term: Term, to: Day): Map<string, Due> {
  const entered = enteredOn({ rental, term })
  const dues = new Map<string, Due>()
  const add = (agreed: Term, from: Day, until: Day) => {
    const first = dayOf(agreed.payment_date)
    // the first one after an end may still pay for the last year, and one agreed for before the beginning for the first
    const isLast = (day: Day) => {
      const end = endKnownOn(rental, day)
      return !!end && dueBetween(agreed, end, nextYear(end)).find(({ due }) => due > end)?.due === day
    }
    for (const { period, due } of dueBetween(agreed, from, until))
      if (!dues.has(period) && (isWithin(rental, due) || due === first || isLast(due)))
        dues.set(period, { period, due, agreed })
  }
  const ever = termsEver(rental).filter(({ id }) => id === term.id)
  for (const [i, agreed] of ever.entries()) {
    const until = agreed.until ? inDays(agreed.until, -1) : to
    add(agreed, agreed.since > entered ? agreed.since : entered, until)
    const skipped = skippedBy(agreed, ever.slice(0, i))
    if (skipped && skipped.due <= until && !dues.has(skipped.period) && isWithin(rental, skipped.due))
      dues.set(skipped.period, skipped)
  }
  if (!term.until) add(term, '', inDays(entered, -1))
  return dues
}

/** A year or month whose new day had passed when that was agreed is still due on the former one. */
function skippedBy(term: Term, earlier: readonly Term[]) {
  const period = term.since.slice(0, isMonthly(term) ? 7 : 4)
  const former = period && earlier.filter(each => dueIn(each, period) >= term.since).at(-1)
  const day = former && dueIn(term, period)
  return day && day < term.since && day >= dayOf(term.payment_date)
    ? { period, due: dueIn(former, period), agreed: former }
    : undefined
}

/** Why people must decide whether something is owed at all. */
export type Doubt = 'afterEnd' | 'beforeBegin' | 'covered' | 'enteredLate' | 'raised'

/** Of what was due before a term was entered somebody may know whether the last one was paid; the others are settled. */
export function doubtsOf(rental: Rental, term: Term, dues: Iterable<Due>) {
  const entered = enteredOn({ rental, term })
  const newest = [...dues]
    .map(({ due }) => due)
    .filter(due => due < entered)
    .sort()
    .at(-1)
  const asked = term.entered && newest && newest >= inDays(entered, -366) ? newest : undefined
  return (due: Day): Doubt | 'settled' | undefined => {
    if (due < entered && due !== asked) return 'settled'
    if (!isWithin(rental, due)) return endKnownOn(rental, due) ? 'afterEnd' : 'beforeBegin'
    return due < entered ? 'enteredLate' : undefined
  }
}
