/*
 * Holds the id check to its limit: a list of exactly `MOST_CHOSEN` ids passes, one more gives a
 * single fault.
 */
import { expect, test } from 'vitest'
import { MOST_CHOSEN } from '../../core/data/schemas/defs.ts'
import { newId } from '../../platform/data.ts'
import { idOrIds } from './ids.ts'

test('as many records are changed at once as can be chosen', () => {
  const ids = Array.from({ length: MOST_CHOSEN }, newId)
  expect(idOrIds().faults(ids)).toEqual([])
  expect(idOrIds().faults([...ids, newId()])).toHaveLength(1)
})
