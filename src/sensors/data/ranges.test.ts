import { expect, test } from 'vitest'
import { joined, missing } from './ranges.ts'

test.each([
  [[], [1, 9], [[1, 9]]],
  [
    [[3, 5]],
    [1, 9],
    [
      [1, 2],
      [6, 9],
    ],
  ],
  [[[1, 9]], [2, 3], []],
  [
    [
      [1, 3],
      [6, 7],
    ],
    [2, 6],
    [[4, 5]],
  ],
  [[[1, 2]], [3, 4], [[3, 4]]],
] as [number[][], number[], number[][]][])('%# what is missing', (covered, asked, expected) => {
  expect(missing(covered as never, asked as never)).toEqual(expected)
})

test('spans that meet are one', () => {
  expect(
    joined([
      [6, 7],
      [1, 3],
      [4, 5],
      [9, 9],
      [2, 2],
    ]),
  ).toEqual([
    [1, 7],
    [9, 9],
  ])
})
