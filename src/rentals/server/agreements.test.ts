import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import './index.ts'
import { dayOf } from '../../core/data/dates.ts'
import { free, list } from '../../platform/data.ts'
import { testServer } from '../../platform/testing.ts'
import { type ListedPayment, type OfferedPayment, Payments } from '../data/payments.ts'
import { type Rental, Rentals } from '../data/rentals.ts'
import { RentalsSchema } from '../data/schemas/rentals.ts'
import { findAgreements } from './formerTerms.ts'

vi.useFakeTimers({ toFake: ['Date'] })

let server: Awaited<ReturnType<typeof testServer>>
let jana: Awaited<ReturnType<(typeof server)['person']>>
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@dohody.cz')
})
afterAll(async () => {
  await server.close()
  vi.useRealTimers()
})

const at = (day: string) => new Date(`${day}T00:00Z`)
const yearOf = (year: number) => ({
  start_date: new Date(year, 0, 1),
  end_date: new Date(new Date(year + 1, 0, 1).getTime() - 1),
})

/** An instalment as its row in the form says it. */
interface Row {
  payment_period: 'yearly' | 'monthly'
  payment_date: Date
  payment_price: number
  raised_since?: Date | undefined
}
const row =
  (payment_period: Row['payment_period']) =>
  (day: string, payment_price: number, since?: string): Row => ({
    payment_period,
    payment_date: at(day),
    payment_price,
    raised_since: since ? at(since) : undefined,
  })
const [yearly, monthly] = [row('yearly'), row('monthly')]

/**
 * What happens on a day: the form's rows are changed, maybe as the lease is renewed from a coming day, all that is due by then,
 * or that year, is paid, or the lease ends.
 */
type Step = [day: string, rows: Row[] | 'pay' | 'payYear' | 'end', renewed?: string]
/** The first one enters the lease. */
type Life = [[day: string, rows: Row[]], ...Step[]]

async function pay(day: string) {
  for (const { _id, payment_date } of Payments.find({ deleted: null, paid: null }).fetch())
    if (dayOf(payment_date) <= day) await jana.call('Orvana_Rentals_Pay', { _id })
}

/** Whatever somebody has to pay or decide in the years from 2026 on, after a lease has lived through these steps. */
async function debtsAfter([[entered, first], ...steps]: Life, years = [2026, 2027]) {
  for (const each of [Rentals, Payments]) each.remove({})
  vi.setSystemTime(`${entered}T09:00Z`)
  const lease = {
    valid_from: at('2023-01-01'),
    valid_to: at('2035-12-31'),
    lenders: [{ type: 'FO', name: 'Jan Novák' }],
  }
  const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', { ...lease, payments: first })
  for (const [day, rows, renewed] of steps) {
    vi.setSystemTime(`${day}T09:00Z`)
    await jana.call('Orvana_Rentals_GenerateAllPayments', yearOf(Number(day.slice(0, 4))))
    if (rows === 'pay') await pay(day)
    else if (rows === 'payYear') await pay(`${day.slice(0, 4)}-12-31`)
    else {
      const { user_id: _u, company_id: _c, created: _n, updated: _d, ...stored } = Rentals.findOne(_id)! as Rental
      // a row that stays keeps its id
      const change =
        rows === 'end' ? { valid_to: at(day) } : { payments: rows.map((row, i) => ({ ...stored.payments[i], ...row })) }
      const begin = renewed && { valid_from: at(renewed) }
      await jana.call('Orvana_Rentals_SubmitRental', { ...stored, ...change, ...begin })
    }
  }
  return debtsIn(years)
}

async function debtsIn(years: readonly number[]) {
  const found: string[] = []
  for (const year of years) {
    vi.setSystemTime(`${year}-12-30T09:00Z`)
    await jana.call('Orvana_Rentals_GenerateAllPayments', yearOf(year))
    const payments = await jana.call<ListedPayment[]>('Orvana_Rentals_GetAllPayments', yearOf(year))
    const offers = await jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', yearOf(year))
    found.push(
      ...payments.map(({ payment_date, price }) => `${dayOf(payment_date)} ${price}`),
      ...offers
        .filter(({ payment_date }) => payment_date >= yearOf(year).start_date)
        .map(({ payment_date, price, doubt, covered }) => `${dayOf(payment_date)} ${price} ${doubt} ${covered}`),
    )
  }
  return found.sort()
}

const ENTERED = '2025-01-10'
const SUMMER = '2026-06-15'
const year = [yearly('2025-03-01', 1200)]
const halves = [yearly('2025-03-01', 600), yearly('2025-10-01', 600)]
const months = [monthly('2025-01-15', 100)]
const quartersOf = (year: number, price = 300) => ['02', '05', '08', '11'].map(month => `${year}-${month}-01 ${price}`)
const quarters = ['02', '05', '08', '11'].map(month => yearly(`2025-${month}-01`, 300))
const monthsOf = (year: number, from: number, to: number, day: string, said = '100') =>
  Array.from({ length: to - from + 1 }, (_, i) => `${year}-${String(from + i).padStart(2, '0')}-${day} ${said}`)

