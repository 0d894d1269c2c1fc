import { expect, test, vi } from 'vitest'
import { instalmentFault, owedSinceEnd, sharedOut } from './instalments.ts'
import type { Payment } from './payments.ts'
import type { Rental, RentalPaymentTerm } from './rentals.ts'

const yearly = { payment_period: 'yearly' } as const
const monthly = { payment_period: 'monthly' } as const
const typed = (payment_price: number) => ({ ...yearly, payment_price, price_typed: true })

test.each<[string, Partial<RentalPaymentTerm>[], number[]]>([
  ['one instalment is the whole', [yearly], [1000]],
  ['months are a twelfth', [monthly], [83.33]],
  ['halves differ by a heller', [yearly, yearly, yearly], [333.33, 333.34, 333.33]],
  ['what was typed stays, and others take the rest', [typed(600), yearly], [600, 400]],
  ['more than the whole leaves nothing', [typed(1200), yearly], [1200, 0]],
])('%s', (_, terms, prices) => {
  expect(sharedOut(terms, 1000).map(({ payment_price }) => payment_price)).toEqual(prices)
})

const payment_date = new Date('2026-10-01T00:00Z')
test.each([
  ['costs nothing', 0, [], undefined],
  ['has no instalment', 1000, [], 'none'],
  ['has one without a date', 1000, [{ ...yearly, payment_date: null, payment_price: 1000 }], 'noDate'],
  ['has too little', 1000, [{ ...yearly, payment_date, payment_price: 900 }], 'differs'],
  ['is divided into months', 1000, [{ ...monthly, payment_date, payment_price: 83.33 }], undefined],
])('a lease that %s', (_, total_price, payments, fault) => {
  expect(instalmentFault({ total_price, payments })).toBe(fault)
})

const prolonged = { valid_to: new Date('2030-12-31') }
test.each<[string, string, Partial<Rental>, number, number?]>([
  ['prolonged in place owes the rent of the time between', '2025-12-31', prolonged, 1200],
  ['prolonged and was paid all the same owes nothing more', '2025-12-31', prolonged, 0, 1200],
  ['prolonged and was paid in part owes the rest', '2025-12-31', prolonged, 700, 500],
  ['not changed owes nothing more', '2025-12-31', {}, 0],
  ['begun anew owes nothing between', '2025-12-31', { valid_from: new Date('2026-06-15'), valid_to: null }, 0],
  ['prolonged before its end owes what it did', '2026-06-15', prolonged, 0],
])('a lease that is %s', (_, end, change, owed, price = 0) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-06-15T09:00Z') })
  const [entered, payment_date] = [new Date('2024-01-10'), new Date('2024-03-01')]
  const payments = [{ ...yearly, id: 'a', payment_date, payment_price: 1200, entered }]
  const dates = { valid_from: new Date('2024-01-01'), valid_to: new Date(end) }
  const stored = { created: entered, ...dates, payments } as Partial<Rental> as Rental
  const due = new Date('2026-03-01')
  const typed = { term_id: 'a', period: '2026', price, by_hand: true, created: due, paid: due, payment_date: due }
  expect(owedSinceEnd(stored, { ...stored, ...change }, price ? [typed as Payment] : [])).toBe(owed)
  vi.useRealTimers()
})
