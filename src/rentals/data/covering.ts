// What has been paid covers what is owed. A payment that was made for a year or month pays that one. All other money is
// spent crown by crown on what is open: first what was sent for a month or year and isn't needed there, then what somebody
// has typed.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { addUnder } from '../../platform/data.ts'
import { validityOf } from './agreements.ts'
import {
  type Claim,
  claimsOf,
  costOf,
  isFor,
  isLate,
  isMoney,
  isTaken,
  partsOf,
  restOf,
  sameCrowns,
  standsForTerm,
} from './claims.ts'
import { dividedOn } from './divisions.ts'
import { termsOf } from './dues.ts'
import type { Payment } from './payments.ts'
import type { Rental } from './rentals.ts'
import { identityOf, isSamePerson } from './samePerson.ts'
import { distance, inDays, isMonthly, yearlyTotal } from './terms.ts'

/** Money without a claim of its own: typed by hand, sent for a term that is gone, or more than a term costs now. */
interface Money {
  lease: LeasePayments
  payment: Payment
  day: Day
  /** What was sent for a year or month counts for no other; what was typed has none. */
  period?: string | undefined
  price: number
  /** What it was more than enough for. */
  beyond?: Claim
}

/** A lease with its payments, and the leases that took over its land and people. */
export interface LeasePayments {
  rental: Rental
  payments: readonly Payment[]
  heirs: ReadonlySet<string>
}

/** As far as anybody pays ahead: what was typed may be meant for next year. */
export const farthest = (): Day => inDays(dayOf(new Date()), 732)

/** What leases owe until a day, with all that was paid for them. */
export function settle(leases: readonly LeasePayments[], to: Day): Claim[] {
  const far = farthest()
  const claims = leases
    .filter(({ rental }) => !rental.deleted)
    .flatMap(({ rental, payments }) => claimsOf(rental, payments, to > far ? to : far))
    .sort((one, other) => (one.due === other.due ? 0 : one.due < other.due ? -1 : 1))

  for (const lease of leases) leaveRemoved(lease, claims)
  const byLease = new Map<Rental, Claim[]>()
  for (const claim of claims) addUnder(byLease, claim.rental, claim)
  const loose = leases
    .flatMap(lease => looseMoney(lease, byLease.get(lease.rental) ?? []))
    .sort((one, other) => (one.day === other.day ? 0 : one.day < other.day ? -1 : 1))
  const [typed, sent] = [loose.filter(({ period }) => !period), loose.filter(({ period }) => period)]
  // what was sent for a month fits fewer claims than what was sent for a year
  for (const money of sent.sort((one, other) => other.period!.length - one.period!.length)) spend(money, claims)
  for (const money of typed) spend(money, claims)
  for (const { rental: joint, heirs } of leases.filter(lease => lease.heirs.size))
    for (const { rental: own } of leases)
      if (!joint.deleted && heirs.has(own._id) && joint.created < own.created) leaveToJoint(joint, own, claims)
  return claims.filter(({ due }) => due <= to).map(decided)
}

const isRemoved = (payment: Payment | undefined): payment is Payment =>
  !!payment?.deleted && !payment.dismissed && standsForTerm(payment)
/** Rent of the same time, a year's or one of its months'. */
const isSameTime = (one: string, other: string): boolean => one.startsWith(other) || other.startsWith(one)

/** What somebody has removed before its year was divided anew isn't owed in the new instalments either. */
function leaveRemoved({ rental, payments }: LeasePayments, claims: readonly Claim[]): void {
  const removed = new Map(payments.filter(isRemoved).map(payment => [`${payment.term_id} ${payment.period}`, payment]))
  if (!removed.size) return
  const divided = dividedOn(rental)
  const own = claims.filter(claim => claim.rental === rental)
  for (const payment of removed.values()) {
    const { term_id, period, price } = payment
    const day = dayOf(payment.deleted)
    const claim = own.find(({ term, period: claimed }) => term.id === term_id && claimed === period)
    if (day > divided || (claim && claim.payment !== payment)) continue
    let left = price - (claim ? costOf(claim) : 0)
    for (const other of own.filter(each => each !== claim && each.due > day && isSameTime(each.period, period!))) {
      const part = Math.max(0, Math.min(left, restOf(other)))
      other.waived += part
      left -= part
    }
  }
}

/** What was typed stays with its lease while that stands; all else also counts for those that took over its land and people. */
function spend(money: Money, claims: readonly Claim[]): void {
  const { period, lease } = money
  const { rental, heirs } = lease
  const isLeft = !!period || !!rental.deleted
  const own = claims.filter(claim => claim.rental === rental || (isLeft && heirs.has(claim.rental._id)))
  const reached = period ? own : (typedTogether(money, own) ?? withoutSettled(money, own))
  const claim = isLeft ? undefined : claimTyped(money, reached)
  if (claim) {
    claim.typed.push(money.payment)
    claim.paid += money.price
    if (claim.payment?.deleted ?? true) claim.payment = money.payment
  } else pour(money, reached)
  if (money.beyond) money.beyond.over = round(money.price, 2)
}