const dearer = (rows: Row[]) => rows.map(row => ({ ...row, payment_price: row.payment_price * 1.1 }))

interface Case {
  case: string
  steps: Life
  debts: string[]
  /** If all that was due had been paid after each step, and that makes a difference. */
  paidMeanwhile?: string[]
}
const CASES: Case[] = [
  {
    case: 'a year is split into halves after the first was due: the second was due with that',
    steps: [
      [ENTERED, year],
      [SUMMER, [yearly('2025-03-01', 600), yearly('2025-10-01', 600)]],
    ],
    debts: ['2026-03-01 1200', '2027-03-01 600', '2027-10-01 600'],
  },
  {
    case: 'rent that was split is raised for next year: this year stays as it was agreed',
    steps: [
      [ENTERED, year],
      [SUMMER, halves],
      ['2026-08-02', [yearly('2025-03-01', 700, '2027-01-01'), yearly('2025-10-01', 700, '2027-01-01')]],
    ],
    debts: ['2026-03-01 1200', '2027-03-01 700', '2027-10-01 700'],
  },
  {
    case: 'a price is emptied by mistake and typed again after the due day',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-09-20', [yearly('2025-10-01', 0)]],
      ['2026-10-05', [yearly('2025-10-01', 1200)]],
    ],
    debts: ['2026-10-01 1200', '2027-10-01 1200'],
  },
  {
    case: 'a day moves to next year, and months take its place in autumn: this year was due in March',
    steps: [
      [ENTERED, year],
      [SUMMER, [yearly('2027-04-01', 1200)]],
      ['2026-08-20', [monthly('2026-09-05', 100)]],
    ],
    debts: ['2026-03-01 1200', ...monthsOf(2027, 1, 12, '05')],
  },
  {
    case: 'the same on one day',
    steps: [
      [ENTERED, year],
      [SUMMER, [yearly('2027-04-01', 1200)]],
      [SUMMER, [monthly('2026-09-05', 100)]],
    ],
    debts: ['2026-03-01 1200', ...monthsOf(2027, 1, 12, '05')],
  },
  {
    case: 'months move to a later day and become a year, whose day has passed: they go on until the next one',
    steps: [
      [ENTERED, months],
      [SUMMER, [monthly('2026-07-05', 100)]],
      [SUMMER, [yearly('2025-03-01', 1200)]],
    ],
    debts: [...monthsOf(2026, 1, 12, '15'), '2027-03-01 1200'],
  },
  {
    case: 'the same with some days between',
    steps: [
      [ENTERED, months],
      [SUMMER, [monthly('2026-07-05', 100)]],
      ['2026-06-20', [yearly('2025-03-01', 1200)]],
    ],
    debts: [...monthsOf(2026, 1, 6, '15'), ...monthsOf(2026, 7, 12, '05'), '2027-03-01 1200'],
  },
  {
    case: 'a new lease whose day was mistyped and put right the next morning',
    steps: [
      [SUMMER, [yearly('2026-01-10', 1200)]],
      ['2026-06-16', [yearly('2026-10-01', 1200)]],
    ],
    debts: ['2026-10-01 1200', '2027-10-01 1200'],
  },
  {
    case: 'halves that became months by mistake and were put back at once',
    steps: [
      [ENTERED, halves],
      [SUMMER, [monthly('2025-03-01', 600), monthly('2025-10-01', 600)]],
      [SUMMER, halves],
    ],
    debts: ['2026-03-01 600', '2026-10-01 600', '2027-03-01 600', '2027-10-01 600'],
  },
  {
    case: 'the same, put back the next morning',
    steps: [
      [ENTERED, halves],
      [SUMMER, [monthly('2025-03-01', 600), monthly('2025-10-01', 600)]],
      ['2026-06-16', halves],
    ],
    debts: ['2026-03-01 600', '2026-10-01 600', '2027-03-01 600', '2027-10-01 600'],
  },
  {
    case: 'a price that was mistyped since January and put right at once',
    steps: [
      [ENTERED, year],
      [SUMMER, [yearly('2025-03-01', 12_000, '2026-01-01')]],
      [SUMMER, year],
    ],
    debts: ['2026-03-01 1200', '2027-03-01 1200'],
    // whoever says so has paid it
    paidMeanwhile: ['2026-03-01 12000', '2027-03-01 1200'],
  },
  {
    case: 'a year is split after both halves would have been due: nobody asks for the second',
    steps: [
      [ENTERED, year],
      ['2026-11-20', halves],
    ],
    debts: ['2026-03-01 1200', '2027-03-01 600', '2027-10-01 600'],
  },
  {
    case: 'months become quarters, and the last one of these comes too late for one month',
    steps: [
      [ENTERED, months],
      ['2026-08-20', quarters],
    ],
    debts: [...monthsOf(2026, 1, 9, '15'), '2026-11-01 300', ...quartersOf(2027)],
  },
  {
    case: 'halves become a year that is due later, written into the row of the first',
    steps: [
      [ENTERED, halves],
      [SUMMER, [yearly('2025-11-01', 1200)]],
    ],
    debts: ['2026-03-01 600', '2026-11-01 1200 covered 600', '2027-11-01 1200'],
  },
  {
    case: 'months that were given up are typed again and become a year on the same day',
    steps: [
      [ENTERED, months],
      [SUMMER, quarters],
      ['2027-02-03', months],
      ['2027-02-03', [yearly('2025-10-01', 1200)]],
    ],
    debts: [
      ...monthsOf(2026, 1, 6, '15'),
      '2026-08-01 300',
      '2026-11-01 300',
      '2027-02-01 300',
      '2027-10-01 1200 covered 300',
    ],
  },
  {
    case: 'months that became cheaper become a year: it costs what they would have come to',
    steps: [
      [ENTERED, months],
      ['2026-06-16', [monthly('2025-01-15', 50)]],
      ['2026-09-20', [yearly('2025-10-01', 600)]],
    ],
    debts: [
      ...monthsOf(2026, 1, 6, '15'),
      ...monthsOf(2026, 7, 9, '15', '50'),
      '2026-10-01 600 covered 450',
      '2027-10-01 600',
    ],
  },
  {
    case: 'a quarter that was due costs a quarter, also once rent is paid by the year again',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-12-16', quarters],
      ['2027-03-10', months],
      ['2027-08-08', [yearly('2025-10-01', 1200)]],
    ],
    debts: ['2026-10-01 1200', '2027-02-01 300', ...monthsOf(2027, 4, 7, '15'), '2027-10-01 1200 covered 700'],
  },
  {
    case: 'a year that was paid some days before it is due becomes months',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-09-20', 'payYear'],
      ['2026-09-25', [monthly('2026-10-05', 100)]],
    ],
    debts: ['2026-10-01 1200', ...monthsOf(2027, 1, 12, '05')],
  },
  {
    case: 'halves that were both paid by June become quarters',
    steps: [
      [ENTERED, halves],
      [SUMMER, 'payYear'],
      [SUMMER, quarters],
    ],
    debts: ['2026-03-01 600', '2026-10-01 600', ...quartersOf(2027)],
  },
  {
    case: 'months become cheaper and move to another day: those that were due cost what they did',
    steps: [
      [ENTERED, months],
      ['2026-06-16', [monthly('2025-01-05', 80)]],
    ],
    debts: [...monthsOf(2026, 1, 6, '15'), ...monthsOf(2026, 7, 12, '05', '80'), ...monthsOf(2027, 1, 12, '05', '80')],
  },
  {
    case: 'a year is raised since a past day and becomes months on the same day: it goes on for what these leave',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      [SUMMER, [yearly('2025-10-01', 1320, '2026-05-01')]],
      [SUMMER, [monthly('2026-07-05', 110, '2026-05-01')]],
    ],
    debts: ['2026-10-01 660', ...monthsOf(2026, 7, 12, '05', '110'), ...monthsOf(2027, 1, 12, '05', '110')].sort(),
  },
  {
    case: 'a year goes on for what months leave, and is raised with them',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      [SUMMER, [monthly('2026-07-05', 100)]],
      ['2026-08-20', [monthly('2026-07-05', 110)]],
    ],
    debts: [
      ...monthsOf(2026, 7, 8, '05'),
      '2026-09-05 110',
      '2026-10-01 660',
      ...monthsOf(2026, 10, 12, '05', '110'),
      ...monthsOf(2027, 1, 12, '05', '110'),
    ],
  },
  {
    case: 'a year that was due is raised since January and becomes months: these owe what it is dearer by',
    steps: [
      [ENTERED, year],
      [SUMMER, [monthly('2026-07-05', 110, '2026-01-01')]],
    ],
    debts: ['2026-03-01 1200', '2026-11-05 110 covered 100', '2026-12-05 110', ...monthsOf(2027, 1, 12, '05', '110')],
  },
  {
    case: 'a year that was due becomes dearer halves: it stays as it was agreed',
    steps: [
      [ENTERED, year],
      [SUMMER, [yearly('2025-03-01', 700), yearly('2025-10-01', 700)]],
    ],
    debts: ['2026-03-01 1200', '2027-03-01 700', '2027-10-01 700'],
  },
  {
    case: 'months become dearer quarters: those that were due cost what they did',
    steps: [
      [ENTERED, months],
      [SUMMER, dearer(quarters)],
    ],
    debts: [...monthsOf(2026, 1, 6, '15'), '2026-08-01 330', '2026-11-01 330', ...quartersOf(2027, 330)],
  },
  {
    case: 'months become a dearer year, whose day has passed: they go on at the new price',
    steps: [
      [ENTERED, months],
      ['2026-09-20', dearer(year)],
    ],
    debts: [...monthsOf(2026, 1, 9, '15'), ...monthsOf(2026, 10, 12, '15', '110'), '2027-03-01 1320'],
  },
  {
    case: 'months are raised and become quarters later in the year',
    steps: [
      [ENTERED, months],
      ['2026-06-16', dearer(months)],
      ['2026-08-20', dearer(quarters)],
    ],
    debts: [
      ...monthsOf(2026, 1, 6, '15'),
      ...monthsOf(2026, 7, 9, '15', '110'),
      '2026-11-01 330',
      ...quartersOf(2027, 330),
    ],
  },
  {
    case: 'halves become dearer quarters, the first of which comes too late',
    steps: [
      [ENTERED, halves],
      ['2027-02-10', dearer(quarters)],
    ],
    debts: ['2026-03-01 600', '2026-10-01 600', '2027-03-01 330', ...quartersOf(2027, 330).slice(1)],
  },
  {
    case: 'months that began before their entry become a year: what was due by then counts',
    steps: [
      ['2026-05-20', [monthly('2026-01-15', 100)]],
      [SUMMER, [yearly('2026-10-01', 1200)]],
    ],
    debts: ['2026-05-15 100 enteredLate 0', '2026-06-15 100', '2026-10-01 1200 covered 600', '2027-10-01 1200'],
  },
  {
    case: 'a year that was due before its entry becomes months: it was the rent of this year',
    steps: [
      ['2026-05-20', [yearly('2026-03-01', 1200)]],
      [SUMMER, [monthly('2026-07-05', 100)]],
    ],
    debts: ['2026-03-01 1200 enteredLate 0', ...monthsOf(2027, 1, 12, '05')],
  },
  {
    case: 'the same gets another day some weeks later',
    steps: [
      ['2026-05-20', [yearly('2026-03-01', 1200)]],
      [SUMMER, [yearly('2026-10-01', 1200)]],
    ],
    debts: ['2026-03-01 1200 enteredLate 0', '2027-10-01 1200'],
  },
  {
    case: 'a raise since a past day and one from today on, mistyped at first, are saved on the same day: both hold',
    steps: [
      [ENTERED, [yearly('2025-08-01', 1200)]],
      ['2026-08-20', [yearly('2025-08-01', 1320, '2026-07-01')]],
      ['2026-08-20', [yearly('2025-08-01', 14_000)]],
      ['2026-08-20', [yearly('2025-08-01', 1400)]],
    ],
    debts: ['2026-08-01 1320', '2027-08-01 1400'],
  },
  {
    case: 'a raise since a past day is corrected at once for the same time',
    steps: [
      [ENTERED, [yearly('2025-08-01', 1200)]],
      ['2026-08-20', [yearly('2025-08-01', 1320, '2026-07-01')]],
      ['2026-08-20', [yearly('2025-08-01', 1400, '2026-07-01')]],
    ],
    debts: ['2026-08-01 1400', '2027-08-01 1400'],
    paidMeanwhile: ['2026-08-01 1320', '2026-08-01 80 raised 0', '2027-08-01 1400'],
  },
  {
    case: 'a year becomes months, is raised and becomes a year again: that owes what these have left',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-03-20', [monthly('2026-04-15', 100)]],
      ['2026-06-16', [monthly('2026-04-15', 200)]],
      ['2026-08-20', [yearly('2026-10-01', 2400)]],
    ],
    debts: [
      ...monthsOf(2026, 4, 6, '15'),
      '2026-07-15 200',
      '2026-08-15 200',
      '2026-10-01 2400 covered 1000',
      '2027-10-01 2400',
    ],
  },
  {
    case: 'a rent is raised since a past day between two other changes of that day',
    steps: [
      [ENTERED, [yearly('2025-07-01', 1200)]],
      ['2026-08-20', [monthly('2026-09-05', 100)]],
      ['2026-08-20', [monthly('2026-09-05', 110, '2026-01-01')]],
      ['2026-08-20', dearer(quarters)],
    ],
    debts: ['2026-07-01 1200', '2026-11-01 330 covered 210', ...quartersOf(2027, 330)],
  },
  {
    case: 'a rent is raised since a day before it became quarters: what was due by then is dearer too',
    steps: [
      [ENTERED, [yearly('2025-07-01', 1200)]],
      ['2026-08-05', quarters],
      ['2026-08-20', dearer(quarters).map(row => ({ ...row, raised_since: at('2026-01-01') }))],
    ],
    debts: ['2026-07-01 1320', ...quartersOf(2027, 330)],
    paidMeanwhile: ['2026-07-01 120 raised 0', '2026-07-01 1200', ...quartersOf(2027, 330)],
  },
  {
    case: 'the same with halves, the first of which is due on the day of the year',
    steps: [
      [ENTERED, [yearly('2025-07-01', 1200)]],
      ['2026-08-05', [yearly('2025-07-01', 600), yearly('2025-12-01', 600)]],
      ['2026-08-20', [yearly('2025-07-01', 900, '2026-01-01'), yearly('2025-12-01', 900, '2026-01-01')]],
    ],
    debts: ['2026-07-01 1800', '2027-07-01 900', '2027-12-01 900'],
    paidMeanwhile: ['2026-07-01 1200', '2026-07-01 600 raised 0', '2027-07-01 900', '2027-12-01 900'],
  },
  {
    case: 'a lease ends after its year became months: what was due before stays as it was',
    steps: [
      [ENTERED, [yearly('2025-06-20', 1200)]],
      [SUMMER, [monthly('2026-07-05', 100)]],
      ['2026-08-20', 'end'],
    ],
    debts: ['2026-06-20 600', ...monthsOf(2026, 7, 8, '05'), '2026-09-05 100 afterEnd 0'],
  },
  {
    case: 'the same before the rest of the year is due: nobody knows whether that is owed',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      [SUMMER, [monthly('2026-07-05', 100)]],
      ['2026-08-20', 'end'],
    ],
    debts: [...monthsOf(2026, 7, 8, '05'), '2026-09-05 100 afterEnd 0', '2026-10-01 600 afterEnd 0'],
  },
  {
    case: 'a lease is renewed from next January with dearer halves: this year stays as it was',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2027-04-01', 950), yearly('2027-10-01', 950)], '2027-01-01'],
    ],
    debts: ['2026-10-01 1200', '2027-04-01 950', '2027-10-01 950'],
  },
  {
    case: 'a rent that is agreed for next year is divided before: it holds from then on all the same',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1400, '2027-01-01')]],
      ['2026-09-20', [yearly('2027-04-01', 700), yearly('2027-10-01', 700)]],
    ],
    debts: ['2026-10-01 1200', '2027-04-01 700', '2027-10-01 700'],
  },
  {
    case: 'a new price is saved just before the lease is renewed from next January: it holds from then on',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440)]],
      ['2026-08-20', [yearly('2025-10-01', 1440)], '2027-01-01'],
    ],
    debts: ['2026-10-01 1200', '2027-10-01 1440'],
  },
  {
    case: 'the same as the form sends it, with the day that the price got by itself',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440)]],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2026-08-20')], '2027-01-01'],
    ],
    debts: ['2026-10-01 1200', '2027-10-01 1440'],
  },
  {
    case: 'a price that is said to hold from today on does so, though its lease is renewed from next January',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2026-08-20')], '2027-01-01'],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2026-08-20')]],
    ],
    debts: ['2026-10-01 1440', '2027-10-01 1440'],
  },
  {
    case: 'a rent that rises in two steps, both typed on one day',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2027-01-01')]],
      ['2026-08-20', [yearly('2025-10-01', 1680, '2028-01-01')]],
    ],
    debts: ['2026-10-01 1200', '2027-10-01 1440'],
  },
  {
    case: 'a coming price was mistyped to hold a year too early, and is due on another day',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2027-01-01')]],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2028-01-01')]],
      ['2026-08-20', [yearly('2025-11-01', 1440)]],
    ],
    debts: ['2026-11-01 1200', '2027-11-01 1200'],
  },
  {
    case: 'a rent that rises in two steps is divided before: next year owes the first of them',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2027-01-01')]],
      ['2026-08-21', [yearly('2025-10-01', 1680, '2028-01-01')]],
      ['2026-09-20', [yearly('2027-04-01', 840), yearly('2027-10-01', 840)]],
    ],
    debts: ['2026-10-01 1200', '2027-04-01 720', '2027-10-01 720'],
  },
  {
    case: 'a new price is saved on the day before the lease is renewed from next January: it holds from then on',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440)]],
      ['2026-08-21', [yearly('2025-10-01', 1440, '2026-08-20')], '2027-01-01'],
    ],
    debts: ['2026-10-01 1200', '2027-10-01 1440'],
  },
  {
    case: 'the same once rent was due at the new price: that holds since then',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-09-30', [yearly('2025-10-01', 1440)]],
      ['2026-10-02', [yearly('2025-10-01', 1440, '2026-09-30')], '2027-01-01'],
    ],
    debts: ['2026-10-01 1440', '2027-10-01 1440'],
  },
  {
    case: 'a lease is renewed from a mistyped year at a new price, which follows once that is put right',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440)], '2028-01-01'],
      ['2026-08-20', [yearly('2025-10-01', 1440, '2028-01-01')], '2027-01-01'],
    ],
    debts: ['2026-10-01 1200', '2027-10-01 1440'],
  },
  {
    case: 'the same on the next day, with another price and halves',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 1440)], '2028-01-01'],
      ['2026-08-21', [yearly('2025-10-01', 700), yearly('2027-04-01', 700)], '2027-01-01'],
    ],
    debts: ['2026-10-01 1200', '2027-04-01 700', '2027-10-01 700'],
  },
  {
    case: 'a dearer rent is divided, and then said to hold from next year only',
    steps: [
      [ENTERED, [yearly('2025-10-01', 1200)]],
      ['2026-08-20', [yearly('2025-10-01', 720), yearly('2027-04-01', 720)]],
      ['2026-09-20', [yearly('2025-10-01', 720, '2027-01-01'), yearly('2027-04-01', 720, '2027-01-01')]],
    ],
    debts: ['2026-10-01 1200', '2027-04-01 720', '2027-10-01 720'],
  },
  {
    case: 'both halves are raised, and later one of them: the other keeps its price',
    steps: [
      [ENTERED, halves],
      [SUMMER, [yearly('2025-03-01', 700), yearly('2025-10-01', 700)]],
      ['2026-08-20', [yearly('2025-03-01', 700), yearly('2025-10-01', 800)]],
    ],
    debts: ['2026-03-01 600', '2026-10-01 800', '2027-03-01 700', '2027-10-01 800'],
  },
]

