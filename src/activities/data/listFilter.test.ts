/*
 * Puts a few changes over the panel's default filters and compares the whole query that
 * activityFilterOf builds, so a key too many fails as well as one missing. The last test reads the
 * customers alone.
 */
import { expect, test } from 'vitest'
import { noActivityFilters } from '../../widgets/data/activityFilters.ts'
import type { Filters } from '../../widgets/data/filters.ts'
import { activityFilterOf, customersOf } from './listFilter.ts'

const day = new Date(2026, 4, 1)
/**
 * What the defaults alone ask for; machines is an empty list here, as it falls back to one, while
 * other unset lists are left out.
 */
const unfiltered = {
  activityFilter: 'activity.filter.all',
  activityConfirmed: 'activity.filter.confirmed',
  activityArchived: 'activity.filter.not_archived',
  activityPlanned: 'activity.filter.plan.all',
  activityGroup: 'activity.filter.group.all',
  privateTrack: 'activity.filter.all',
  userConfirmed: 'activity.filter.all',
  machines: [],
  showTransportsFilter: false,
  customAttributes: {},
}

// Half an hour is 30 times 60,000 ms; of the chosen A and B only B is also in the customer's B and
// C. An empty customer list must stay in the query, or it would ask for all land.
test.each<[string, Filters, object, string[]?]>([
  ['nothing', {}, {}],
  ['a period', { dateFrom: day, dateTo: null }, { from: day }],
  ['half an hour or more', { durationLo: '30' }, { activityDurationLo: 1_800_000 }],
  ['hectares as people write them', { coveredAreaLo: '1,5', coveredAreaHi: 12 }, hectares(1.5, 12)],
  [
    'several kinds of work before a single one',
    { activityType: 'tilling', multipleActivityTypes: ['a'] },
    types(['a']),
  ],
  ['a single kind', { activityType: 'tilling' }, types('tilling')],
  ['fields of a customer', { fields: ['A', 'B'] }, { activityFields: ['B'] }, ['B', 'C']],
  ['a customer without land', {}, { activityFields: [] }, []],
])('the list asks for %s', (_, filters, more, customerFields) => {
  expect(activityFilterOf({ ...noActivityFilters(), ...filters }, customerFields)).toEqual({ ...unfiltered, ...more })
})

function hectares(activityCoveredAreaLo: number, activityCoveredAreaHi: number) {
  return { activityCoveredAreaLo, activityCoveredAreaHi }
}
function types(activityType: string | string[]) {
  return { activityType }
}

test('customers are one or several', () => {
  expect(customersOf(noActivityFilters())).toEqual([])
  // An empty list of customers doesn't hide the single name.
  expect(customersOf({ customer: 'Ves a.s.', customers: [] })).toEqual(['Ves a.s.'])
  expect(customersOf({ customer: '-1', customers: ['A', 'B'] })).toEqual(['A', 'B'])
})
