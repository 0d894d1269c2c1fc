/*
 * Checks that `getState` prefers owned land to leases and keeps a found state until it is
 * forgotten, and that `isValid` heeds both end dates.
 */
import { beforeEach, expect, test } from 'vitest'
import { stateHelper } from './stateHelper.ts'

/**
 * The three spellings of the code, and the area as text or number, must all come to one key.
 */
const parcel = { _id: 'p', plat_code: 'St.12/3', cadastral_area_code: '643205' }
const estate = { _id: 'e', name: 'Dvůr', plat_code: 'st. 12/3', cadastral_community_code: '643205' }
const lease = {
  _id: 'r',
  contract_number: '2026/1',
  plats: { plat_code: ' st. 12 / 3', cadastral_community_code: 643205 },
}
beforeEach(() => stateHelper.removeAllFromCache())

test('what the farm owns is not leased, and a state stays until it is forgotten', () => {
  const other = { ...estate, cadastral_community_code: '643211' }
  expect(stateHelper.getState(parcel, [other], [])).toEqual({})
  const estates = [other, estate]
  expect(stateHelper.getState(parcel, estates, [lease])).toEqual({ state: 'realEstates', items: [estate] })
  // Shortens the same array in place: the kept state still wins, and once it is forgotten the
  // changed length, 1 instead of 2, makes the helper group the list anew.
  estates.pop()
  expect(stateHelper.getState(parcel, estates, [lease]).state).toBe('realEstates')
  stateHelper.removeFromCache(parcel)
  expect(stateHelper.getState(parcel, estates, [lease])).toEqual({ state: 'rentals', items: [lease] })
})

const days = (count: number) => new Date(Date.now() + count * 86_400_000)
test.each([
  [{}, true],
  [{ valid_to: days(-1) }, false],
  [{ notice_period_end_date: days(1) }, true],
  [{ valid_to: days(9), notice_period_end_date: days(-1) }, false],
])('a lease with %j runs: %s', (lease, runs) => expect(stateHelper.isValid(lease)).toBe(runs))
