/*
 * Checks that a bulk form counts as filled in exactly when it yields some change.
 */
import { expect, test } from 'vitest'
import { type BulkCopy, isFilledIn, torsoOf } from '../../store/bulkValues.ts'

// Removal alone writes null, which is still a change; a value given beside it wins over the null.
test.each<[string, BulkCopy, object]>([
  ['nothing is said of what was left empty', { driver_id: null, coworkers: [] }, {}],
  ['what is removed is emptied', { removed: ['driver_id', 'coworkers'] }, { driver_id: null, coworkers: null }],
  ['somebody else takes the place', { removed: ['driver_id'], driver_id: 'Eva' }, { driver_id: 'Eva' }],
])('over many records %s', (_, form, torso) => {
  expect(torsoOf(form, 1)).toEqual(torso)
  expect(isFilledIn(form)).toBe(Object.keys(torso).length > 0)
})