test.each(CASES)('$case', async ({ steps: [first, ...later], debts, paidMeanwhile = debts }) => {
  expect(await debtsAfter([first, ...later]), 'unpaid').toEqual(debts)
  expect(await debtsAfter([first, [SUMMER, 'pay'], ...later]), 'paid before').toEqual(debts)
  const between = later.flatMap((step): Step[] => [step, [step[0], 'pay']])
  expect(await debtsAfter([first, ...between]), 'paid meanwhile').toEqual(paidMeanwhile)
})

const dearerUntil = (day: string, price: number) => [{ until: at(day), price, changed: at(day) }]
/** As leases were stored that had been changed until December 2026. */
const STORED = [
  {
    case: 'a year that was split into halves in June',
    lease: {
      payments: [
        { ...halves[0], id: 'a', former_prices: dearerUntil(SUMMER, 1200), raised_since: at(SUMMER) },
        { ...halves[1], id: 'b', entered: at(SUMMER) },
      ],
    },
    debts: ['2026-03-01 1200', '2027-03-01 600', '2027-10-01 600'],
  },
  {
    case: 'halves that became months, once these have ended early: they owe what both leave of the time until then',
    lease: {
      payments: [
        { ...monthly('2026-02-20', 100), id: 'c', succeeds: { on: at('2026-02-15'), since: at('2026-02-20') } },
      ],
      former_terms: halves.map((half, i) => ({ ...half, id: 'ab'[i], until: at('2026-02-15') })),
      valid_to: at('2026-09-30'),
      updated: at('2026-09-22'),
    },
    debts: ['2026-03-01 100', ...monthsOf(2026, 2, 9, '20'), '2026-10-20 100 afterEnd 0'].sort(),
  },
  {
    case: 'a year that was split into halves in June and raised since January in December',
    lease: {
      payments: halves.map((half, i) => ({
        ...half,
        payment_price: 900,
        id: 'ab'[i],
        former_prices: [{ until: at('2026-01-01'), price: i ? 600 : 1200, changed: at('2026-12-22') }],
        raised_since: at('2026-01-01'),
        ...(i && { entered: at(SUMMER) }),
      })),
    },
    debts: ['2026-03-01 1800', '2027-03-01 900', '2027-10-01 900'],
  },
  {
    case: 'a lease that was renewed from next January',
    lease: {
      payments: [{ ...year[0], id: 'a' }],
      valid_from: at('2027-01-01'),
      former_dates: [{ valid_from: at('2022-01-01'), valid_to: at('2026-12-31') }],
    },
    debts: ['2026-03-01 1200', '2027-03-01 1200'],
  },
  {
    case: 'halves that became a year',
    lease: {
      payments: [
        { ...year[0], id: 'a', former_prices: dearerUntil('2026-12-20', 600), raised_since: at('2026-12-20') },
      ],
      former_terms: [{ ...halves[1], id: 'b', until: at('2026-12-21') }],
    },
    debts: ['2026-03-01 600', '2026-10-01 600', '2027-03-01 1200'],
  },
  {
    case: 'a year that got another day',
    lease: {
      payments: [{ ...yearly('2027-04-01', 1200), id: 'a' }],
      former_terms: [{ ...year[0], id: 'a', until: at('2026-12-21') }],
    },
    debts: ['2026-03-01 1200', '2027-04-01 1200'],
  },
  {
    case: 'a year that became months',
    lease: {
      payments: [
        { ...monthly('2027-01-15', 100), id: 'b', succeeds: { on: at('2026-12-21'), since: at('2027-01-15') } },
      ],
      former_terms: [{ ...year[0], id: 'a', until: at('2026-12-21') }],
    },
    debts: ['2026-03-01 1200', ...monthsOf(2027, 1, 12, '15')],
  },
  {
    case: 'a rent that rises in two steps, both typed on one day',
    lease: {
      payments: [
        {
          ...yearly('2025-10-01', 1680, '2028-01-01'),
          id: 'a',
          former_prices: [
            { until: at('2027-01-01'), price: 1200, changed: at(SUMMER) },
            { until: at('2028-01-01'), price: 1440, changed: at(SUMMER) },
          ],
        },
      ],
    },
    debts: ['2026-10-01 1200', '2027-10-01 1440'],
  },
]

