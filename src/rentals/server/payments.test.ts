import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import './index.ts'
import { Users } from '../../accounts/data/users.ts'
import { dayOf } from '../../core/data/dates.ts'
import { testServer } from '../../platform/testing.ts'
import { type ListedPayment, type OfferedPayment, Payments } from '../data/payments.ts'
import { type Rental, Rentals } from '../data/rentals.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Awaited<ReturnType<(typeof server)['person']>>
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@platby.cz')
  Users.update(jana.userId, {
    $set: { 'profile.company': { id: '1', name: 'Farma', accountNumber: '19-2000145399/0800' } },
  })
})
afterAll(() => server.close())

const at = (day: string) => new Date(`${day}T00:00Z`)
const months = (from: string, to = from) => ({
  start_date: new Date(`${from}-01T00:00:00`),
  end_date: new Date(new Date(Number(to.slice(0, 4)), Number(to.slice(5)), 1).getTime() - 1),
})
const generate = (from: string, to = from) => jana.call('Orvana_Rentals_GenerateAllPayments', months(from, to))
const list = (from: string, to = from) => jana.call<ListedPayment[]>('Orvana_Rentals_GetAllPayments', months(from, to))
const told = async (from: string, to = from) =>
  (await list(from, to)).map(({ payment_date, price }) => `${dayOf(payment_date)} ${price}`)

interface Term {
  id?: string | undefined
  payment_date: Date
  payment_period: 'yearly' | 'monthly'
  payment_price: number
}
const yearly = (day: string, payment_price: number, id?: string): Term => ({
  ...{ payment_date: at(day), payment_period: 'yearly', payment_price, ...(id && { id }) },
})
async function lease(values: Partial<Rental> & { payments: Term[] }) {
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  const whole = { lenders, bank_account_number: '1011038930/5500', variable_symbol: '7', ...values }
  return jana.call<string>('Orvana_Rentals_SubmitRental', whole)
}
const clear = () => [Rentals, Payments].forEach(each => each.remove({}))

test('a lease is paid from its first term to its end, and what falls due just after it is offered', async () => {
  clear()
  const dates = { valid_from: at('2024-10-01'), valid_to: at('2026-09-30') }
  const _id = await lease({ ...dates, payments: [yearly('2025-10-01', 1200)] })
  await generate('2024-01', '2024-12')
  await generate('2025-01', '2025-12')
  await generate('2025-01', '2025-12')
  await generate('2026-01', '2026-12')
  expect(await told('2019-01', '2030-12')).toEqual(['2025-10-01 1200'])
  const offered = () => jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months('2026-01', '2026-12'))
  const [offer, ...others] = await offered()
  expect([dayOf(offer?.payment_date), offer?.price, others]).toEqual(['2026-10-01', 1200, []])
  const { payment_date, price } = offer!
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date, price })
  expect([await told('2026-10'), await offered()]).toEqual([['2026-10-01 1200'], []])
  await expect(
    jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date, price }),
  ).rejects.toMatchObject({ reason: 'rentals.payment.twice' })
  await expect(generate('2025-01', '2026-01')).rejects.toMatchObject({ reason: 'payments.errors.greater_than_1_year' })

  const [paid] = await list('2025-10')
  await jana.call('Orvana_Rentals_Pay', { _id: paid!._id })
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  expect(await told('2019-01', '2030-12')).toEqual(['2025-10-01 1200'])
})

test('an unpaid payment follows its lease until it stands in a file for the bank', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2025-09-01', 100), yearly('2025-11-01', 50)] })
  await generate('2025-01', '2025-12')
  const [first, second] = Rentals.findOne(_id)!.payments
  const change = (payments: unknown[]) =>
    jana.call('Orvana_Rentals_SubmitRental', {
      ...Rentals.findOne(_id),
      user_id: undefined,
      company_id: undefined,
      created: undefined,
      updated: undefined,
      payments,
    })
  await change([yearly('2025-09-15', 110, first!.id), second])
  expect(await told('2025-01', '2025-12')).toEqual(['2025-09-15 110', '2025-11-01 50'])

  const abo = (from: string, to = from) =>
    jana.call<string>('Orvana_Rentals_GenerateAboForAllPayments', { ...months(from, to), today: at('2025-09-02') })
  const file = await abo('2025-09')
  expect(file.match(/AV:/g)).toHaveLength(1)
  expect(file).toContain('000000000011000 0000000007 55000000')
  await change([yearly('2025-09-15', 999, first!.id), second])
  await generate('2025-01', '2025-12')
  expect(await told('2025-01', '2025-12')).toEqual(['2025-09-15 110', '2025-11-01 50'])
  // only what wasn't in the first
  expect((await abo('2025-01', '2025-12')).match(/AV:/g)).toHaveLength(1)
  expect(await abo('2025-01', '2025-12')).toBe('')
  const [ordered] = await list('2025-09')
  expect(await jana.call('Orvana_Rentals_GenerateAbo', { _id: ordered!._id, today: new Date() })).toContain('AV:')
})

