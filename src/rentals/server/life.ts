/*
 * Describes what can happen to the leases of a farm, as random steps for a shared test of the
 * whole program. begin sets up a company and one lease; a step draws its input with fast-check,
 * picks a lease or payment and calls the same server methods as the pages do. A step returns
 * undefined where it can't be done, a short text of what was done otherwise, and throws where its
 * own check fails. keeps names what a step must leave unchanged, figures are the sums that can be
 * compared for that, and laws holds a check that belongs to no single step.
 */
import * as fc from 'fast-check'
import { Users } from '../../accounts/data/users.ts'
import { dayOf } from '../../core/data/dates.ts'
import { same } from '../../platform/data.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { agreementsOf, validityOf } from '../data/agreements.ts'
import { type Payment, Payments, PaymentsApi } from '../data/payments.ts'
import { type Rental, Rentals, RentalsApi } from '../data/rentals.ts'
import { dueBetween, isMonthly, yearlyTotal } from '../data/terms.ts'

/**
 * A step draws a plain number, since the leases aren't known yet when the input is made; life.pick
 * turns it into an entry of the list.
 */
const chosen = fc.nat(50)
/**
 * The order is fixed by creation and then by _id, so that leases created at the same moment don't
 * change places and a number means the same lease when a run is repeated.
 */
const leases = () => Rentals.find({ deleted: null }, { sort: { created: 1, _id: 1 } }).fetch()
/**
 * Both bounds are strict: a lease that begins or ends on that very day isn't held. A missing bound
 * is open.
 */
const isHeld =
  (day: Date) =>
  ({ valid_from, valid_to }: Rental) =>
    (!valid_from || valid_from < day) && (!valid_to || valid_to > day)
/** What is changed on the day of the entry was mistyped: then the lease never cost that. */
const isAgreed =
  (life: Life) =>
  ({ created }: Rental) =>
    created < life.day(0)
/** As the form holds it: without what the server stamps. */
function formOf({ user_id: _u, company_id: _c, created: _n, updated: _d, ...lease }: Rental) {
  return lease
}
/**
 * The whole lease is sent with the change laid over it. formOf leaves _id in, so this changes the
 * stored lease and doesn't enter another.
 */
const save = (life: Life, lease: Rental, change: Partial<Rental> = {}) =>
  life.call(RentalsApi.submitRental, { ...formOf(lease), ...change })
/** What each term costs from today on, or since the day that is named. */
const priced = ({ payments }: Rental, price: (before: number) => number, raised_since?: Date) => ({
  payments: payments.map(term => ({ ...term, payment_price: price(term.payment_price), raised_since })),
})
/**
 * Where a year's rent isn't due as a whole, or the next instalment comes before the lease begins, other instalments may owe
 * more of it, or less. So may a year that was due before its entry and gets another day within a week: that was mistyped.
 */
function owesWholeYear(lease: Rental, today: Date, next: Date): boolean {
  // Judged by the first term of the first agreement. A lease without a term, or one that isn't
  // valid on the day of the next instalment, doesn't qualify.
  const [term] = agreementsOf(lease)[0]!.payments
  const { isWithin } = validityOf(lease)
  if (!term || !isWithin(dayOf(next))) return false
  const isNew = today.getTime() - lease.created.getTime() < 8 * 86_400_000
  // A yearly term of a lease that is less than eight days old counts its dues from the entry on:
  // entered on 3 June with rent due on 15 April, it has none left, and 0 isn't 1. The empty string
  // sorts before every day, so otherwise nothing is cut off.
  const first = isNew && !isMonthly(term) ? dayOf(lease.created) : ''
  const year = today.getFullYear()
  const dues = dueBetween(term, `${year}-01-01`, `${year}-12-31`).filter(({ due }) => due >= first && isWithin(due))
  return dues.length === (isMonthly(term) ? 12 : 1)
}
/** What was due and hasn't been paid. */
const owed = async (life: Life, before: Date) => (await life.call(PaymentsApi.getOverdue, { before }))?.price ?? 0
const named = ({ payments }: Rental) =>
  payments.map(({ payment_period, payment_price }) => `${payment_price} Kč ${payment_period}`).join(' and ')

