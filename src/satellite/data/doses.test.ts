/*
 * Pins the dose arithmetic to worked numbers, from differences in percent to kilograms for whole
 * zones and for nutrients.
 */
import { expect, test } from 'vitest'
import { derivedDoses, mean, middleZone, nutrientDoses, sum, totalDoses } from './doses.ts'

test.each([
  ['each zone by its difference', 100, 2, [-20, -10, 0, 10, 20], [80, 90, 100, 110, 120]],
  ['what the leading zone once differed by no longer counts', 100, 3, [0, 0, 0, 50, 10], [100, 100, 100, 100, 110]],
  ['nothing is taken off a field', 100, 1, [-150, 0, 0], [0, 100, 100]],
])('%s', (_, dose, leading, percentages, doses) => {
  expect(derivedDoses(dose, leading, percentages)).toEqual(doses)
})

test('kilograms are doses times hectares', () => {
  const doses = [100, 150, 200]
  const totals = totalDoses(doses, [1.5, 2, 0.5])
  // The mean is the plain one of the three rates, 450 / 3 = 150; weighted by hectares it would be
  // 550 / 4 = 137.5.
  expect([totals, sum(totals), mean(doses)]).toEqual([[150, 300, 100], 550, 150])
  expect(nutrientDoses(200, { CH_N: 27 })).toEqual({ ca: 0, k: 0, mg: 0, n: 54, p: 0 })
  expect([3, 5].map(middleZone)).toEqual([1, 2])
})
