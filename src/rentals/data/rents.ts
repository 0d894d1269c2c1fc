// What instalments cost, and until when they cost something else: all that was ever agreed, also for days to come. A rent
// that is divided anew is still the same rent on each day.
import { type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { termsBefore } from './agreements.ts'
import type { Rental } from './rentals.ts'
import { dueBetween, formerPrices, haveSameDays, inDays, PUT_RIGHT, yearlyRent, yearlyTotal } from './terms.ts'

type Terms = Rental['payments']
type Term = Terms[number]

const lastOf = (days: readonly Day[]): Day => [...days].sort().at(-1) ?? ''
const raisedOn = (terms: Terms): Day => lastOf(terms.map(term => dayOf(term.raised_since)))

/** The rent of a year, as if it were one instalment. */
function asOne(terms: Terms): Term {
  const changes = new Map(
    terms.flatMap(({ former_prices = [] }) => former_prices).map(each => [dayOf(each.until), each]),
  )
  return {
    id: '',
    payment_period: 'yearly',
    payment_date: null,
    payment_price: yearlyTotal(terms),
    former_prices: [...changes]
      .sort(([one], [other]) => (one < other ? -1 : 1))
      .map(([until, each]) => ({ ...each, price: yearlyRent(inDays(until, -1), terms) })),
  }
}

/**
 * Changed instalments of a lease with what they cost before. They say since when they cost something else only where somebody
 * has just named a day. Else that is today, or the coming day on which the lease is renewed or its price was to hold.
 */
export function priced(terms: Terms, rental: Rental, renewed: Date | null | undefined, now = new Date()): Terms {
  const stored = rental.payments
  const [today, said] = [dayOf(now), raisedOn(terms)]
  const isRentOf = (others: Terms) => Math.abs(yearlyTotal(terms) - yearlyTotal(others)) < 1
  // whoever types this morning's rent again takes back what was typed since
  const morning = termsBefore(rental, today)
  const held = !said && !isRentOf(stored) && isRentOf(morning) ? morning : stored
  const isRenewed = dayOf(renewed) > today && dayOf(renewed) !== dayOf(rental.valid_from)
  // a price that was to hold from a mistyped renewal on follows it
  const isFollowing = isRenewed && raisedOn(stored) > today && raisedOn(stored) === dayOf(rental.valid_from)
  const isPutOff = isRenewed && isRentOf(held) && (isFollowing || isJustPriced(stored, today))
  const isChanged = !!said || !isRentOf(held) || isPutOff
  const coming = isFollowing ? '' : raisedOn(stored)
  const since = utcMidnight(said || lastOf([today, coming, isChanged ? dayOf(renewed) : '']))

  if (haveSameDays(terms, held))
    return terms.map(term => {
      const old = held.find(({ id }) => id === term.id)!
      const isOnePrice = term.payment_price === old.payment_price
      const raised_since = term.raised_since ?? (isOnePrice && !isPutOff ? undefined : since)
      return withPrices(term, raised_since ?? old.raised_since, formerPrices({ ...term, raised_since }, old, now))
    })

  const [rent, before] = [asOne(terms), asOne(held)]
  const former = formerPrices({ ...rent, raised_since: isChanged ? since : undefined }, before, now) ?? []
  const shareOf = (term: Term) => term.payment_price / (rent.payment_price || 1)
  return terms.map(term =>
    withPrices(
      term,
      isChanged ? since : held[0]?.raised_since,
      former.map(each => ({ ...each, price: round(each.price * shareOf(term), 2) })),
    ),
  )
}

/** A first price holds since no day. */
const withPrices = (
  { raised_since: _, ...term }: Term,
  raised_since: Date | undefined,
  former_prices: Term['former_prices'],
): Term => (former_prices?.length ? { ...term, former_prices, ...(raised_since && { raised_since }) } : term)

/** A new price was saved some days ago and nothing has been due at it. */
function isJustPriced(terms: Terms, today: Day): boolean {
  const since = raisedOn(terms)
  const isDue = (term: Term) => !!dueBetween(term, since, inDays(today, -1)).length
  return since <= today && since > inDays(today, -PUT_RIGHT) && !terms.some(isDue)
}