test.each(STORED)(
  'owed as before by an earlier version, also once a note is typed: $case',
  async ({ lease, debts }) => {
    for (const each of [Rentals, Payments]) each.remove({})
    vi.setSystemTime('2026-12-27T09:00Z')
    const entered = {
      valid_from: at('2023-01-01'),
      valid_to: at('2035-12-31'),
      lenders: [{ type: 'FO', name: 'Jan Novák' }],
    }
    const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', { ...entered, payments: [] })
    const former = { former_terms: list(free()).optional(), former_dates: list(free()).optional() }
    Rentals.schema = RentalsSchema.extend({ payments: list(free()), ...former })
    Rentals.update(_id, { $set: { created: at(ENTERED), ...lease } })
    Rentals.schema = RentalsSchema
    findAgreements()
    const found = Rentals.findOne(_id)!
    expect(found).not.toHaveProperty('former_terms')
    findAgreements()
    expect(Rentals.findOne(_id)).toEqual(found)
    expect(await debtsIn([2026, 2027])).toEqual(debts)
    expect((await debtsIn([2025])).join(), 'asked about years ago').not.toContain('enteredLate')
    Payments.remove({})
    vi.setSystemTime('2026-12-28T09:00Z')
    const { user_id: _u, company_id: _c, created: _n, updated: _d, agreements: _a, ...form } = found
    await jana.call('Orvana_Rentals_SubmitRental', { ...form, note: 'Volat po 17. hodině' })
    expect(await debtsIn([2026, 2027])).toEqual(debts)
  },
)

