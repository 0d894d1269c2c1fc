import { expect, test } from 'vitest'
import { hectaresLeft } from './sizeChange.ts'

/** Each row: hectares of the block, of its own fields, and of others on its land. */
test.each([
  ['nobody has any', 10, 0, [], 10],
  ['the registry has measured it a little larger', 10, 9.98, [], 0.02],
  ['another has the rest', 10, 4, [6], 0],
  ['another has the rest by its outline, which is measured in another way', 5.4, 0, [5.37], 0],
  ['two others leave some', 10, 2, [3, 1], 4],
  ['an own one is to come where another is', 5.4, 5.4, [5.4], -5.4],
])('what is left of a block where %s', (_, block, covered, taken, left) => {
  expect(
    hectaresLeft(
      block,
      covered,
      taken.map(hectares => ({ hectares })),
    ),
  ).toBeCloseTo(left)
})
