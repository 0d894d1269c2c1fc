/*
 * Sends filters through addressOf and reads them back with filtersAt, expecting the same filters
 * again. Both get the same names and the same usual filters, since an address leaves out what is
 * usual and the reader fills it in from there. The remaining tests take addresses that can't tell
 * everything: too long, damaged or older ones.
 */
import { expect, test } from 'vitest'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { noActivityFilters } from '../../widgets/data/activityFilters.ts'
import type { FilterName } from '../../widgets/data/filterList.ts'
import type { Filters } from '../../widgets/data/filters.ts'
import { getDateByPresetDate } from '../../widgets/data/presets.ts'
import { addressOf, filtersAt, tooLongIn } from './bookAddress.ts'

const names: FilterName[] = ['date', 'preset-dates', 'date-planting', 'customer', 'fields', 'crops', 'input']
const more: FilterName[] = ['showTransports', 'customAttributes']
const usual = {
  ...noActivityFilters(),
  presetDate: 'current-year',
  ...getDateByPresetDate('current-year'),
  showTransports: true,
}
/**
 * Reading makes a From the start of its day and a To the end, so other hours wouldn't come back
 * equal.
 */
const period = { dateFrom: startOfDay('2024-03-01'), dateTo: endOfDay('2024-05-31') }

/**
 * The id 12 is quoted because bare it would be read as a number, while a1 is no JSON and stands as
 * it is. A single crop is told as plain text, and becomes a list again because the usual crops are
 * one.
 */
const cases: [string, Filters, object][] = [
  ['days', { ...period, presetDate: 'custom' }, { dateFrom: '2024-03-01', dateTo: '2024-05-31' }],
  ['a time without beginning', { dateFrom: null, dateTo: period.dateTo, presetDate: 'custom' }, { dateFrom: '' }],
  [
    'several things',
    { customer: 'Horní, a. s.', fields: ['a1', '12'], crops: ['Hrách'], datePlantingFrom: period.dateFrom },
    { customer: 'Horní, a. s.', fields: ['a1', '"12"'], crops: 'Hrách', datePlantingFrom: '2024-03-01' },
  ],
  ['a product', { inputItems: [{ _id: 'x', title: 'LAV' }] }, { inputItems: '{"_id":"x","title":"LAV"}' }],
  ['a switch', { showTransports: false }, { showTransports: 'false' }],
]
test.each(cases)('the address of a book tells %s, and is read as the same', (_, chosen, address) => {
  const filters = { ...usual, ...chosen }
  const told = addressOf(filters, [...names, ...more], usual)
  expect(told).toMatchObject(address)
  expect({ ...usual, ...filtersAt(told, [...names, ...more], usual) }).toEqual(filters)
})

test('this year stands there by its days, and what is usual does not', () => {
  const year = new Date().getFullYear()
  const told = { dateFrom: `${year}-01-01`, dateTo: `${year}-12-31` }
  expect(addressOf(usual, names, usual)).toEqual(told)
  expect(filtersAt(told, names, usual)).toMatchObject({ presetDate: 'current-year' })
})

// The 200 ids come to 4889 characters with their commas, over the limit of 2000. A Date inside an
// object would come back as text. Both are told as '', which filtersAt skips and tooLongIn then
// reports.
test('what is too long for an address, or would be read as something else, stays what it is', () => {
  const fields = Array.from({ length: 200 }, (_, i) => `6b2d588d88f5fb1e5b42a${i}`)
  const told = addressOf({ ...usual, fields, customAttributes: { a: new Date() } }, [...names, ...more], usual)
  expect(told).toMatchObject({ fields: '', customAttributes: '' })
  const filters = filtersAt(told, [...names, ...more], usual)
  expect([filters.fields, filters.customAttributes]).toEqual([undefined, undefined])
  expect(tooLongIn(told, filters, [...names, ...more])).toEqual(['fields', 'customAttributes'])
})

test('a damaged address gives what is usual', () => {
  const filters = filtersAt({ dateFrom: '2026-13-45', dateTo: '2026-05-31', crops: 'null' }, names, usual)
  expect(filters).toMatchObject({ dateFrom: usual.dateFrom, crops: (usual as Filters).crops })
})

// The year is taken from dateFrom only where the book has a season and no dateFrom; a season in
// the address goes before it.
test('a link from before a book had its choice of a year opens that year', () => {
  const yearly: FilterName[] = ['season', 'customer']
  const address = { dateFrom: '2024-01-01', dateTo: '2024-12-31' }
  const filters = filtersAt(address, yearly, usual)
  expect(filters).toMatchObject({ season: 2024 })
  expect(tooLongIn(address, filters, yearly)).toEqual([])
  expect(filtersAt({ ...address, season: '2023' }, yearly, usual)).toMatchObject({ season: 2023 })
})
