/*
 * Checks how a machine filter turns into the list's state, and which filters count as chosen.
 */
import { expect, test } from 'vitest'
import { chosenFilters, listState } from './listState.ts'

test.each([
  ['-1', []],
  ['zetor', ['zetor']],
])('the machine %j is asked for as %j', (machine, asked) => {
  expect(listState({ machine, driver: '-1' }).activityMachinesFilter).toEqual(asked)
})

test('only what differs from the usual is told', () => {
  // No usual value exists for dateTo, but its null is falsy and gives no chip.
  const usual = { machine: '-1', archived: 'ne', season: 2026, dateFrom: null }
  expect(chosenFilters({ ...usual, machine: 'zetor', dateTo: null }, usual)).toEqual([
    { type: 'machine', value: 'zetor' },
  ])
})
