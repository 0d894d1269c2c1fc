import { expect, test } from 'vitest'
import { showsStatistics } from './listViews.ts'

const at = (time: string) => new Date(`2026-04-${time}`)
const byFilters = { showStatisticsByFilters: true }
const machines = ['tractor']

test.each([
  ['whoever wants them always needs no filter', { showStatistics: true }, {}, true],
  ['nobody who has not asked for them', {}, { machines, from: at('01T10:00'), to: at('01T18:00') }, false],
  ['seconds do not count', byFilters, { machines, from: at('01T10:00:30'), to: at('02T10:00:59') }, true],
  ['a minute more than a day', byFilters, { machines, from: at('01T10:00'), to: at('02T10:01') }, false],
  ['without a machine', byFilters, { machines: [], from: at('01T10:00'), to: at('01T18:00') }, false],
  ['without an end', byFilters, { machines, from: at('01T10:00') }, false],
])('sums: %s', (_, views, filter, shown) => {
  expect(showsStatistics(views, filter)).toBe(shown)
})
