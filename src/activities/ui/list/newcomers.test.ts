/*
 * Checks how many unseen records comeAbove counts ahead of the last seen one; each letter of a
 * string is one record's id.
 */
import { expect, test } from 'vitest'
import { comeAbove } from './newcomers.ts'

test.each([
  ['a new one on top', 'nab', 1],
  ['new ones between', 'anmb', 2],
  ['one that moves up when another is archived', 'bcn', 0],
  ['one that comes back from the archive', 'abc', 0],
  ['nothing of what was there', 'nm', 0],
])('%s pushes down what was seen: %s', (_, ids, expected) => {
  expect(
    comeAbove(
      [...ids].map(_id => ({ _id })),
      new Set('abc'),
    ),
  ).toBe(expected)
})
