import { type Day, dayOf } from '../../core/data/dates.ts'
import { same } from '../../platform/data.ts'
import { type Rental, type RentalPaymentTerm, Rentals } from './rentals.ts'
import { haveSameDays, inDays, isOneDay } from './terms.ts'

type Terms = Rental['payments']
/** How a lease is paid and when it holds, as it stood until the day on which that was changed. */
export type FormerAgreement = NonNullable<Rental['agreements']>[number]
type Agreement = Omit<FormerAgreement, 'changed'> & { changed?: Date | undefined }

/** An instalment as it was agreed for some time. */
export interface AgreedTerm extends RentalPaymentTerm {
  id: string
  /** It owes what is due from this day on; "" for one that took the place of no other. */
  since: Day
  /** It owes nothing from this day on, where it got another day or was taken out. */
  until?: Day | undefined
}

const isAgreed = (term: RentalPaymentTerm): term is RentalPaymentTerm & { id: string } =>
  !!term.id && term.payment_price > 0 && !!term.payment_date

const agreementNow = (rental: Rental): Omit<FormerAgreement, 'changed'> => ({
  payments: rental.payments,
  valid_from: rental.valid_from,
  valid_to: Rentals.getValidTo(rental) ?? null,
})
/** All that was ever agreed for a lease, the oldest first. The last one holds. */
export const agreementsOf = (rental: Rental): Agreement[] => [...(rental.agreements ?? []), agreementNow(rental)]

/**
 * The instalments with which a lease began this day: whatever has been typed since then and is changed again never held. On
 * the day of its entry these are what it has, at the prices that were typed first.
 */
export function termsBefore({ agreements = [], payments, created }: Rental, today: Day): Terms {
  const morning = agreements.find(({ changed }) => dayOf(changed) === today)
  if (morning) return morning.payments
  if (dayOf(created) < today) return payments
  return payments.map(({ former_prices, ...term }) => ({
    ...term,
    payment_price: former_prices?.[0]?.price ?? term.payment_price,
  }))
}

/** What a lease keeps of its agreements when it changes: each as it stood at the end of a day. */
export function formerAgreements(stored: Rental, now: Rental, changed: Date): FormerAgreement[] {
  const today = dayOf(changed)
  const known = stored.agreements ?? []
  if (dayOf(stored.created) === today) return known
  const isEarlier = (agreement: FormerAgreement) => dayOf(agreement.changed) !== today
  const morning = known.find(agreement => !isEarlier(agreement)) ?? { ...agreementNow(stored), changed }
  const former = known.filter(isEarlier)
  const { changed: _, ...before } = morning
  // all is as it was this morning
  return same(before, agreementNow(now)) ? former : [...former, morning]
}

/**
 * Each instalment that a lease ever had, with the time for which it stood. One that got another day is there twice. What is
 * due on the day of a change is still owed by what was agreed until then.
 */
export function termsEver(rental: Rental): AgreedTerm[] {
  const ever: AgreedTerm[] = []
  /** Since when the price of an instalment is missing. If it is typed again, it was never meant to go. */
  const emptied = new Map<AgreedTerm, Day>()
  let before: Agreement | undefined
  for (const agreement of agreementsOf(rental)) {
    const { payments } = agreement
    const last = before
    before = agreement
    if (last?.payments === payments) continue
    const from = last?.changed ? inDays(dayOf(last.changed), 1) : ''
    const terms = payments.filter(isAgreed)
    const isDivided = !!last && !haveSameDays(payments, last.payments)
    for (const one of ever.filter(({ until }) => !until)) {
      const now = payments.find(term => term.id === one.id && isOneDay(term, one))
      if (now && isAgreed(now) && isDivided) one.until = emptied.get(one) ?? from
      else if (now && isAgreed(now)) {
        Object.assign(one, now)
        emptied.delete(one)
      } else if (now) emptied.set(one, emptied.get(one) ?? from)
      else one.until = emptied.get(one) ?? from
    }
    for (const term of terms.filter(({ id }) => !ever.some(one => one.id === id && !one.until))) {
      // it takes the place of no other, and may be due on the very day of its entry
      const isAdded =
        !ever.some(({ id }) => id === term.id) && !!term.entered && inDays(dayOf(term.entered), 1) === from
      ever.push({ ...term, since: isAdded ? '' : from })
    }
  }
  for (const [one, since] of emptied) one.until ??= since
  return ever
}

/** Instalments that a lease had once and has no more, as they were last: somebody may have taken them out by mistake. */
export function takenOut({ agreements = [] }: Rental, standing: Terms): Terms {
  const last = new Map(agreements.flatMap(({ payments }) => payments).map(term => [term.id, term]))
  return [...last.values()].filter(({ id }) => !standing.some(each => each.id === id)).reverse()
}

/** When a lease holds, by what was agreed at the time. */
export function validityOf(rental: Rental) {
  const agreed = agreementsOf(rental).map(({ valid_from, valid_to, changed }) => ({
    from: dayOf(valid_from),
    to: dayOf(valid_to),
    changed: dayOf(changed),
  }))
  // of the time before it was renewed the former agreement speaks, if that ever began
  const begun = agreed.filter(({ from, changed }) => !changed || from < changed).reverse()
  const agreedOn = (day: Day) => begun.find(({ from }) => from <= day)
  return {
    /** Its end as it was agreed by a day; "" for one without, and before its beginning. */
    endKnownOn: (day: Day): Day => agreedOn(day)?.to ?? '',
    isWithin(day: Day): boolean {
      const last = agreedOn(day)
      return !!last && (!last.to || day <= last.to)
    },
  }
}
