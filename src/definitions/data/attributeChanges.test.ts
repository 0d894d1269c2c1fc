/*
 * Checks how edited attributes are merged with stored ones that may have changed since the editing
 * began. Each case compares three states: what is stored, what the editor began with and what he
 * sends. Only his own changes are to win, and a clash over one attribute is to be refused.
 */
import { expect, test } from 'vitest'
import type { Failure } from '../../platform/data.ts'
import { setEngine } from '../../platform/documents/engine.ts'
import { mergedChanges } from './attributeChanges.ts'

const stored = { _id: 'zetor', name: 'Zetor', custom_attributes: { hall: 'A', owner: 'Eva', colour: 'red' } }
/**
 * The hall was B when editing began and is A in what is stored, so a colleague has changed it
 * since.
 */
const began = { hall: 'B', owner: 'Eva', colour: 'red' }

// In the first case hall is sent as B, just as it began, so the stored A stays; owner went from
// Eva to Jan, so Jan is taken.
test.each([
  [
    'a colleague has changed another one',
    { ...began, owner: 'Jan' },
    began,
    { hall: 'A', owner: 'Jan', colour: 'red' },
  ],
  ['one is emptied', { ...began, owner: null }, began, { hall: 'A', colour: 'red' }],
  ['all are emptied but the colleague’s', null, { owner: 'Eva', colour: 'red' }, { hall: 'A' }],
  ['both came to the same', { ...began, hall: 'A' }, began, stored.custom_attributes],
  ['there were none', { size: '3' }, null, { ...stored.custom_attributes, size: '3' }],
])('attributes are stored one by one: %s', (_, given, before, wanted) => {
  const changes = { custom_attributes: given }
  expect(mergedChanges(stored, { custom_attributes: before }, changes)).toEqual({ custom_attributes: wanted })
})

test('whoever has seen the newer values wants all of his own', () => {
  const changes = { name: 'Zetor 2', custom_attributes: { hall: 'C' } }
  // Without a state to compare with, nothing is merged: hall C replaces all three stored
  // attributes.
  expect(mergedChanges(stored, undefined, changes)).toEqual(changes)
})

test('two who fill in the same attribute are asked about it, and keep the others that they have typed', () => {
  // The definition of the attribute, from which the refusal takes the name "Hala".
  setEngine({ find: () => [{ _id: 'hall', name: 'Hala' }] } as never)
  const person = { _id: 'eva', profile: { name: 'Eva', custom_attributes: stored.custom_attributes } }
  const path = 'profile.custom_attributes'
  const save = (fields: object, before: object) => {
    const changes = { [path]: { ...began, hall: 'C', owner: 'Jan' }, ...fields }
    try {
      return mergedChanges(person, { [path]: began, ...before }, changes, path)
    } catch (refusal) {
      // A refusal is returned like a result, so one comparison covers either outcome.
      return (refusal as Failure).details
    }
  }
  // Hall began as B, is stored as A and is wanted as C, so it clashes. Owner does not, as Eva is
  // still stored.
  expect(save({}, {})).toEqual({ fields: [path], now: { [`${path}.hall`]: 'A' }, what: 'Hala' })
  // one question at a time
  expect(save({ 'profile.name': 'E. Malá' }, { 'profile.name': 'Evička' })).toEqual({
    fields: ['profile.name'],
    now: { 'profile.name': 'Eva' },
  })
})
