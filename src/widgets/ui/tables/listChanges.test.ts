/*
 * Runs the four list functions on short strings in which each letter is the id of one record, so
 * the order of the letters is the order of the list. Except for `comeBetween`, which answers yes
 * or no, what comes back is a list: `comeAbove` is checked by its length, the other two by their
 * ids in order.
 */
import { expect, test } from 'vitest'
import { comeAbove, comeBetween, withGone, withoutNewcomers } from './listChanges.ts'

// Only what stands before the last seen record counts. In "anmb" that is b at index 3, which
// leaves n and m; in "bcn" it is c, and n comes after it. With nothing seen the answer is empty.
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
  ).toHaveLength(expected)
})

test.each([
  ['above all that is read', 'nabcd', false],
  ['right above it', 'anbcd', false],
  ['among it', 'abncd', true],
  ['below it', 'abcnd', false],
])('a new one that comes %s pushes down what is read: %s', (_, ids, expected) => {
  const listed = [...ids].map(_id => ({ _id }))
  // Taken out of `listed` itself, since `comeBetween` looks for the same objects, not for equal
  // ids.
  const newcomers = listed.filter(({ _id }) => _id === 'n')
  expect(comeBetween(listed, newcomers, new Set('bc'))).toBe(expected)
})

// In the first case the page is full and one newcomer waits, so only the last of four places may
// have been pushed off: b at index 1 is gone. In the second d, at index 3, stays. A page that
// isn't full, or a limit of 0, just drops the newcomers.
test.each([
  ['what is archived goes', 'abcd', 'nacd', 4, 'acd'],
  ['what they have pushed off the page stays', 'abcd', 'nabc', 4, 'abcd'],
  ['the last one goes from a page with room for all', 'abc', 'nab', 10, 'ab'],
  ['the last one goes from a list that has no pages', 'abc', 'nab', 0, 'ab'],
  ['an older one comes in at the end', 'abc', 'nabcd', 10, 'abcd'],
])('while new ones wait, %s', (_, shown, next, limit, expected) => {
  const listed = (ids: string) => [...ids].map(_id => ({ _id }))
  const now = listed(next)
  expect(withoutNewcomers(listed(shown), now, now.slice(0, 1), limit)).toEqual(listed(expected))
})

// With "abcd" and "de", a, b and c are put back before d, and e follows as the newcomer at the
// end. What is missing after the last record of the new list isn't put back, so "abc" and "ab"
// give "ab".
test.each([
  ['a colleague settles one above', 'abc', 'bc', 'abc'],
  ['the next ones too, and another comes in at the end', 'abcd', 'de', 'abcde'],
  ['the last one is settled', 'abc', 'ab', 'ab'],
  ['the last one of a page is settled, and the next page gives another', 'abc', 'abd', 'abcd'],
  ['a whole page of new ones comes in', 'ab', 'no', 'no'],
  ['a new one pushes the last one off', 'abc', 'nbc', 'nabc'],
  ['what was thrown away comes back', 'abc', 'abc', 'abc'],
  ['nothing is left', 'abc', '', ''],
])('proposals stay where they stand when %s', (_, shown, next, expected) => {
  const listed = (ids: string) => [...ids].map(_id => ({ _id }))
  expect(withGone(listed(shown), listed(next))).toEqual(listed(expected))
})
