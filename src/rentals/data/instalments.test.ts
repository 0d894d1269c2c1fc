import { expect, test, vi } from 'vitest'
import { droppedDue, instalmentFault, sharedOut, shortYear } from './instalments.ts'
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

const from = (day: string, id = 'a') => ({ ...yearly, id, payment_date: new Date(`${day}T00:00Z`), payment_price: 1 })
const each = (day: string) => ({ ...from(day), ...monthly })
test.each([
  ['next year', from('2026-10-01'), from('2027-05-01'), '2026-10-01'],
  ['next year, entered anew', from('2026-10-01'), from('2027-05-01', 'b'), '2026-10-01'],
  ['later this year', from('2026-10-01'), from('2026-11-01'), undefined],
  ['next year, when this year is over', from('2026-03-01'), from('2027-05-01'), undefined],
  ['some months on', each('2026-01-05'), each('2026-09-05'), '2026-07-05'],
])('a term that moves to %s drops what was due', (_, before, term, due) => {
  expect(droppedDue(term, [term], [before], '2026-06-15')).toBe(due)
})

const costs = (payment_price: number, day = '2025-10-01', id = 'a') => ({ ...from(day, id), payment_price })
test.each<[string, RentalPaymentTerm[], object | undefined]>([
  ['with a half of it first due next spring', [costs(600), costs(600, '2027-04-01', 'b')], { sum: 600, rent: 1200 }],
  [
    'the same since next year',
    [{ ...costs(600), raised_since: new Date('2027-01-01T00:00Z') }, costs(600, '2027-04-01', 'b')],
    undefined,
  ],
  ['with both halves this autumn', [costs(600), costs(600, '2026-11-01', 'b')], undefined],
  ['for less', [costs(900)], undefined],
])('rent that is paid %s', (_, payments, short) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-06-15T09:00Z') })
  const [created, valid_from] = [new Date('2025-01-10T09:00Z'), new Date('2025-01-01T00:00Z')]
  const stored = { created, valid_from, payments: [{ ...costs(1200), entered: created }] } as Rental
  expect(shortYear(stored, { payments })).toEqual(short)
  vi.useRealTimers()
})
