import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { type AgreedTerm as Term, agreementsOf, isWithin, termsEver } from './agreements.ts'
import type { Payment } from './payments.ts'
import { type Rental, type RentalPaymentTerm, Rentals } from './rentals.ts'
import { distance, dueBetween, dueIn, inDays, isMonthly, isOneDay, priceOn, yearlyTotal } from './terms.ts'

/** What a lease's term owes in one of its years or months. */
export interface Claim {
  rental: Rental
  term: Term
  period: string
  due: Day
  /** The payment that was made for it, also one that somebody has removed. */
  payment?: Payment | undefined
  /** Why people must decide whether it is owed at all. Most of what was due before a lease was entered is settled. */
  doubt?: Doubt | 'settled' | undefined
  /** Kč that were sent or typed for it. */
  paid: number
  /** Kč of a raise that nobody owes, as somebody has said. */
  waived: number
  /** Kč of other money that was paid for the same time. */
  covered: number
  /** Kč that are still open. */
  rest: number
  /** Kč that were paid beyond what it costs now and stand for nothing else. */
  over: number
  /** What somebody has typed without a term, and turns out to stand for this. */
  typed: Payment[]
  /** A payment that isn't sent yet adds what is missing. */
  isSupplemented: boolean
}
export type Doubt = 'afterEnd' | 'beforeBegin' | 'covered' | 'enteredLate' | 'raised'

