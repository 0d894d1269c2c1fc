/*
 * Checks that a move yields only the places that differ from the stored ones.
 */
import { expect, test } from 'vitest'
import { orderAfter } from './rowsOrder.ts'

const rows = (...orders: (number | undefined)[]) => orders.map((order, i) => ({ _id: 'abcd'[i]!, order }))

// In the first case `d` stays at 3 and is left out; in the last, both rows land on their stored
// places, so nothing remains to be saved.
test.each([
  ['the third to the top', rows(0, 1, 2, 3), 2, 0, { c: 0, a: 1, b: 2 }],
  ['the first down by one', rows(0, 1, 2), 0, 1, { b: 0, a: 1 }],
  ['none had a place', rows(undefined, undefined, undefined), 0, 1, { b: 0, a: 1, c: 2 }],
  ['back to where its record says', rows(1, 0), 0, 1, {}],
])('%s', (_, before, from, to, places) => {
  expect(Object.fromEntries(orderAfter(before, from, to).map(({ _id, order }) => [_id, order]))).toEqual(places)
})
