import { expect, test } from 'vitest'
import { comeAbove, withGone, withoutNewcomers } from './listChanges.ts'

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

test('while new ones wait, what is archived goes, and what they have pushed off the page stays', () => {
  const listed = (ids: string) => [...ids].map(_id => ({ _id }))
  expect(withoutNewcomers(listed('abcd'), listed('nacd'), 1)).toEqual(listed('acd'))
  expect(withoutNewcomers(listed('abcd'), listed('nabc'), 1)).toEqual(listed('abcd'))
})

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
