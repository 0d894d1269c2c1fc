/*
 * Covers the three filters of the lists: attributes, membership among chosen values, and search by
 * name or plate. Attributes must match whole and in type, while the search is content with a part
 * of the text.
 */
import { expect, test } from 'vitest'
import { hasAttributes, isAmong, isCalled } from './listFilter.ts'

test.each([
  ['nothing asked', {}, {}, true],
  ['a record without attributes', {}, { colour: ['red'] }, false],
  ['one of the chosen values', { colour: 'red' }, { colour: ['red', 'blue'] }, true],
  ['one of several held values', { colour: ['green', 'blue'] }, { colour: ['red', 'blue'] }, true],
  ['another value', { colour: 'green' }, { colour: ['red', 'blue'] }, false],
  ['a typed value', { plate: '12' }, { plate: '12' }, true],
  ['a part of it', { plate: '123' }, { plate: '12' }, false],
  ['a number for a text', { plate: 12 }, { plate: '12' }, false],
  ['one of two that are asked', { plate: '12', colour: 'red' }, { plate: '12', colour: ['blue'] }, false],
])('attributes: %s', (_, held, asked, passes) => {
  // An empty `held` becomes a record without `custom_attributes`, which passes only if nothing is
  // asked.
  expect(hasAttributes(Object.keys(held).length ? { custom_attributes: held } : {}, asked)).toBe(passes)
})

test.each([
  [[], undefined, true],
  [['a'], 'a', true],
  [['a'], 'b', false],
  // a machine of no branch belongs to none of the chosen ones
  [['a'], undefined, false],
])('of %j %s is shown: %s', (chosen, value, passes) => {
  expect(isAmong(chosen, value)).toBe(passes)
})

// The space after "sklizeci" is trimmed before the comparison. Name and plate are joined into one
// text, in which a missing plate counts as empty.
test('a machine is found by its plate, and by a name typed without marks', () => {
  expect(isCalled('sklizeci ', 'Sklízecí mlátička', 'J01 2210')).toBe(true)
  expect(isCalled('j01 22', 'Sklízecí mlátička', 'J01 2210')).toBe(true)
  expect(isCalled('zetor', 'Sklízecí mlátička', undefined)).toBe(false)
})
