import { expect, test } from 'vitest'
import { payChanges, priceAttendance } from './attendancePay.ts'

const year = { valid_from: new Date(2026, 0, 1), valid_to: new Date(2026, 11, 31) }
const march = { valid_from: new Date(2026, 2, 1), valid_to: new Date(2026, 2, 31) }
const rates = [
  { price: 100, ...year },
  { price: 150, activity_type: 'plough', ...march },
  { price: 170, activity_type: 'plough', ...march },
]

test.each([
  ['late on the last day of a rate', 'plough', new Date(2026, 2, 31, 23, 30), 60, 150, 150],
  ['a day after it', 'plough', new Date(2026, 3, 1), 60, 100, 100],
  ['other work', 'sow', new Date(2026, 2, 10), 95, 100, 158],
  ['work without a type', undefined, new Date(2026, 2, 10), 130, 100, 217],
  ['no rate at all', 'sow', new Date(2027, 0, 1), 60, 0, 0],
])('%s', (_, activity_type, from, duration, rate, pay) => {
  const [paid] = priceAttendance([{ from, to: from, duration, activity_type }], rates)
  expect(paid).toMatchObject({ pay_per_hour: rate, pay, isRated: rate > 0 })
})

const [any, ...ofPloughing] = rates
test.each([
  ['a raise of the whole year', [...ofPloughing, { ...any!, price: 110 }], [['2026-02', 20]]],
  ['a raise since a day', [{ price: 110, valid_from: new Date(2026, 3, 1), valid_to: year.valid_to }, ...rates], []],
  ['a rate that is deleted', ofPloughing, [['2026-02', -200]]],
  ['a rate that ends earlier', [...ofPloughing, { ...any!, valid_to: new Date(2026, 1, 9) }], [['2026-02', -100]]],
])('%s changes the wages of these months', (_, after, changes) => {
  const work = (activity_type: string, from: Date) => ({ from, to: from, duration: 60, activity_type })
  const done = [
    work('plough', new Date(2026, 2, 10)),
    work('sow', new Date(2026, 1, 20)),
    work('sow', new Date(2026, 1, 2)),
    work('sow', new Date(2025, 5, 1)),
  ]
  expect(payChanges(done, rates, after)).toEqual(changes)
})