const WAYS = [year, [yearly('2025-10-01', 1200)], halves, quarters, months, [monthly('2025-01-05', 100)]]
/** Kč that are to be paid in a year. */
const sumIn = (year: number, debts: readonly string[]) =>
  debts
    .filter(debt => debt.startsWith(String(year)))
    .map(debt => debt.split(' '))
    .reduce((sum, [, price, , covered]) => sum + Number(price) - Number(covered ?? 0), 0)

test('a new rent holds from its day on, however it is divided with that', async () => {
  const way = fc.constantFrom(...WAYS)
  const day = fc.constantFrom('2026-02-10', '2026-06-16', '2026-11-20')
  await fc.assert(
    fc.asyncProperty(way, way, day, fc.constantFrom(0.5, 1.5), async (first, then, day, rate) => {
      const due = (await debtsAfter([[ENTERED, first]])).filter(debt => debt <= `${day} ~`)
      const before = sumIn(2026, due)
      const rows = then.map(row => ({ ...row, payment_price: row.payment_price * rate }))
      const debts = await debtsAfter([
        [ENTERED, first],
        [day, rows],
      ])
      expect([sumIn(2026, debts), sumIn(2027, debts)], debts.join()).toEqual([
        before + (1200 - before) * rate,
        1200 * rate,
      ])
    }),
    { numRuns: 40, seed: 7 },
  )
})

