/*
 * Checks that underDays gathers works of one day from anywhere in the list and puts the later day
 * first.
 */
import { expect, test } from 'vitest'
import { underDays } from './underDays.ts'

test('a plan that was finished sooner stands under its new day, wherever it stood in the list', () => {
  const works = [1, 6, 6, 1].map(day => ({ from_date: new Date(2027, 0, day, 8) }))
  expect(underDays(works).map(([day, { length }]) => [day, length])).toEqual([
    ['2027-01-06', 2],
    ['2027-01-01', 2],
  ])
})
