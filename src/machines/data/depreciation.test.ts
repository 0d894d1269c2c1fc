/*
 * Checks the yearly amounts that the depreciation schedule gives. The first table compares the
 * amounts and sees that the years run on from 2015 without a gap; the second holds input that must
 * give an empty schedule. Most cases spread an improvement or a changed field over the shared
 * linear and accelerated bases.
 */
import { expect, test } from 'vitest'
import { type Amortization, recountDepreciation } from './depreciation.ts'

const bought = { purchase_date: new Date('2015-03-01'), purchase_price: 100_000 }
const rates = (depreciation_type: string, ...[first, next, increased]: [number, number, number]) => ({
  ...bought,
  depreciation_type,
  first_year_coefficient: first,
  next_year_coefficient: next,
  increased_coefficient: increased,
})
const linear = rates('linear', 11, 22.25, 22.25)
const accelerated = rates('accelerated', 5, 6, 5)
const improved = (year: number, valorization_price = 20_000) => ({
  valorization_date: new Date(`${year}-06-01`),
  valorization_price,
})

// The accelerated case starts with 100 000 / 5 = 20 000, then 2 × 80 000 / (6 - 1) = 32 000.
// Improved in 2017, the price is 120 000 and 68 000 is left, so that year gives 2 × 68 000 / 5 =
// 27 200, as the count starts anew.
test.each<[string, Partial<Amortization>, number[]]>([
  ['linear', linear, [11_000, 22_250, 22_250, 22_250, 22_250]],
  ['accelerated', accelerated, [20_000, 32_000, 24_000, 16_000, 8000]],
  ['accelerated over three years', rates('accelerated', 3, 4, 3), [33_334, 44_444, 22_222]],
  ['linear, improved later', { ...linear, ...improved(2017) }, [11_000, 22_250, 26_700, 26_700, 26_700, 6650]],
  [
    'accelerated, improved later',
    { ...accelerated, ...improved(2017) },
    [20_000, 32_000, 27_200, 20_400, 13_600, 6800],
  ],
  ['improved in the year of purchase', { ...linear, ...improved(2015) }, [13_200, 26_700, 26_700, 26_700, 26_700]],
  ['improved before the purchase', { ...linear, ...improved(2014) }, [11_000, 22_250, 22_250, 22_250, 22_250]],
  ['improved after the last year', { ...linear, ...improved(2020) }, [11_000, 22_250, 22_250, 22_250, 22_250]],
  ['improved for nothing', { ...accelerated, ...improved(2017, 0) }, [20_000, 32_000, 24_000, 16_000, 8000]],
  ['no crown more than the rate gives', rates('linear', 5.15, 94.85, 5), [5150, 94_850]],
  ['the first year alone', rates('linear', 150, 20, 20), [150_000]],
  ['a second year that takes the rest', rates('accelerated', 5, 1, 5), [20_000, 80_000]],
])('%s', (_, amortization, amounts) => {
  const rows = recountDepreciation(amortization)
  expect(rows.map(({ price }) => price)).toEqual(amounts)
  expect(rows.map(({ year }) => year)).toEqual(amounts.map((_, i) => 2015 + i))
})

// Some of these fail only on the way. A coefficient of 0.5 gives 0.5 - 1 in the second year, so
// the amount would be negative; a first coefficient of 0 gives Infinity; 0.1 % a year would take
// 1000 years, beyond the limit of 100.
test.each<[string, object]>([
  ['no date', { ...linear, purchase_date: undefined }],
  ['no type', { ...linear, depreciation_type: undefined }],
  ['no increased rate', { ...linear, increased_coefficient: undefined }],
  ['an emptied price', { ...linear, purchase_price: null }],
  ['an emptied later rate', { ...linear, next_year_coefficient: null }],
  ['the first 0 of 0.5', rates('linear', 11, 0, 20)],
  ['an improvement without a rate', { ...rates('linear', 11, 22.25, 0), ...improved(2017) }],
  ['a first coefficient of 0', rates('accelerated', 0, 6, 5)],
  ['a coefficient that runs out', rates('accelerated', 5, 0.5, 5)],
  ['a rate for a thousand years', rates('linear', 0.1, 0.1, 0.1)],
])('%s gives no schedule', (_, amortization) => expect(recountDepreciation(amortization)).toEqual([]))
