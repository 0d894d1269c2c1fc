/*
 * Checks that ofEachPiece keeps who did the work and the fields whose way is an object, and drops
 * those that are own, summed or worked out.
 */
import { expect, test } from 'vitest'
import { ofEachPiece } from './joiningRules.ts'

test('whoever goes on with the next piece of a work need not say again who does it and how it is paid', () => {
  const said = { activity_type: 'harvesting', driver_id: 'petr', secondary_employment: true, department_id: 'rv' }
  const own = { _id: 'a', note: 'mokro', price: 500, fuel: { consumed: 50 }, from_date: new Date() }
  expect(ofEachPiece({ ...said, ...own })).toEqual(said)
})
