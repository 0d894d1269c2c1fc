import { expect, test } from 'vitest'
import type { FuelReportResult } from './fuel.ts'
import { calculateTaxReport } from './fuelRefund.ts'

test.each([
  [0, '0', '0'],
  [250, '250', '1\u00a0095'],
  [12_345.678, '12\u00a0345,68', '54\u00a0074,07'],
])('%d litres bring back a part of their tax', (litres, consumption, tax_back_amount) => {
  const book: FuelReportResult = { report: [], machines: [], overall: { consumption: litres } }
  const claim = { area: '0', tax_back_rate: '4\u00a0380', year: 2025, month: 'leden' }
  // an evening in UTC is the next month on the farm's clock
  expect(calculateTaxReport(book, new Date('2024-12-31T23:30:00Z'))).toEqual({ ...claim, consumption, tax_back_amount })
})

test.each([
  ['2022-05-31', '4\u00a0380'],
  ['2022-06-01', undefined],
  ['2023-07-31', undefined],
  ['2023-08-01', '4\u00a0380'],
])('on %s 1,000 litres bring back %s', (day, rate) => {
  const book: FuelReportResult = { report: [], machines: [], overall: { consumption: 1000 } }
  const { tax_back_rate, tax_back_amount } = calculateTaxReport(book, new Date(`${day}T12:00`))
  expect([tax_back_rate, tax_back_amount]).toEqual([rate, rate])
})