test('another farm neither sees nor pays them, and a change by nobody is refused', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2025-09-01', 100)] })
  await generate('2025-09')
  const [payment] = await list('2025-09')
  const karel = await server.person('karel@platby.cz')
  expect(await karel.call('Orvana_Rentals_GetAllPayments', months('2025-09'))).toEqual([])
  expect(await karel.call('Orvana_Rentals_GetRental', { _id })).toBeUndefined()
  for (const [method, asked] of [
    ['Orvana_Rentals_Pay', { _id: payment!._id }],
    ['Orvana_Rentals_DeletePayment', payment!],
    ['Orvana_Rentals_GenerateAbo', { _id: payment!._id, today: new Date() }],
    ['Orvana_Rentals_GeneratePayment', { rental_id: _id, price: 1, payment_date: new Date() }],
    ['Orvana_Rentals_DeleteRental', { _id }],
  ] as const)
    await expect(karel.call(method, asked), method).rejects.toMatchObject({ error: 404 })
})

/** Years in which the lease of the random farm runs. */
const YEARS = [2021, 2022, 2023, 2024, 2025]

test('whatever people do, each year of a term is paid once, and a payment that was deleted stays away', async () => {
  const steps = fc.array(fc.tuple(fc.nat(7), fc.nat(1000)), { minLength: 4, maxLength: 18 })
  await fc.assert(
    fc.asyncProperty(steps, async steps => {
      clear()
      const dates = { valid_from: at('2021-01-01'), valid_to: at('2025-12-31') }
      const _id = await lease({ ...dates, payments: [yearly('2021-06-10', 100)] })
      /** Years whose payment somebody has deleted. */
      const deleted = new Set<number>()
      const termNow = () => Rentals.findOne(_id)!.payments[0]!
      const setTerm = (term: Term) => {
        const { user_id: _u, company_id: _c, created: _n, updated: _d, ...stored } = Rentals.findOne(_id)!
        return jana.call('Orvana_Rentals_SubmitRental', { ...stored, payments: [term] })
      }
      const yearOf = ({ payment_date }: { payment_date: Date | null }) => Number(dayOf(payment_date).slice(0, 4))
      for (const [step, n] of steps) {
        const year = YEARS[n % YEARS.length]!
        const { id, payment_date, payment_price } = termNow()
        const made = Payments.find({ rental_id: _id, deleted: null }).fetch()
        const one = made[n % Math.max(1, made.length)]
        if (step < 2) await generate(`${year}-01`, `${year}-12`)
        if (step === 2) await setTerm(yearly(`2021-0${1 + (n % 9)}-1${n % 9}`, payment_price, id))
        if (step === 3) await setTerm(yearly(dayOf(payment_date), 100 + (n % 7), id))
        if (step === 4 && one) await jana.call('Orvana_Rentals_Pay', { _id: one._id })
        if (step === 5 && one) {
          await jana.call('Orvana_Rentals_DeletePayment', { _id: one._id })
          deleted.add(yearOf(one))
        }
        // taken out and entered anew, while no payment has been left on another day
        if (step === 6 && made.every(payment => dayOf(payment.payment_date).slice(4) === dayOf(payment_date).slice(4)))
          if (!deleted.size) await setTerm(yearly(dayOf(payment_date), payment_price))
        if (step === 7) {
          const today = new Date(`${year}-${dayOf(payment_date).slice(5)}T00:00Z`)
          const asked = { rental_id: _id, payment_date: today, price: payment_price }
          const isDone = await jana.call('Orvana_Rentals_GeneratePayment', asked).then(
            () => true,
            () => false,
          )
          // by hand it returns
          if (isDone) deleted.delete(year)
        }
      }
      for (const year of YEARS) await generate(`${year}-01`, `${year}-12`)
      const paid = Payments.find({ rental_id: _id, deleted: null }).fetch().map(yearOf).sort()
      expect(paid).toEqual(YEARS.filter(year => !deleted.has(year)))
    }),
    { numRuns: 40 },
  )
})
