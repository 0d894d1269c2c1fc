/*
 * Checks which lines of the log name a land block, and when the rest of an update can be put into
 * words.
 */
import { expect, test } from 'vitest'
import { blockIn } from './blockLabels.ts'
import { timeToEnd } from './timeToEnd.ts'

test.each([
  ['12 ha 801 660-1120 (účinný, #81) - nové pole', { id: '81', label: '12 ha 801 660-1120 (účinný, #81)' }],
  ['Import z Portálu farmáře', undefined],
  ['barva #fff, ne blok', undefined],
])('the block of the line %s', (line, block) => {
  expect(blockIn(line)).toEqual(block)
})

const resetDate = new Date(2026, 0, 1, 12, 0)
const now = new Date(2026, 0, 1, 12, 10)
// Ten minutes for 10 of 40 blocks leave 30 blocks at a minute each. With none done the division
// gives infinity, and 5 of 4 leaves a negative rest.
test.each([
  ['a quarter in ten minutes', { landAreasToUpdate: 40, landAreasUpdated: 10 }, '30 minut'],
  ['nothing counted yet', { landAreasToUpdate: 40, landAreasUpdated: 0 }, undefined],
  ['more than there is', { landAreasToUpdate: 4, landAreasUpdated: 5 }, undefined],
])('the time that is left after %s', (_, counters, left) => {
  expect(timeToEnd({ ...counters, resetDate }, now)).toBe(left)
})