/** What has to be paid, year by year, as the page of payments writes it down when it is opened. */
async function paymentsOf(life: Life, years: readonly number[]) {
  const found: string[] = []
  for (const year of years) {
    // Day 0 of January is 31 December of the year before, so the range ends with the last second
    // of this year.
    const months = { start_date: new Date(year, 0, 1), end_date: new Date(year + 1, 0, 0, 23, 59, 59) }
    // The payments are written down before they are listed, as when the page is opened; the list
    // is then complete for that year.
    await life.call(PaymentsApi.generateAllPayments, months)
    for (const payment of await life.call(PaymentsApi.getAllPayments, months))
      found.push(`${dayOf(payment.payment_date)}: ${payment.price} Kč${payment.paid ? ', paid' : ''}`)
  }
  // Each line begins with its day as year, month and day, so sorting the text sorts by time.
  return found.sort()
}

const YEAR = { start_date: new Date(2026, 0, 1), end_date: new Date(2027, 0, 0, 23, 59, 59) }
/** What was paid or told to a bank, which nobody can undo by deleting the lease. */
const paid = async (life: Life) =>
  (await life.call(PaymentsApi.getAllPayments, YEAR))
    .filter(payment => payment.paid || payment.ordered)
    .map(({ price, payment_date }) => `${price} Kč of ${dayOf(payment_date)}`)
const sameClaim = (one: Payment, other: Payment) =>
  one.rental_id === other.rental_id && one.term_id === other.term_id && one.period === other.period

/**
 * The first payment falls on the 15th of the given month, counted from 0: month 3 is 15 April
 * 2026. The lease has neither a beginning nor an end.
 */
async function rent(life: Life, month: number, payment_period: 'yearly' | 'monthly', payment_price: number) {
  const payments = [{ payment_date: new Date(Date.UTC(2026, month, 15)), payment_period, payment_price }]
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  // nobody lends the same land twice
  const number = 12 + leases().length
  const plats = [`${number}/1`, `${number}/2`].map(plat_code => ({ plat_code, cadastral_community_code: '600016' }))
  const lease = { lenders, plats, bank_account_number: '1011038930/5500', variable_symbol: '7', payments }
  await life.call(RentalsApi.submitRental, lease as Partial<Rental> as Rental)
}