test('a rent that is agreed for next year leaves this one as it is, however both are divided until then', async () => {
  const way = fc.constantFrom(...WAYS)
  const [day, later] = [fc.constantFrom('2026-02-10', SUMMER), fc.constantFrom(SUMMER, '2026-09-20', '2026-11-20')]
  const rate = fc.constantFrom(0.5, 1, 1.5)
  await fc.assert(
    fc.asyncProperty(
      way,
      way,
      way,
      day,
      later,
      rate,
      fc.boolean(),
      async (first, then, last, day, later, rate, isRenewed) => {
        const priced = (rows: Row[], since?: string) =>
          rows.map(row => ({
            ...row,
            payment_price: row.payment_price * rate,
            ...(since && { raised_since: at(since) }),
          }))
        const agreed: Step = isRenewed ? [day, priced(then), '2027-01-01'] : [day, priced(then, '2027-01-01')]
        const debts = await debtsAfter([[ENTERED, first], agreed, [later, priced(last)]])
        expect([sumIn(2026, debts), sumIn(2027, debts)], debts.join()).toEqual([1200, 1200 * rate])
      },
    ),
    { numRuns: 60, seed: 7 },
  )
})

test('a rent that changes since January costs that in the whole year, however it was divided until then', async () => {
  const way = fc.constantFrom(...WAYS)
  const days = ['2026-02-10', SUMMER, '2026-09-20', '2026-11-20']
  const change = fc.record({ day: fc.constantFrom(...days), way })
  const changes = fc.array(change, { minLength: 1, maxLength: 3 })
  await fc.assert(
    fc.asyncProperty(way, changes, fc.constantFrom(0.5, 1.5), async (first, changes, rate) => {
      changes.sort((one, other) => (one.day < other.day ? -1 : 1))
      const rows = changes.at(-1)!.way.map(row => ({
        ...row,
        payment_price: row.payment_price * rate,
        raised_since: at('2026-01-01'),
      }))
      const steps = changes.map(({ day, way }): Step => [day, way])
      const debts = await debtsAfter([[ENTERED, first], ...steps, ['2026-12-16', rows]])
      expect([sumIn(2026, debts), sumIn(2027, debts)].map(Math.round), debts.join()).toEqual([1200 * rate, 1200 * rate])
    }),
    { numRuns: 40, seed: 7 },
  )
})

