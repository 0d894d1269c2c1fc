import * as fc from 'fast-check'
import { dayOf } from '../../core/data/dates.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { PaymentsApi } from '../data/payments.ts'
import { type Rental, Rentals, RentalsApi } from '../data/rentals.ts'

const chosen = fc.nat(50)
const leases = () => Rentals.find({ deleted: null }, { sort: { created: 1, _id: 1 } }).fetch()
/** As the form holds it: without what the server stamps. */
function formOf({ user_id: _u, company_id: _c, created: _n, updated: _d, ...lease }: Rental) {
  return lease
}
const save = (life: Life, lease: Rental, change: Partial<Rental> = {}) =>
  life.call(RentalsApi.submitRental, { ...formOf(lease), ...change })
const named = ({ payments }: Rental) =>
  payments.map(({ payment_period, payment_price }) => `${payment_price} Kč ${payment_period}`).join(' and ')

/** What has to be paid, year by year, as the page of payments writes it down when it is opened. */
async function paymentsOf(life: Life, years: readonly number[]) {
  const found: string[] = []
  for (const year of years) {
    const months = { start_date: new Date(year, 0, 1), end_date: new Date(year + 1, 0, 0, 23, 59, 59) }
    await life.call(PaymentsApi.generateAllPayments, months)
    for (const payment of await life.call(PaymentsApi.getAllPayments, months))
      found.push(`${dayOf(payment.payment_date)}: ${payment.price} Kč${payment.paid ? ', paid' : ''}`)
  }
  return found.sort()
}

async function rent(life: Life, month: number, payment_period: 'yearly' | 'monthly', payment_price: number) {
  const payments = [{ payment_date: new Date(Date.UTC(2026, month, 15)), payment_period, payment_price }]
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  const lease = { lenders, bank_account_number: '1011038930/5500', variable_symbol: '7', payments }
  await life.call(RentalsApi.submitRental, lease as Partial<Rental> as Rental)
}

export const life: LifeOfArea = {
  begin: life => rent(life, 3, 'yearly', 12_000),

  steps: {
    'rent land': step({
      given: fc.record({
        price: fc.integer({ min: 1, max: 9 }),
        month: fc.integer({ min: 0, max: 11 }),
        payment_period: fc.constantFrom('yearly' as const, 'monthly' as const),
      }),
      async take(life, { price, month, payment_period }) {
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
        const lease = life.pick(leases(), chosen)
        if (!lease) return undefined
        const payments = lease.payments.map(term => ({
          ...term,
          payment_price: term.payment_price! + more * 500,
          raised_since: undefined,
        }))
        await save(life, lease, { payments })
        return `${named(lease)} by ${more * 500} Kč`
      },
    }),
    'pay in other instalments': step({
      given: fc.record({ chosen, payment_period: fc.constantFrom('yearly' as const, 'monthly' as const) }),
      keeps: 'past',
      async take(life, { chosen, payment_period }) {
        const lease = life.pick(leases(), chosen)
        if (!lease) return undefined
        const [{ id: _, ...term }] = lease.payments as [Rental['payments'][number]]
        await save(life, lease, { payments: [{ ...term, payment_period, payment_date: life.day(30) }] })
        return `${named(lease)}: ${payment_period} from the next month`
      },
    }),
    'pay and take it back': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const months = { start_date: new Date(2026, 0, 1), end_date: new Date(2027, 0, 0, 23, 59, 59) }
        const due = (await life.call(PaymentsApi.getAllPayments, months)).filter(each => !each.paid)
        const payment = life.pick(due, chosen)
        if (!payment) return undefined
        await life.call(PaymentsApi.pay, { _id: payment._id })
        await life.call(PaymentsApi.unpay, { _id: payment._id })
        return `${payment.price} Kč`
      },
    }),
  },

  figures: {
    async rent(life, { to }) {
      const all = await paymentsOf(
        life,
        [2026, 2027].filter(year => new Date(year, 0, 1) <= to),
      )
      return all.filter(payment => payment < dayOf(to))
    },
  },
}
