/*
 * Checks from when a crop counts in yearly reports and by which year it is called, on three crops:
 * one sown in autumn, one within a calendar year and one without an end.
 */
import { expect, test } from 'vitest'
import { countsInReport, harvestYear } from './cropReports.ts'

const wheat = { valid_from: new Date(2023, 8, 15), valid_to: new Date(2024, 6, 31) }
const beet = { valid_from: new Date(2023, 0, 1), valid_to: new Date(2023, 11, 31) }
/**
 * Without an end it never counts as a crop of one year; only its start in March, before July, lets
 * it count at once.
 */
const clover = { valid_from: new Date(2022, 2, 20) }

test.each([
  ['winter wheat in the year of its sowing', wheat, 2023, false],
  ['winter wheat in the year of its harvest', wheat, 2024, true],
  ['marked winter wheat in the year of its sowing', { ...wheat, show_first_year_in_report: true }, 2023, true],
  // stored at local midnight it begins in December as the database counts
  ['a crop of one calendar year in that year', beet, 2023, true],
  ['a crop of one calendar year in the year before', beet, 2022, false],
  ['a crop sown in spring that stays', clover, 2022, true],
  ['a crop sown in spring that stays, years later', clover, 2025, true],
])('%s: %s', (_, crop, year, counts) => {
  expect(countsInReport(crop, new Date(year, 0, 1), new Date(year, 11, 31))).toBe(counts)
})

test.each([
  ['winter wheat, looked at in the autumn of its sowing', wheat, 2023, 2024],
  ['winter wheat, years later', wheat, 2026, 2024],
  ['a crop of one calendar year, looked at before it', beet, 2022, 2023],
  ['a crop that stays for years', clover, 2025, 2025],
  [
    'winter wheat on a field that was divided in the autumn',
    { ...wheat, valid_to: new Date(2023, 10, 1), passed_on: true },
    2023,
    2024,
  ],
])('%s is called by the year of its harvest', (_, crop, year, called) => {
  // The divided wheat ends in 2023, but being passed on its end is ignored for the first year:
  // sown in September, it counts from 2024.
  expect(harvestYear(crop, new Date(year, 10, 1))).toBe(called)
})
