/*
 * Checks with bare numbers, without a page, how far above the edge a message comes to lie.
 */
import { expect, test } from 'vitest'
import { clearOf } from './lowerEdge.ts'

const bar = { top: 730, bottom: 800 }
// With button and bar, the message's lower side goes from 788 to 718, then to 668, and 800 - 668
// gives 132.
test.each([
  ['nothing lies there', [], 12],
  ["a form's bar", [bar], 82],
  ["a button that floats over a form's bar", [{ top: 680, bottom: 732 }, bar], 132],
  ['buttons of a window in the middle of the screen', [{ top: 400, bottom: 460 }], 12],
  ['a window whose buttons fill the screen', [{ top: 100, bottom: 800 }], 12],
])('a message covers no buttons at the lower edge: %s', (_, places, above) => {
  expect(clearOf(places, 56, 800)).toBe(above)
})
