/*
 * Checks how a work's minutes are divided among its fields and which kinds of work count as
 * nobody's time.
 */
import { expect, test } from 'vitest'
import { type LandActivity, sharesOf, sumsOfWork } from './activitiesOnLand.ts'

// For 1, 2 and 0.5 ha, 100 minutes round to 29 and 57, and the last field takes the remaining 14.
test.each([
  [100, [1, 2, 0.5], [29, 57, 14]],
  [100, [0, 0], [0, 100]], // nobody has said how much of each
  [45, [3], [45]],
  [10, [], []],
])('%d minutes on %j ha', (minutes, hectares, shares) => expect(sharesOf(minutes, hectares)).toEqual(shares))

test.each([
  ['tilling', 90],
  ['pasturing', 0],
  ['stalling', 0],
])('hours of people in the sum of the book: %s', (activity_type, minutes) => {
  const work = { activity_type, coveredAreaHa: 5, fieldDuration: 90 } as LandActivity
  expect(sumsOfWork(work)).toEqual({ hectares: 5, minutes })
})
