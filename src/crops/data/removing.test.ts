/*
 * Pins down what a bulk delete removes, what it leaves and what it reports. Small builders turn
 * names and day strings into ticked cells, which go through removalOf with a fixed present day, so
 * no result depends on when the tests run. The cases cover whole seasons, a meadow ticked by
 * itself, and two crops that share one field.
 */
import { expect, test } from 'vitest'
import { instantAt } from '../../core/data/clock.ts'
import type { BulkEditItem } from './cells.ts'
import { removalOf } from './removing.ts'

const day = (text: string) => instantAt(...(text.split('-').map(Number) as [number, number, number]))
const crops: Record<string, string> = { barley: '96', wheat: '105', meadow: '315', clover: '72' }
/**
 * The first word of the name picks the crop code, so "wheat just sown" is wheat. Only "of a group"
 * gets no land_area_id, which is what removalOf counts under ofGroups.
 */
const cell = (name: string, year: number, from: string, to?: string, withSeason = true): BulkEditItem => ({
  year,
  withSeason,
  landArea: { _id: name, name, size: 12, land_area: undefined },
  fieldCrop: {
    _id: name,
    crop_id: crops[name.split(' ')[0]!],
    crop_name: name,
    land_area_id: name === 'of a group' ? undefined : name,
    valid_from: day(from),
    valid_to: to ? day(to) : undefined,
  } as BulkEditItem['fieldCrop'],
})
const ticked = (year: number) => [
  cell('barley', year, '2029-01-01', '2029-12-31'),
  cell('wheat to be harvested', year, '2028-10-01', '2029-08-31'),
  cell('wheat just sown', year, '2029-10-01', '2030-08-31'),
  cell('wheat without an end', year, '2028-10-01'),
  cell('wheat of former years without one', year, '2025-10-01'),
  cell('meadow', year, '2015-01-01'),
  cell('meadow of this year', year, '2029-01-01'),
  cell('clover of three years', year, '2027-04-01', '2029-12-31'),
  cell('of a group', year, '2029-01-01', '2029-12-31'),
]

// Clover ends in 2029 but was sown before July 2028, so it stays. "wheat just sown" ends in 2030
// and goes only once 2030 is among the seasons.
test.each([
  ['a season takes what is harvested in it', [2029], ['barley', 'wheat to be harvested', 'wheat without an end']],
  [
    'two seasons take what was sown between them',
    [2029, 2030],
    ['barley', 'wheat to be harvested', 'wheat just sown', 'wheat without an end'],
  ],
])('%s, and leaves meadows', (_, seasons, gone) => {
  const { going, staying, ofGroups } = removalOf(ticked(seasons[0]!), seasons, [], day('2026-01-01'))
  expect(going.map(({ landArea }) => landArea.name)).toEqual(gone)
  // Of nine cells one is a group's; the other eight must be either going or staying.
  expect([going.length + staying.length, ofGroups]).toEqual([8, 1])
})

test('whoever ticks a meadow itself means it, and is told how far that reaches', () => {
  // Without withSeason the meadow goes though no season owns it, hence lasting is 1. Barley starts
  // after the present day, so only the meadow's 12 ha have grown.
  const items = [cell('meadow', 2029, '2015-01-01', undefined, false), cell('barley', 2029, '2029-01-01', '2029-12-31')]
  const { going, lasting, grown, grownHectares } = removalOf(items, [2029], [], day('2026-01-01'))
  expect([going.length, lasting, grown, grownHectares]).toEqual([2, 1, 1, 12])
})

test.each([
  ['barley', 9],
  ['wheat', 3],
  ['both', 12],
])('whoever deletes %s of two crops side by side is told %d ha', (which, hectares) => {
  const [barley, wheat] = [
    cell('barley', 2026, '2026-03-15', '2026-08-31'),
    cell('wheat', 2026, '2025-10-01', '2026-08-31'),
  ]
  // Both crops move onto barley's 12 ha field.
  const items = [barley, wheat].map(item => ({
    ...item,
    landArea: barley.landArea,
    fieldCrop: { ...item.fieldCrop!, land_area_id: 'barley' },
  }))
  // Barley has no area of its own, so it gets what wheat leaves: 12 - 3 = 9.
  items[1]!.fieldCrop.covered_area = 3
  const deleted = items.filter(({ fieldCrop }) => which === 'both' || fieldCrop.crop_name === which)
  // Both crops are passed even if one is deleted, or barley's share could not be reduced by
  // wheat's.
  const crops = items.map(({ fieldCrop }) => fieldCrop)
  expect(removalOf(deleted, [2026], crops, day('2026-06-01')).grownHectares).toBe(hectares)
})
