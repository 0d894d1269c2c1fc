import { expect, test } from 'vitest'
import { sharesOf } from './activitiesOnLand.ts'

test.each([
  [100, [1, 2, 0.5], [29, 57, 14]],
  [100, [0, 0], [0, 100]], // nobody has said how much of each
  [45, [3], [45]],
  [10, [], []],
])('%d minutes on %j ha', (minutes, hectares, shares) => expect(sharesOf(minutes, hectares)).toEqual(shares))