/** Kč a year since each New Year's Day on which that changes, the first one first. */
type Rents = { since: number; rent: number }[]
/** A price holds from its year on, whatever was agreed for then. The same price since another year holds from that one. */
function agreed(rents: Rents, { since, rent }: Rents[number]): Rents {
  const isSame = rents.at(-1)!.rent === rent
  if (isSame && rents.length === 1) return rents
  return [...(isSame ? rents.slice(0, -1) : rents).filter(each => each.since < since), { since, rent }]
}

test('each year owes what was agreed for it last, however many prices are agreed ahead and however they are divided', async () => {
  const change = fc.record({
    day: fc.constantFrom('2026-02-10', SUMMER, '2026-06-16', '2026-11-20', '2027-02-03'),
    way: fc.option(fc.constantFrom(...WAYS)),
    price: fc.option(fc.record({ rent: fc.constantFrom(900, 1200, 1500), inYears: fc.constantFrom(1, 1, 2) })),
    isRenewed: fc.boolean(),
  })
  const changes = fc.array(change, { minLength: 1, maxLength: 5 })
  const years = [2026, 2027, 2028, 2029]
  await fc.assert(
    fc.asyncProperty(fc.constantFrom(...WAYS), changes, fc.boolean(), async (first, changes, isPaid) => {
      let way = first
      let rents: Rents = [{ since: 2025, rent: 1200 }]
      const steps: Step[] = []
      changes.sort((one, other) => (one.day < other.day ? -1 : 1))
      for (const [i, { day, price, isRenewed, ...change }] of changes.entries()) {
        way = change.way ?? way
        const since = Number(day.slice(0, 4)) + (price?.inYears ?? 0)
        if (price) rents = agreed(rents, { since, rent: price.rent })
        const begin = price && `${since}-01-01`
        const rows = way.map(row => ({
          ...row,
          payment_price: (row.payment_price * rents.at(-1)!.rent) / 1200,
          raised_since: begin ? at(begin) : undefined,
        }))
        steps.push(begin && isRenewed ? [day, rows, begin] : [day, rows])
        if (isPaid && changes[i + 1]?.day !== day) steps.push([day, 'pay'])
      }
      const debts = await debtsAfter([[ENTERED, first], ...steps], years)
      expect(
        years.map(year => Math.round(sumIn(year, debts))),
        debts.join(),
      ).toEqual(years.map(year => rents.findLast(({ since }) => since <= year)!.rent))
    }),
    { numRuns: 100, seed: 7 },
  )
})