/** Money without a claim of its own: typed by hand, sent for a term that is gone, or more than a term costs now. */
interface Money {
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

export const samePrice = (one: number, other: number): boolean => one.toFixed(2) === other.toFixed(2)

/** It was made from the lease and nobody has relied on it yet, so it changes with the lease. */
export const isDerived = ({ paid, ordered, deleted, by_hand }: Payment): boolean =>
  !paid && !ordered && !deleted && !by_hand
/** It was sent or typed. */
export const isMoney = (payment: Payment): boolean => !payment.deleted && !isDerived(payment)
/** Whether its payment was sent or typed. */
export const isTaken = ({ payment }: Claim): boolean => !!payment && isMoney(payment)

const today = (): Day => dayOf(new Date())
const nextYear = (day: Day): Day => `${Number(day.slice(0, 4)) + 1}${day.slice(4)}`

/** The instalments of a lease, and those that it had before: each as it was last. */
const termsOf = (rental: Rental): Term[] => {
  const ever = termsEver(rental)
  return ever.filter((term, i) => !ever.slice(i + 1).some(({ id }) => id === term.id))
}
const boundsOf = (rental: Rental) => [dayOf(rental.valid_from), dayOf(Rentals.getValidTo(rental))] as const
const enteredOn = ({ rental, term }: Pick<Claim, 'rental' | 'term'>): Day => dayOf(term.entered ?? rental.created)

/** A term that counts by months now and not by years has none of its earlier payments. */
const isFor = (term: Term, { term_id, period }: Payment): boolean =>
  term_id === term.id && !!period && period.includes('-') === isMonthly(term)
/** The years or months that a payment stands for. */
const partsOf = ({ period, price, supplements }: Payment) => supplements ?? [{ period: period!, price }]
const sumFor = (period: string, payments: readonly Payment[]): number =>
  payments
    .flatMap(partsOf)
    .filter(part => part.period === period)
    .reduce((sum, { price }) => sum + price, 0)

/** What a term owes from its first day on, each year or month once, however often its day and price move. */
function claimsOf(rental: Rental, term: Term, payments: readonly Payment[], to: Day): Claim[] {
  const own = payments.filter(payment => isFor(term, payment))
  const supplements = own.filter(payment => payment.supplements)
  const made = new Map<string, Payment>()
  for (const payment of own.filter(({ supplements }) => !supplements)) {
    const known = made.get(payment.period!)
    // one that stands goes before those that somebody has removed
    if (!known || known.deleted) made.set(payment.period!, payment)
  }

  const dues = duesOf(rental, term, to)
  for (const [period, payment] of made) {
    const day = dayOf(payment.payment_date)
    // until it is sent or due it goes by what is agreed
    const isFollowing = payment.by_hand || (isDerived(payment) && day >= today())
    if (payment.deleted || (isFollowing && dues.has(period))) continue
    if (!isDerived(payment) || staysDue(rental, term, payment)) dues.set(period, day)
  }
  const doubtOf = doubts(rental, term, [...dues.values()])
  const claims = [...dues].sort(byDue).map(([period, due]) => ({
    rental,
    term,
    period,
    due,
    payment: made.get(period),
    doubt: doubtOf(due),
    typed: [],
    covered: 0,
    rest: 0,
    over: 0,
    paid: sumFor(period, own.filter(isMoney)),
    waived: sumFor(
      period,
      supplements.filter(({ deleted, dismissed }) => deleted && dismissed),
    ),
    isSupplemented: !!sumFor(period, supplements.filter(isDerived)),
  }))
  return claims.map((claim, i) => ({
    ...claim,
    payment: isDearer(claim) ? undefined : claim.payment,
    covered: paidJustBefore(claim, claims[i - 1]),
  }))
}

/** An offer that was accepted is owed whatever is agreed; so is what was due before leases kept their agreements. */
function staysDue(rental: Rental, term: Term, { payment_date, covered }: Payment): boolean {
  const day = dayOf(payment_date)
  if (term.until && day >= term.until) return false
  return covered !== undefined || (day < today() && isWithin(rental, day))
}

const byDue = ([, one]: [string, Day], [, other]: [string, Day]) => (one < other ? -1 : 1)

/** Each year or month is due once, by what held on its day. What was due before the entry goes by what holds now. */
function duesOf(rental: Rental, term: Term, to: Day): Map<string, Day> {
  const [, end] = boundsOf(rental)
  const entered = enteredOn({ rental, term })
  const dues = new Map<string, Day>()
  const add = (agreed: Term, from: Day, until: Day) => {
    const first = dayOf(agreed.payment_date)
    // the first one after the end may still pay for the last year, and one agreed for before the beginning for the first
    const last = end && dueBetween(agreed, end, nextYear(end)).find(({ due }) => due > end)?.due
    for (const { period, due } of dueBetween(agreed, from, until))
      if (!dues.has(period) && (isWithin(rental, due) || due === last || due === first)) dues.set(period, due)
  }
  const ever = termsEver(rental).filter(({ id }) => id === term.id)
  for (const [i, agreed] of ever.entries()) {
    const until = agreed.until ? inDays(agreed.until, -1) : to
    add(agreed, agreed.since > entered ? agreed.since : entered, until)
    const skipped = skippedBy(agreed, ever.slice(0, i))
    if (skipped && skipped.due <= until && !dues.has(skipped.period) && isWithin(rental, skipped.due))
      dues.set(skipped.period, skipped.due)
  }
  if (!term.until) add(term, '', inDays(entered, -1))
  return dues
}

/** A year or month whose new day had passed when that was agreed is still due on the former one. */
function skippedBy(term: Term, earlier: readonly Term[]) {
  const period = term.since.slice(0, isMonthly(term) ? 7 : 4)
  const former = period && earlier.filter(each => dueIn(each, period) >= term.since).at(-1)
  const day = former && dueIn(term, period)
  return day && day < term.since && day >= dayOf(term.payment_date) ? { period, due: dueIn(former, period) } : undefined
}

/** Of what was due before a term was entered somebody may know whether the last one was paid; the others are settled. */
function doubts(rental: Rental, term: Term, dues: readonly Day[]) {
  const [begin, end] = boundsOf(rental)
  const entered = enteredOn({ rental, term })
  const newest = dues
    .filter(due => due < entered)
    .sort()
    .at(-1)
  const asked = term.entered && newest && newest >= inDays(entered, -366) ? newest : undefined
  return (due: Day): Claim['doubt'] => {
    if (due < entered && due !== asked) return 'settled'
    if (due < begin && !isWithin(rental, due)) return 'beforeBegin'
    if (end && due > end) return 'afterEnd'
    return due < entered ? 'enteredLate' : undefined
  }
}

/** A year's rent may move to a day soon after that of the last one. */
const paidJustBefore = (claim: Claim, last: Claim | undefined): number =>
  last && !isMonthly(claim.term) && isTaken(last) && !last.payment!.by_hand && distance(last.due, claim.due) < 183
    ? last.paid
    : 0

/** What was paid when somebody dismissed it isn't the whole any more. */
const isDearer = (claim: Claim): boolean =>
  claim.payment?.dismissed === 'covered' &&
  hasPresentPrice(claim) &&
  claim.term.payment_price - claim.payment.price >= 1

const hasPresentPrice = ({ term, due }: Claim): boolean => due >= dayOf(term.raised_since)

/** Kč that a year or month costs. What was corrected on the day of the entry was never the price of an earlier year. */
export function costOf(claim: Claim): number {
  const { term, due } = claim
  if (!isLate(claim)) return priceOn(term, due)
  const raised = term.former_prices?.filter(({ until }) => dayOf(until) !== enteredOn(claim))
  return priceOn({ ...term, former_prices: raised }, due)
}

/** Kč of what was paid for a claim that it didn't need. */
const surplusOf = (claim: Claim): number => claim.paid - costOf(claim)

function restOf(claim: Claim): number {
  const { paid, waived, covered } = claim
  // it was paid as it cost then, where nobody knows any more what that was
  if (isTaken(claim) && !hasPresentPrice(claim) && !claim.term.former_prices?.length) return 0
  const rest = round(costOf(claim) - paid - waived - (claim.payment?.is_whole ? 0 : covered), 2)
  // a year can't always be divided to the heller
  return rest < (paid || covered ? 1 : 0) ? 0 : rest
}

/** Money that has no claim. */
function looseMoney(rental: Rental, payments: readonly Payment[], claims: readonly Claim[]): Money[] {
  const terms = rental.deleted ? [] : termsOf(rental)
  const strays = payments
    .filter(payment => isMoney(payment) && payment.period && !terms.some(term => isFor(term, payment)))
    .flatMap(payment =>
      partsOf(payment).map(({ period, price }) => ({
        payment,
        price,
        day: dayOf(payment.payment_date),
        period: payment.term_id && period,
      })),
    )
  const surplus = claims
    .filter(claim => claim.rental === rental && !claim.term.until && claim.payment && surplusOf(claim) >= 1)
    .map(claim => ({
      payment: claim.payment!,
      day: claim.due,
      period: claim.period,
      price: surplusOf(claim),
      beyond: claim,
    }))
  return [...strays, ...surplus]
}

type Poured = Pick<Money, 'day' | 'period' | 'price'> & Partial<Pick<Money, 'payment'>>
/** What was due before this day is overdue when money comes; what is typed for a day to come isn't meant for that. */
const overdueBefore = ({ day, payment }: Poured): Day => (dayOf(payment?.created) >= day ? day : '')

/** Money stands for what is due from about its day on. */
const isAbout = ({ term, due }: Claim, day: Day): boolean => due >= inDays(day, isMonthly(term) ? -15 : -92)
/** It was due before its term was entered. */
const isLate = (claim: Claim): boolean => claim.due < enteredOn(claim)

/** Nobody has said that it isn't owed, nor may it have been paid before its lease was entered. */
const isCertain = (claim: Claim): boolean => !isLate(claim) && !claim.payment?.dismissed

/** Nobody had agreed on it yet when the money was typed, though the sum may happen to be the same. */
const isAgreedLater = ({ term, due }: Claim, { day, payment }: Money): boolean =>
  due > day &&
  ((term.former_prices?.some(({ changed }) => changed > payment.created) ?? false) ||
    term.agreed > dayOf(payment.created))

/**
 * What typed money stands for as a whole, if just that sum is open there: what is due about that day, else what was due
 * last, else the nearest, unless its term owes something before. What is missing after a raise belongs to what was paid
 * before it.
 */
function claimTyped(money: Money, claims: readonly Claim[]): Claim | undefined {
  const { day, price } = money
  const away = ({ due }: Claim) => distance(due, day)
  const near = claims.filter(claim => away(claim) <= 366).sort((one, other) => away(one) - away(other))
  const nearest = near.find(claim => restOf(claim))
  const open = near
    .filter(claim => samePrice(restOf(claim), price) && !isAgreedLater(claim, money))
    .filter(claim => isCertain(claim) || (claim === nearest && away(claim) <= (isMonthly(claim.term) ? 0 : 122)))
  const isFirst = ({ term, due }: Claim) =>
    !claims.some(other => {
      const isBefore = isAbout(other, day) || (isMonthly(term) && due > day && other.due < overdueBefore(money))
      return other.term === term && other.due < due && isBefore && openFor(other, money)
    })
  const isMissing = (claim: Claim) => isTaken(claim) && samePrice(costOf(claim) - claim.paid - claim.waived, price)
  return (
    open.find(claim => away(claim) <= 31 && isFirst(claim)) ??
    open.find(({ due }) => due <= day) ??
    open.find(isFirst) ??
    near.find(isMissing) ??
    near.find(claim => isLate(claim) && day < enteredOn(claim) && !isTaken(claim))
  )
}

/** Kč that a claim takes of other money. When somebody has decided on an offer, he has counted what was there. */
function openFor(claim: Claim, { period }: Pick<Money, 'period'>): number {
  const { payment, covered, paid, term } = claim
  if (payment?.covered === undefined) return restOf(claim)
  // it may have become cheaper since
  const most = hasPresentPrice(claim) && !payment.is_whole ? term.payment_price - paid : payment.covered
  const counted = Math.max(0, Math.min(payment.covered, most) - covered)
  const mayChange = (period || isTaken(claim)) && !payment.dismissed && !payment.is_whole
  return mayChange ? Math.max(counted, restOf(claim)) : counted
}

/**
 * Each crown makes up for one claim: what was overdue when it was typed, so that no later agreement draws it away from that;
 * else what is due about its day, a rent of the year before, what is due in the year from then on, what was open before, and
 * what comes further on.
 */
function pour(money: Poured, claims: readonly Claim[]): void {
  const { day, period } = money
  const rank = (claim: Claim) => {
    const { due, term } = claim
    if (due < overdueBefore(money)) return 0
    if (!isMonthly(term) && distance(due, day) <= 31) return 1
    if (!isMonthly(term) && due < day && due >= inDays(day, -366)) return 2
    return isAbout(claim, day) ? (claim.due <= inDays(day, 366) ? 3 : 5) : 4
  }
  const isReached = (claim: Claim) => {
    if (claim.doubt === 'beforeBegin' || claim.doubt === 'afterEnd') return false
    if (period) return claim.period.startsWith(period) || period.startsWith(claim.period)
    // nobody knows how what was due before the entry was paid
    return claim.doubt === 'settled' ? claim.due >= day : !isLate(claim) || isAbout(claim, day)
  }
  const open = claims.filter(isReached).sort((one, other) => rank(one) - rank(other))
  for (const claim of open) {
    const part = Math.min(money.price, openFor(claim, money))
    claim.covered += part
    money.price -= part
  }
}

/** Kč that a claim asks, whether or not they have been paid by now, without what other money stood for. */
function askedBy(claim: Claim): number {
  const { term, payment, doubt, paid, waived, covered } = claim
  const isDropped = !!payment?.deleted && payment.dismissed !== 'covered'
  const open = doubt || isDropped ? 0 : costOf(claim) - waived - covered
  // of a term that stands, what was paid beyond its price is money of its own
  return Math.max(open, term.until ? paid : Math.min(paid, costOf(claim)))
}

type Terms = Rental['payments']
/** Each way in which the rent was divided for some time. Prices and the end of a lease change in between. */
function divisionsOf(rental: Rental) {
  const divisions: { first: Terms; last: Terms; changed?: Date | undefined }[] = []
  for (const { payments, changed } of agreementsOf(rental)) {
    const known = divisions.at(-1)
    const isAlike = known?.last.length === payments.length && payments.every(term => known.last.some(isSameAs(term)))
    if (isAlike) Object.assign(known, { last: payments, changed })
    else divisions.push({ first: payments, last: payments, changed })
  }
  return divisions
}

/**
 * A year is paid once, however its rent is divided. What was due in it before other instalments were agreed stands for these
 * as far as the year would cost more than they come to.
 */
function coverDivided(rental: Rental, claims: readonly Claim[]): void {
  const divisions = divisionsOf(rental)
  for (const [i, { changed, last: before }] of divisions.slice(0, -1).entries()) {
    const { first: now, changed: end } = divisions[i + 1]!
    const day = dayOf(changed)
    const year = day.slice(0, 4)
    const ofYear = claims.filter(({ period, due }) => period.startsWith(year) && (!end || due <= dayOf(end)))
    const price = ofYear.reduce((sum, claim) => sum + askedBy(claim), 0) - yearlyTotal(now)
    const isAsBefore = (term: RentalPaymentTerm) =>
      before.some(each => isSameAs(term)(each) && each.payment_price === term.payment_price)
    const others = new Set(now.filter(term => !isAsBefore(term)).map(({ id }) => id))
    if (price > 0)
      pour(
        { day, period: year, price },
        ofYear.filter(({ due, term }) => due > day && others.has(term.id)),
      )
  }
}
const isSameAs =
  (one: RentalPaymentTerm) =>
  (other: RentalPaymentTerm): boolean =>
    one.id === other.id && isOneDay(one, other)

/**
 * What leases owe until a day, or as far as anybody pays ahead. Money that was sent or typed for a claim pays that one;
 * all other money, also that of leases that were deleted or divided, makes up for what is open, first at its own time.
 */
export function settle(leases: readonly LeasePayments[], to = ''): Claim[] {
  // what was typed may be meant for next year
  const far = inDays(today(), 732)
  const claims = leases
    .filter(({ rental }) => !rental.deleted)
    .flatMap(({ rental, payments }) =>
      termsOf(rental).flatMap(term => claimsOf(rental, term, payments, to > far ? to : far)),
    )
    .sort((one, other) => (one.due === other.due ? 0 : one.due < other.due ? -1 : 1))
  const loose = leases.flatMap(({ rental, payments, heirs }) =>
    looseMoney(rental, payments, claims).map(money => ({ rental, heirs, money })),
  )
  const reachedBy = (rental: Rental, heirs: ReadonlySet<string>) =>
    claims.filter(claim => claim.rental === rental || heirs.has(claim.rental._id))
  const spend = ({ rental, heirs, money }: (typeof loose)[number]) => {
    const isLeft = !!money.period || !!rental.deleted
    const reached = reachedBy(rental, isLeft ? heirs : new Set())
    const isWhole = !money.period && !rental.deleted
    const claim = isWhole ? claimTyped(money, reached) : undefined
    if (claim) {
      claim.typed.push(money.payment)
      claim.paid += money.price
      if (claim.payment?.deleted ?? true) claim.payment = money.payment
    } else pour(money, reached)
    if (money.beyond) money.beyond.over = round(money.price, 2)
  }
  // what was sent for a month goes first, and what was typed last
  const order = ({ money: { period = '' } }: (typeof loose)[number]) => -period.length
  const isEarlier = (one: Money, other: Money) => (one.day < other.day ? -1 : 1)
  loose.sort((a, b) => order(a) - order(b) || isEarlier(a.money, b.money))
  loose.filter(({ money }) => money.period).forEach(spend)
  for (const { rental } of leases)
    coverDivided(
      rental,
      claims.filter(claim => claim.rental === rental),
    )
  loose.filter(({ money }) => !money.period).forEach(spend)
  return claims.filter(({ due }) => !to || due <= to).map(decided)
}

/** With what people have to decide. What was dismissed may be owed since the reason has gone, as when a lease is prolonged. */
function decided(claim: Claim): Claim {
  const { covered, payment } = claim
  const rest = restOf(claim)
  const isSettled = claim.doubt === 'settled' || (isLate(claim) && covered && !rest)
  const doubt = isSettled ? 'settled' : covered ? 'covered' : claim.doubt
  const isOutdated = payment?.dismissed && payment.dismissed !== doubt
  return { ...claim, rest, doubt, payment: isOutdated ? undefined : payment }
}

/** Whether the lease, as it stands now, still owes a payment that was made from it. */
export const isOwed = (rental: Rental, payment: Payment): boolean =>
  termsOf(rental).some(
    term =>
      isFor(term, payment) &&
      (staysDue(rental, term, payment) ||
        duesOf(rental, term, `${payment.period!.slice(0, 4)}-12-31`).has(payment.period!)),
  )
