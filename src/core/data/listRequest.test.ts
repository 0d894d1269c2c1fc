/*
 * Checks that `pageOf` sorts before it cuts, counts the whole list and falls back to the last page
 * when asked for one past the end.
 */
import { expect, test } from 'vitest'
import { pageOf } from './listRequest.ts'

// Five rows by two make three pages, so page 4 becomes page 3, which starts at index 4 and holds
// only the 5. Zero per page means no paging.
test.each([
  ['the second', 2, 2, [3, 4]],
  ['one that was emptied', 4, 2, [5]],
  ['all of them', 3, 0, [1, 2, 3, 4, 5]],
])('of a short list a page is given: %s', (_, page, itemsPerPage, shown) => {
  const rows = [5, 3, 1, 4, 2].map(size => ({ size }))
  const { items, totalItems } = pageOf(rows, { page, itemsPerPage, sortBy: ['size'], sortDesc: [false] })
  expect([items.map(({ size }) => size), totalItems]).toEqual([shown, 5])
  // An empty list has zero pages; the start is held at 0 instead of going negative.
  expect(pageOf([], { page, itemsPerPage }).items).toEqual([])
})