test('however a rent is divided, each year is paid once, and what was put right on the same day leaves no trace', async () => {
  const days = ['2026-02-10', SUMMER, '2026-06-16', '2026-11-20', '2027-02-03']
  const change = fc.record({ day: fc.constantFrom(...days), rows: fc.constantFrom(...WAYS) })
  const slip = (rows: Row[]) =>
    rows.map((row, i) => ({ ...row, payment_price: 9999, payment_date: at(`2026-0${i + 1}-20`) }))
  const changes = fc.array(change, { minLength: 1, maxLength: 3 })
  await fc.assert(
    fc.asyncProperty(fc.constantFrom(...WAYS), changes, async (first, changes) => {
      changes.sort((one, other) => (one.day < other.day ? -1 : 1))
      const after = (steps: (change: (typeof changes)[number]) => Step[]) =>
        debtsAfter([[ENTERED, first], ...changes.flatMap(steps)])
      const debts = await after(({ day, rows }) => [[day, rows]])
      const paidAhead = await after(({ day, rows }) => [
        [day, 'payYear'],
        [day, rows],
      ])
      for (const all of [debts, paidAhead])
        expect([sumIn(2026, all), sumIn(2027, all)], all.join()).toEqual([1200, 1200])
      const paid = await after(({ day, rows }) => [
        [day, 'pay'],
        [day, rows],
      ])
      expect(paid, 'paid before').toEqual(debts)
      expect(
        await after(({ day, rows }) => [
          [day, slip(rows)],
          [day, rows],
        ]),
        'put right',
      ).toEqual(debts)
    }),
    { numRuns: 25, seed: 7 },
  )
})
