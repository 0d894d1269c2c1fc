import { dayOf } from '../../core/data/dates.ts'
import { randomId } from '../../platform/data.ts'
import { takenOut, termsBefore } from './agreements.ts'
import type { Rental } from './rentals.ts'
import { priced } from './rents.ts'
import { isMonthly, isOneDay } from './terms.ts'

type Terms = Rental['payments']
type Term = Terms[number]
const isOnePrice = (one: Term, other: Term) => one.payment_price === other.payment_price
/** One that counts by months now and not by years is another one. */
const isOneKind = (one: Term, other: Term) => isMonthly(one) === isMonthly(other)

/**
 * Since when a lease has those that come to its instalments. Whoever pays less on one day and something on another has divided
 * the rent anew, maybe a raised one.
 */
export function addedSince(terms: Terms, before: Terms, gone: Terms, now: Date): Date | undefined {
  const isCheaper = (old: Term) =>
    terms.some(({ id, payment_price }) => id === old.id && payment_price < old.payment_price)
  if (!gone.length && !before.some(isCheaper)) return now
  return (gone.length ? gone : before).map(term => term.entered).sort((one, other) => +(one ?? 0) - +(other ?? 0))[0]
}

/**
 * Terms as they are stored. One that takes the place of another stays the same for its payments, and what was due before a
 * new one was entered may have been paid.
 */
export function entered(terms: Terms, rental?: Rental, renewed: Date | null | undefined = rental?.valid_from): Terms {
  const today = dayOf(new Date())
  const before = rental ? termsBefore(rental, today) : []
  // of several that become fewer, one with another day and price stands for more than it did
  const isSameRow = (term: Term, old: Term) =>
    terms.length >= before.length || isOneDay(term, old) || isOnePrice(term, old)
  const stays = (term: Term, old: Term) => term.id === old.id && isOneKind(term, old) && isSameRow(term, old)
  const gone = before.filter(old => !terms.some(term => stays(term, old)))
  const added = terms.filter(term => !before.some(old => stays(term, old)))
  const replaced = new Map<Term, Term>()
  const isUsed = ({ id }: Term) => [...replaced.values()].some(old => old.id === id)
  const replace = (olds: Terms, isFitting: (term: Term, old: Term) => boolean) => {
    for (const term of added.filter(each => !replaced.has(each))) {
      const old = olds.find(each => isOneKind(term, each) && !isUsed(each) && isFitting(term, each))
      if (old) replaced.set(term, old)
    }
  }
  replace(gone, isOneDay)
  replace(gone, isOnePrice)
  if (gone.length === added.length) replace(gone, () => true)
  const out = rental ? takenOut(rental, before) : []
  replace(out, isOneDay)
  const isTaken = ({ id }: Term) => [...before, ...out].some(old => old.id === id)
  const since = addedSince(terms, before, gone, new Date())
  const isSaid = (term: Term) =>
    !rental?.payments.some(
      old => old.id === term.id && isOnePrice(old, term) && dayOf(old.raised_since) === dayOf(term.raised_since),
    )
  const rows = terms.map(sent => {
    const { entered: _, former_prices: _f, raised_since, ...term } = sent
    const known = before.find(old => stays(sent, old)) ?? replaced.get(sent)
    const date = known ? known.entered : since
    return {
      ...term,
      id: known?.id ?? (isTaken(term) ? randomId() : term.id),
      ...(date && { entered: date }),
      ...(raised_since && isSaid(sent) && { raised_since }),
    }
  })
  return rental ? priced(rows, rental, renewed) : rows
}
