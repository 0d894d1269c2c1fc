import { addDays, type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import { type FormerTerm, type Rental, type RentalPaymentTerm, Rentals } from './rentals.ts'
import { dueBetween } from './terms.ts'

/** The last day until today on which a term was due. One that was entered today is corrected and not changed. */
function lastDue(term: RentalPaymentTerm, { created }: Pick<Rental, 'created'>, today: Day): Day | undefined {
  if (!(term.payment_price > 0) || dayOf(term.entered ?? created) >= today) return undefined
  return dueBetween(term, dayOf(term.succeeds?.since), today).at(-1)?.due
}
const inDays = (day: Day, days: number): Date => addDays(utcMidnight(day), days)

/**
 * From when on a term owes what is due that takes the place of others. What is due today is still theirs, unless its first day
 * says that it follows upon what was due last.
 */
export function succession(
  term: RentalPaymentTerm,
  gone: readonly RentalPaymentTerm[],
  rental: Pick<Rental, 'created'>,
  today: Day,
): RentalPaymentTerm['succeeds'] {
  const settled = ({ succeeds }: RentalPaymentTerm) => (succeeds ? dayOf(inDays(dayOf(succeeds.since), -1)) : '')
  const last = gone
    .map(each => lastDue(each, rental, today) ?? settled(each))
    .sort()
    .at(-1)
  if (!last) return undefined
  const first = dayOf(term.payment_date)
  const on = inDays(today, 1)
  return { on, since: first > last ? utcMidnight(first) : on }
}

/** The same term as it was before somebody took it out, perhaps by mistake. */
export const takenOut = (
  { payment_date, payment_period }: RentalPaymentTerm,
  rental: Pick<Rental, 'payments' | 'former_terms'> | undefined,
): FormerTerm | undefined =>
  rental?.former_terms
    ?.filter(({ id }) => !rental.payments.some(term => term.id === id))
    .filter(former => former.payment_period === payment_period && dayOf(former.payment_date) === dayOf(payment_date))
    .at(-1)

/** What a lease keeps of its former terms and dates when it changes, so that it still owes what was due by them. */
export function formerAgreements(
  before: Rental,
  now: Pick<Rental, 'payments' | 'valid_from'>,
  today: Day,
): Pick<Rental, 'former_terms' | 'former_dates'> {
  const holds = (term: RentalPaymentTerm) =>
    now.payments.some(
      ({ id, payment_date, payment_price }) =>
        id === term.id && payment_price > 0 && dayOf(payment_date) === dayOf(term.payment_date),
    )
  const gone: FormerTerm[] = before.payments
    .filter(term => !holds(term) && lastDue(term, before, today))
    .map(term => ({ ...term, until: inDays(today, 1) }))

  const begin = dayOf(now.valid_from)
  const wasRunning = dayOf(before.created) < today && dayOf(before.valid_from) < today
  const held = { valid_from: before.valid_from, valid_to: Rentals.getValidTo(before) ?? null }
  const dates = [...(before.former_dates ?? []), ...(wasRunning ? [held] : [])]
    // of later days it speaks itself
    .filter(({ valid_from }) => dayOf(valid_from) < begin)
    .map(({ valid_from, valid_to }) => ({
      valid_from,
      valid_to: valid_to && dayOf(valid_to) < begin ? valid_to : inDays(begin, -1),
    }))
  return {
    ...(gone.length && { former_terms: [...(before.former_terms ?? []), ...gone] }),
    ...((dates.length || before.former_dates) && { former_dates: dates }),
  }
}
