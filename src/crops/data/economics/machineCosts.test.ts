import { expect, test } from 'vitest'
import { depreciationShare, insuranceCosts, monthsIn } from './machineCosts.ts'

test.each([
  ['2026-01-01', '2026-12-31', 12],
  ['2026-03-15', '2026-12-31', 9 + 17 / 31],
  ['2026-02-10', '2026-02-10', 1 / 28],
  ['2026-01-31', '2026-02-28', 1 + 1 / 28], // February has no 31st, so its last day ends the month
  ['2026-05-02', '2026-05-01', 0],
])('from %s to %s there are %d months', (first, last, months) => {
  expect(monthsIn(first, last)).toBeCloseTo(months, 10)
})

test('the insurance of a machine counts as far as it holds in the period', () => {
  const price = (valid_from: Date, valid_to?: Date) => ({ machine_id: 'zetor', price: 100, valid_from, valid_to })
  const prices = [price(new Date(2020, 0, 1), new Date(2026, 1, 28)), price(new Date(2026, 10, 1))]
  const costs = insuranceCosts(prices, new Date(2026, 0, 1), new Date(2026, 11, 31, 23, 59))
  expect(costs.get('zetor')).toBeCloseTo(400)
})

test.each([
  [2018, 30, 0],
  [2021, 30, 225],
  [2021, 10, 75],
  [2024, 30, 0],
])('of its value a machine bought in 2019 loses in %d on %d of its 40 ha %d Kč', (year, area, kc) => {
  const depreciation = [100, 200, 300, 400, 500].map(price => ({ price }))
  const amortization = { purchase_date: new Date('2019-06-01'), depreciation }
  expect(depreciationShare({ _id: 'zetor', amortization, total_area: 40 }, year, area)).toBe(kc)
})
