import { expect, test } from 'vitest'
import { atWork, depreciationShare, insuranceCosts, monthsIn } from './machineCosts.ts'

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

const amortization = {
  purchase_date: new Date('2019-06-01'),
  depreciation: [100, 200, 300, 400, 500].map((price, i) => ({ year: 2019 + i, price })),
}
const work = (from_date: Date, covered_area: number) => {
  return { machine_id: 'zetor', from_date, land_areas: [{ land_area_id: 'pole', covered_area }] }
}
const works = [
  work(new Date(2021, 1, 1), 30),
  work(new Date(2021, 7, 1), 10),
  work(new Date(2021, 10, 1), 20),
  work(new Date(2022, 4, 1), 5),
  work(new Date(2024, 4, 1), 5),
]
/** Kč on all works of a period, each of which comes to its share of them. */
function lostFrom(from: Date, to: Date): number {
  const during = works.filter(({ from_date }) => from_date >= from && from_date <= to)
  const [machine] = atWork(new Map([['zetor', { _id: 'zetor', amortization }]]), during, from, to)
  const share = ({ from_date, land_areas }: (typeof works)[number]) =>
    depreciationShare(machine, from_date.getFullYear(), land_areas[0]!.covered_area)
  return during.reduce((sum, each) => sum + share(each), 0)
}

test.each([
  ['a year bears its row', [2021, 0], [2021, 11], 300],
  ['a quarter bears a quarter of it', [2021, 0], [2021, 2], 75],
  ['as the others do', [2021, 6], [2021, 8], 75],
  ['two years bear both', [2021, 0], [2022, 11], 700],
  ['half of one year and half of the next', [2021, 6], [2022, 5], 350],
  ['a machine that is written off costs nothing', [2024, 0], [2024, 11], 0],
] as const)('of the value of a machine %s', (_, [year, month], [lastYear, lastMonth], kc) => {
  const end = new Date(lastYear, lastMonth + 1, 0, 23, 59, 59)
  expect(lostFrom(new Date(year, month, 1), end)).toBeCloseTo(kc)
})

test('within a year the hectares share what the machine has lost', () => {
  const [machine] = atWork(
    new Map([['zetor', { _id: 'zetor', amortization }]]),
    works.slice(0, 3),
    new Date(2021, 0, 1),
    new Date(2021, 11, 31),
  )
  expect(depreciationShare(machine, 2021, 30)).toBeCloseTo(150)
})
