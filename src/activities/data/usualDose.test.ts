/*
 * Pins the unit in which a bare dose is read: organic matter or lime alone outweighs the form, and
 * saltpetre's nitrogen keeps its 7 of CH_CA from making it lime.
 */
import { expect, test } from 'vitest'
import { usualDoseUnit } from './usualDose.ts'

test.each([
  ['cattle manure', { CH_N: 0.5, CH_P: 0.31, CH_K: 0.71, organic_substance: 17, TYP_MJ: 'H' }, 't/ha'],
  ['slurry, though it is liquid', { CH_N: 0.32, organic_substance: 5.9, TYP_MJ: 'O' }, 't/ha'],
  ['ground limestone', { CH_N: 0, CH_P: 0, CH_K: 0, CH_CA: 38, TYP_MJ: 'H' }, 't/ha'],
  ['saltpetre with lime', { CH_N: 27, CH_CA: 7, TYP_MJ: 'H' }, 'kg/ha'],
  ['a nitrogen solution', { CH_N: 30, TYP_MJ: 'O' }, 'l/ha'],
])('%s is dosed in its own unit', (_, fertilizer, unit) => {
  expect(usualDoseUnit(fertilizer)).toBe(unit)
})
