/*
 * Checks the arithmetic of hectares on a soil block from tables of cases, with no database. Rows
 * on both sides of the measuring tolerance show when a small difference counts as none.
 */
import { expect, test } from 'vitest'
import { hectaresGone, hectaresLeft } from './sizeChange.ts'

/** Each row: hectares of the block, of its own fields, and of others on its land. */
test.each([
  ['nobody has any', 10, 0, [], 10],
  ['the registry has measured it a little larger', 10, 9.98, [], 0.02],
  ['another has the rest', 10, 4, [6], 0],
  ['another has the rest by its outline, which is measured in another way', 5.4, 0, [5.37], 0],
  ['two others leave some', 10, 2, [3, 1], 4],
  ['an own one is to come where another is', 5.4, 5.4, [5.4], -5.4],
])('what is left of a block where %s', (_, block, covered, taken, left) => {
  // With 5.37 of 5.4 ha taken, the 0.03 left is under the tolerance of 0.054 and becomes 0; 0.02
  // stays where nobody else has land.
  expect(
    hectaresLeft(
      block,
      covered,
      taken.map(hectares => ({ hectares })),
    ),
  ).toBeCloseTo(left)
})

test.each([
  ['a new one has some of it', { a: 5, new: 3 }, 3.6],
  ['a new one has all of it', { a: 5, new: 6.6 }, 0],
  ['a new one has all but what measuring may take', { a: 5, new: 6.55 }, 0],
  ['one is removed, and its neighbour has some of it', { a: 13.6, b: undefined }, 98],
  ['a new one has land that was no field’s', { a: 11.6, b: 100, new: 3 }, 0],
])('hectares that no field of a block has any more where %s', (_, listed, gone) => {
  // A size of undefined drops the field from the list, and "new" goes in without an `_id`, as
  // nothing stored matches it.
  const [stored, list] = [
    { a: 11.6, b: 100 },
    { b: 100, ...listed },
  ].map(fields =>
    Object.entries(fields).flatMap(([_id, size]) => (size ? { size, ...(_id !== 'new' && { _id }) } : [])),
  )
  expect(hectaresGone(stored!, list!)).toBeCloseTo(gone)
})