export const life: LifeOfArea = {
  async begin(life) {
    const company = { id: '1', name: 'Farma', accountNumber: '19-2000145399/0800' }
    Users.update(life.farmer.userId, { $set: { 'profile.company': company } })
    await rent(life, 3, 'yearly', 12_000)
  },

  steps: {
    'rent land': step({
      given: fc.record({
        price: fc.integer({ min: 1, max: 9 }),
        month: fc.integer({ min: 0, max: 11 }),
        payment_period: fc.constantFrom('yearly' as const, 'monthly' as const),
      }),
      async take(life, { price, month, payment_period }) {
        // At most three leases stand side by side; with three of them the step does nothing.
        if (leases().length > 2) return undefined
        await rent(life, month, payment_period, price * 1000)
        return `${price * 1000} Kč ${payment_period} from ${month + 1}/2026`
      },
    }),
    'save a lease as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const lease = life.pick(leases(), chosen)
        if (!lease) return undefined
        await save(life, lease)
        return named(lease)
      },
    }),
    'raise the rent': step({
      given: fc.record({ chosen, more: fc.integer({ min: 1, max: 5 }) }),
      keeps: 'past',
      async take(life, { chosen, more }) {
        const lease = life.pick(leases().filter(isAgreed(life)), chosen)
        if (!lease) return undefined
        // The new price comes without raised_since, so no earlier day is named for it. The raise
        // is 500 to 2,500 Kč for each term, whatever its period.
        await save(
          life,
          lease,
          priced(lease, price => price + more * 500),
        )
        return `${named(lease)} by ${more * 500} Kč`
      },
    }),
    'raise the rent since a past day': step({
      given: fc.record({ chosen, daysAgo: fc.integer({ min: 1, max: 200 }) }),
      async take(life, { chosen, daysAgo }) {
        const lease = life.pick(leases(), chosen)
        if (!lease) return undefined
        // Here a day up to 200 days back is named, so rent that was due since then may become
        // dearer. That is why this step promises to keep nothing.
        await save(
          life,
          lease,
          priced(lease, price => price + 700, life.day(-daysAgo)),
        )
        return `${named(lease)} by 700 Kč since ${daysAgo} days ago`
      },
    }),
    'mistype the rent and correct it': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const lease = life.pick(leases(), chosen)
        if (!lease) return undefined
        await save(
          life,
          lease,
          priced(lease, price => price * 10),
        )
        // The lease is read again, as the first save has changed what is stored; the old payments,
        // with the ids and prices they had before the slip, are then laid over it.
        await save(life, Rentals.findOne(lease._id)!, { payments: lease.payments })
        return named(lease)
      },
    }),
    'renew a lease': step({
      given: fc.record({ chosen, inDays: fc.integer({ min: 0, max: 90 }) }),
      keeps: 'past',
      async take(life, { chosen, inDays }) {
        const lease = life.pick(leases().filter(isAgreed(life)), chosen)
        if (!lease) return undefined
        // The new dates replace the old ones in the same lease. With inDays = 0 it begins today,
        // and it runs for 1,500 days.
        await save(life, lease, { valid_from: life.day(inDays), valid_to: life.day(inDays + 1500) })
        return `${named(lease)} in ${inDays} days`
      },
    }),
    'end a lease today': step({
      given: chosen,
      keeps: 'past',
      async take(life, chosen) {
        // A lease that already ends today is left out by isHeld, as is one that begins today or
        // later; one entered today is left out by isAgreed.
        const lease = life.pick(
          leases()
            .filter(isAgreed(life))
            .filter(isHeld(life.day(0))),
          chosen,
        )
        if (!lease) return undefined
        await save(life, lease, { valid_to: life.day(0) })
        return named(lease)
      },
    }),
    'end a lease and prolong it again': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const lease = life.pick(leases(), chosen)
        // A lease that begins today or later would end before it has begun or on the same day.
        if (!lease || (lease.valid_from && lease.valid_from >= life.day(0))) return undefined
        await save(life, lease, { valid_to: life.day(0) })
        // valid_to is named even where the lease had none: undefined then takes the place of
        // today's date, which would otherwise stay in the form.
        await save(life, Rentals.findOne(lease._id)!, { valid_to: lease.valid_to })
        return named(lease)
      },
    }),
    /** Its owner sells a parcel, and the rest costs less. */
    'a parcel is sold': step({
      given: chosen,
      keeps: 'past',
      async take(life, chosen) {
        const lease = life.pick(leases().filter(isAgreed(life)), chosen)
        // One parcel has to be left after the first is cut off. The price of each term is halved
        // along with it.
        if (!lease || lease.plats.length < 2) return undefined
        const plats = lease.plats.slice(1)
        await save(life, lease, { plats, ...priced(lease, price => price / 2) })
        return named(lease)
      },
    }),
    'pay a part of what is owed': step({
      given: fc.record({ chosen, parts: fc.constantFrom(1, 2, 3), daysAgo: fc.integer({ min: 0, max: 20 }) }),
      async take(life, { chosen, parts, daysAgo }) {
        const lease = life.pick(leases(), chosen)
        const before = await owed(life, life.day(1))
        // The overdue sum is that of the whole farm, while the payment goes to one lease. With a
        // second lease the part could exceed what this one owes, and the subtraction below would
        // prove nothing.
        if (!lease || !before || leases().length > 1) return undefined
        // The part is rounded up to whole crowns: a third of 1,000 Kč is typed as 334 Kč.
        const [price, paid_on] = [Math.ceil(before / parts), life.day(-daysAgo)]
        const payment = { rental_id: lease._id, payment_date: paid_on, price, paid_on, again: true }
        await life.call(PaymentsApi.generatePayment, payment)
        const left = await owed(life, life.day(1))
        // One crown of difference is allowed because of that rounding: 333.50 Kč paid in full are
        // 334 Kč, and 0 is left instead of −0.50.
        if (Math.abs(before - price - left) > 1) throw new Error(`${before} Kč less ${price} Kč are ${left} Kč`)
        return `${price} of ${before} Kč`
      },
    }),
    'pay in other instalments': step({
      given: fc.record({ chosen, payment_period: fc.constantFrom('yearly' as const, 'monthly' as const) }),
      keeps: 'past',
      async take(life, { chosen, payment_period }) {
        // what was typed at the entry was never agreed, and the coming instalments owe what a year has become dearer by today
        const isHeld = ({ created, payments }: Rental) =>
          [created, ...payments.flatMap(({ former_prices = [] }) => former_prices.map(({ changed }) => changed))].every(
            date => date < life.day(0),
          )
        const lease = life.pick(
          leases().filter(lease => isHeld(lease) && owesWholeYear(lease, life.day(0), life.day(30))),
          chosen,
        )
        if (!lease) return undefined
        // Without its id the term counts as a new one that replaces the old; without raised_since
        // its price isn't dated back.
        const [{ id: _, raised_since: _r, ...term }] = lease.payments as [Rental['payments'][number]]
        // The year costs the same either way: 12,000 Kč are 1,000 Kč a month, or one instalment of
        // 12,000 Kč.
        const payment_price = yearlyTotal([term]) / (payment_period === 'monthly' ? 12 : 1)
        const untilNewYear = new Date(life.day(0).getFullYear() + 1, 0)
        const before = await owed(life, untilNewYear)
        await save(life, lease, {
          payments: [{ ...term, payment_period, payment_price, payment_date: life.day(30) }],
        })
        const after = await owed(life, untilNewYear)
        // Twelve parts of a year needn't add up to the heller, so up to one crown may differ.
        if (Math.abs(before - after) > 1) throw new Error(`${before} Kč of this year became ${after} Kč`)
        return `${named(lease)}: ${payment_period} from the next month`
      },
    }),
    'the bank is told to pay, and has paid': step({
      given: fc.integer({ min: 0, max: 1 }),
      async take(life, month) {
        const today = life.day(0)
        // The pair is the first day of the month and, as day 0 of the month after it, the last
        // day. month is 0 for the current month and 1 for the next.
        const [start_date, end_date] = [0, 1].map(
          next => new Date(today.getFullYear(), today.getMonth() + month + next, 1 - next),
        ) as [Date, Date]
        const order = () => life.call(PaymentsApi.generateAboForAllPayments, { start_date, end_date, today })
        // An empty file means that nothing in this month is left to order, and the step doesn't
        // apply.
        if (!(await order())) return undefined
        if (await order()) throw new Error('The bank is told to pay it again')
        const ids = (await life.call(PaymentsApi.getAllPayments, { start_date, end_date })).map(({ _id }) => _id)
        const paid = await life.call(PaymentsApi.payOrdered, { ids })
        const again = await life.call(PaymentsApi.payOrdered, { ids })
        // payOrdered returns the ids that it has just marked. The first call has to mark
        // something, since a file was made, and the second has nothing left.
        if (!paid.length || again.length) throw new Error(`${paid.length} payments are paid, and ${again.length} again`)
        return `${paid.length} payments of ${start_date.toLocaleDateString('cs')}`
      },
    }),
    'delete a lease': step({
      given: chosen,
      async take(life, chosen) {
        const lease = life.pick(leases(), chosen)
        if (!lease) return undefined
        const before = await paid(life)
        await life.call(RentalsApi.deleteRental, { _id: lease._id })
        const after = await paid(life)
        // Compared are the price and day of each payment of 2026 that was paid or ordered; unpaid
        // ones may go with the lease.
        if (!same(before, after)) throw new Error(`Paid: ${before.join(', ')} became ${after.join(', ')}`)
        return named(lease)
      },
    }),
    'delete a payment': step({
      given: chosen,
      async take(life, chosen) {
        const payment = life.pick(await life.call(PaymentsApi.getAllPayments, YEAR), chosen)
        if (!payment) return undefined
        await life.call(PaymentsApi.deletePayment, payment)
        // Opening the year again is what could bring the payment back, so the check comes after
        // it.
        await life.call(PaymentsApi.generateAllPayments, YEAR)
        const left = await life.call(PaymentsApi.getAllPayments, YEAR)
        // A payment typed by hand is exempt: once it is gone, the instalment that it stood for may
        // be asked for again.
        const isBack = (each: typeof payment) => !payment.by_hand && sameClaim(each, payment)
        if (left.some(isBack)) throw new Error(`${payment.price} Kč of ${dayOf(payment.payment_date)} are there again`)
        return `${payment.price} Kč of ${dayOf(payment.payment_date)}${payment.paid ? ', paid' : ''}`
      },
    }),
    'type a payment and delete it': step({
      given: fc.record({ chosen, daysAgo: fc.integer({ min: 0, max: 200 }) }),
      keeps: 'everything',
      async take(life, { chosen, daysAgo }) {
        const lease = life.pick(leases(), chosen)
        if (!lease) return undefined
        // The new payment is found by its price, and an earlier run of this step may have left
        // another of 777 Kč. The ids known before tell them apart.
        const known = new Set(Payments.find({}).map(({ _id }) => _id))
        const [price, paid_on] = [777, life.day(-daysAgo)]
        const typed = { rental_id: lease._id, payment_date: paid_on, price, paid_on, again: true }
        await life.call(PaymentsApi.generatePayment, typed)
        const made = Payments.find({ price })
          .fetch()
          .find(({ _id }) => !known.has(_id))!
        await life.call(PaymentsApi.deletePayment, made)
        return `${price} Kč, ${daysAgo} days ago`
      },
    }),
    'pay and take it back': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        // Already paid ones are left out, as taking those back would change more than this step
        // has done.
        const due = (await life.call(PaymentsApi.getAllPayments, YEAR)).filter(each => !each.paid)
        const payment = life.pick(due, chosen)
        if (!payment) return undefined
        await life.call(PaymentsApi.pay, { _id: payment._id })
        await life.call(PaymentsApi.unpay, { _id: payment._id })
        return `${payment.price} Kč`
      },
    }),
  },

  figures: {
    /** Told first, as whoever opens the payments has them written down. */
    owed: (life, { to }) => owed(life, new Date(Math.min(to.getTime() + 1, life.day(1).getTime()))),
    async rent(life, { to }) {
      const all = await paymentsOf(
        life,
        [2026, 2027].filter(year => new Date(year, 0, 1) <= to),
      )
      // A line of the day itself is longer than the bare day and so sorts after it: what is due on
      // the last day isn't counted, what was due before is.
      return all.filter(payment => payment < dayOf(to))
    },
  },

  laws: {
    async 'what is owed is the same whoever has looked at it'(life) {
      // Opening three years writes payments down that were merely planned so far. The overdue sum
      // must count both kinds alike, to the heller.
      const before = await owed(life, life.day(1))
      await paymentsOf(life, [2025, 2026, 2027])
      const after = await owed(life, life.day(1))
      if (before !== after) throw new Error(`${before} Kč became ${after} Kč`)
    },
  },
}