/**
 * Whoever removes a payment says that its rent isn't owed: what is typed beside it is for other rent. But what was due last on
 * the day of typed money, or is due some days later, is what that was meant for.
 */
function withoutSettled({ day }: Money, claims: readonly Claim[]): Claim[] {
  const [inMonth, inYear] = [inDays(day, 15), inDays(day, 31)]
  const meant = claims.filter(({ due, term }) => due <= (isMonthly(term) ? inMonth : inYear)).at(-1)
  return claims.filter(claim => claim === meant || !isRemoved(claim.payment))
}

/** Whoever removes payments and types just their sum on the same day has put them right. */
function typedTogether({ payment: typed, price }: Money, claims: readonly Claim[]): Claim[] | undefined {
  const day = dayOf(typed.created)
  const removed = claims.filter(({ payment }) => isRemoved(payment) && dayOf(payment.deleted) === day)
  return sameCrowns(sumOf(removed), price) ? removed : undefined
}

/** Kč of what was paid for a claim that it didn't need, as it costs less now or was due earlier in the year. */
const surplusOf = (claim: Claim): number => Math.min(claim.paid, claim.paid + claim.covered - costOf(claim))

/** Money that has no claim. */
function looseMoney(lease: LeasePayments, claims: readonly Claim[]): Money[] {
  const { rental, payments } = lease
  const terms = rental.deleted ? [] : termsOf(rental)
  const strays = payments
    .filter(payment => isMoney(payment) && payment.period && !terms.some(term => isFor(term, payment)))
    .flatMap(payment =>
      partsOf(payment).map(({ period, price }) => ({
        lease,
        payment,
        price,
        day: dayOf(payment.payment_date),
        period: payment.term_id && period,
      })),
    )
  const surplus = claims
    .filter(claim => claim.payment && surplusOf(claim) >= 1)
    .map(claim => ({
      lease,
      payment: claim.payment!,
      day: claim.due,
      period: claim.period,
      price: surplusOf(claim),
      beyond: claim,
    }))
  return [...strays, ...surplus]
}

/** What was due before this day is overdue when money comes; what is typed for a day to come isn't meant for that. */
const overdueBefore = ({ day, payment }: Money): Day => (dayOf(payment.created) >= day ? day : '')

/** Money stands for what is due from about its day on. */
function isAbout(day: Day): (claim: Claim) => boolean {
  const [monthly, yearly] = [inDays(day, -15), inDays(day, -92)]
  return ({ term, due }) => due >= (isMonthly(term) ? monthly : yearly)
}

/** It was due when the lease didn't hold. */
const isOutside = ({ doubt }: Claim): boolean => doubt === 'afterEnd' || doubt === 'beforeBegin'

/** Nobody has said that it isn't owed, nor may it have been paid before its lease was entered. */
const isCertain = (claim: Claim): boolean => !isLate(claim) && !claim.payment?.dismissed

/** Nobody had agreed on it yet when the money was typed, though the sum may happen to be the same. */
const isAgreedLater = ({ agreed, term, due }: Claim, { day, payment }: Money): boolean =>
  due > day &&
  (agreed.since > dayOf(payment.created) || !!term.former_prices?.some(({ changed }) => changed > payment.created))

/**
 * What typed money stands for as a whole, if just that sum is open there: all that is overdue; else what is due about that
 * day, unless its term owes something before; else what was due last, or is due next. Nothing is paid ahead while rent is
 * overdue. What was typed for a time before the entry stands for what was due then.
 */
function claimTyped(money: Money, claims: readonly Claim[]): Claim | undefined {
  const { day, price } = money
  const [late, isFromThen] = [overdueBefore(money), isAbout(day)]
  const overdue = claims.filter(claim => claim.due < late && isCertain(claim) && !claim.doubt && restOf(claim))
  if (sameCrowns(sumOf(overdue), price)) return overdue.length === 1 ? overdue[0] : undefined
  const away = ({ due }: Claim) => distance(due, day)
  const nearestFirst = (some: readonly Claim[]) =>
    some
      .map(claim => ({ claim, days: away(claim) }))
      .sort((one, other) => one.days - other.days)
      .map(({ claim }) => claim)
  const [first, last] = [inDays(day, -366), inDays(day, 366)]
  const near = claims.filter(({ due }) => due >= first && due <= last)
  const fitting = near
    .filter(claim => sameCrowns(restOf(claim), price) && !isAgreedLater(claim, money))
    .filter(({ due }) => due <= dayOf(money.payment.created) || !overdue.length)
  const nearest = fitting.every(isCertain) ? undefined : nearestFirst(near.filter(claim => restOf(claim)))[0]
  const open = nearestFirst(fitting).filter(
    claim => isCertain(claim) || (claim === nearest && away(claim) <= (isMonthly(claim.term) ? 0 : 122)),
  )
  const isFirst = ({ term, due }: Claim) =>
    !claims.some(other => {
      const isBefore = isFromThen(other) || (isMonthly(term) && due > day && other.due < late)
      return other.term === term && other.due < due && isBefore && openFor(other, money)
    })
  return (
    open.find(claim => away(claim) <= 31 && isFirst(claim)) ??
    open.find(({ due }) => due <= day) ??
    open.find(isFirst) ??
    nearestFirst(near.filter(claim => isLate(claim) && day < claim.entered && !isTaken(claim)))[0]
  )
}

