import { expect, test } from 'vitest'
import { shift } from './given.ts'

test.each([
  ['below the bar it stands in its place', 80, 900, 0],
  ['partly under the bar it moves down to it', 20, 900, 45],
  ['of a table scrolled away upwards it comes along', -300, 900, 365],
  ['at the end of the table it stays behind', -800, 90, undefined],
])('%s', (_, top, bottom, moved) => {
  expect(shift({ top, bottom }, 44, 65)).toBe(moved)
})