const sumOf = (claims: readonly Claim[]): number => claims.reduce((sum, claim) => sum + restOf(claim), 0)

/**
 * Kč that a claim takes of other money: what is open. Whoever has decided on an offer has counted what was there, until that is
 * sent.
 */
function openFor(claim: Claim, { period }: Pick<Money, 'period'>): number {
  const { payment, covered } = claim
  if (payment?.covered === undefined || !costOf(claim)) return restOf(claim)
  const mayChange = (period || isTaken(claim)) && !payment.dismissed && !payment.is_whole
  return mayChange ? restOf(claim) : Math.max(0, payment.covered - covered)
}

/**
 * Each crown makes up for one claim: what was overdue when it was typed, so that no later agreement draws it away from that;
 * else what is due about its day, a rent of the year before, what is due from then on, and what was open before. What was
 * due outside the lease may not be owed and comes last.
 */
function pour(money: Money, claims: readonly Claim[]): void {
  const { day, period, lease, payment, price } = money
  const [late, isFromThen] = [overdueBefore(money), isAbout(day)]
  const rank = (claim: Claim) => {
    const { due, term } = claim
    if (isOutside(claim)) return 5
    if (due < late) return 0
    if (!isMonthly(term) && distance(due, day) <= 31) return 1
    if (!isMonthly(term) && due < day && due >= inDays(day, -366)) return 2
    return isFromThen(claim) ? 3 : 4
  }
  const isReached = (claim: Claim) => {
    if (period) return isSameTime(period, claim.period)
    // nobody knows how what was due before the entry was paid
    return claim.doubt === 'settled' ? claim.due >= day : !isLate(claim) || isFromThen(claim)
  }
  const reached = claims.filter(isReached).map(claim => ({ claim, place: rank(claim) }))
  for (const { claim } of reached.sort((one, other) => one.place - other.place)) {
    // nobody pays some hellers ahead
    if (money.price < 1) return
    const part = Math.min(money.price, openFor(claim, money))
    claim.covered += part
    money.price -= part
    const isTypedAnew = !period && isRemoved(claim.payment) && claim.payment.deleted! < payment.created
    // whoever types less for rent that he had removed owes the rest
    if (part && isTypedAnew && (part === price || !restOf(claim))) claim.payment = undefined
    if (part && claim.rental !== lease.rental) claim.isCoveredElsewhere = true
  }
}

/** When a joint lease lost the people who have one of their own now, or else its land. */
function leftOn({ former }: Rental, { lenders }: Rental): Day {
  const own = lenders.map(identityOf)
  const person = former?.people.find(one => own.some(other => isSamePerson(one, other)))
  return dayOf(person?.since ?? former?.since)
}

/**
 * What was due until a joint lease was divided is its matter, paid or not, and none of the leases that people got then. Of the
 * year in which they parted these owe what the joint lease didn't.
 */
function leaveToJoint(joint: Rental, own: Rental, claims: readonly Claim[]): void {
  const left = leftOn(joint, own)
  // people write their new lease down some days before or after that; an older one is for another share of the land
  if (inDays(dayOf(own.created), 31) < left) return
  const { isWithin } = validityOf(joint)
  const mine = claims.filter(({ rental }) => rental === own)
  for (const claim of mine)
    if (isLate(claim) && claim.due < left.slice(0, 4) && isWithin(claim.due)) claim.covered += restOf(claim)

  const inYear = ({ due }: Claim) => due.startsWith(left.slice(0, 4))
  const rentOf = (some: readonly Claim[]) => some.reduce((sum, { term }) => sum + term.payment_price, 0)
  const year = claims.filter(claim => claim.rental === joint && inYear(claim))
  const part = rentOf(year.filter(({ due }) => due < left)) / (rentOf(year) || 1)
  const open = mine.filter(inYear)
  let over = rentOf(open) - yearlyTotal(own.payments) * (1 - part)
  for (const claim of open) {
    const covered = Math.max(0, Math.min(over, restOf(claim)))
    claim.covered += covered
    over -= covered
    if (covered) claim.isCoveredElsewhere = true
    // else what was due before the entry counts as paid, but the joint lease hadn't asked for this yet
    if (claim.doubt === 'settled' && claim.due >= inDays(claim.entered, -366)) claim.doubt = 'enteredLate'
  }
}

/** With what people have to decide. What was dismissed may be owed since the reason has gone, as when a lease is prolonged. */
function decided(claim: Claim): Claim {
  const { covered, payment } = claim
  const rest = restOf(claim)
  const isSettled = claim.doubt === 'settled' || (isLate(claim) && covered && !rest)
  const doubt = isSettled ? 'settled' : covered && !(isOutside(claim) && rest) ? 'covered' : claim.doubt
  const isOutdated = payment?.dismissed && payment.dismissed !== doubt
  return { ...claim, rest, doubt, payment: isOutdated ? undefined : payment }
}
