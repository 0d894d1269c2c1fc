/*
 * Checks how fillings are grouped into refills and how a refill's litres are divided among works,
 * on plain objects without a database.
 */
import { expect, test } from 'vitest'
import { refillsOf, spread } from './spreading.ts'

const HOUR = 3_600_000
const filled = (...hours: number[]) =>
  hours.map((hour, i) => ({ _id: String(i), trans_date: new Date(hour * HOUR), trans_quantity: 10 }))

// With 120 minutes the pauses are 1.5, 2 and 2.5 hours: exactly 2 still counts, so three join and
// one stands alone. With 1440 the six span 46.1 hours, so the pause is halved to 12 and three
// pairs remain.
test.each<[string, number | null, number[], number[]]>([
  ['each by itself without a limit', null, [0, 0.1], [1, 1]],
  ['a tank and its canisters', 120, [0, 1.5, 3.5, 6], [3, 1]],
  ['a tank and a canister each day, with a limit that would never end', 1440, [0, 0.1, 23, 23.1, 46, 46.1], [2, 2, 2]],
  ['no limit is longer than a day', 1e9, [0, 30, 60], [1, 1, 1]],
])('fillings that count as one: %s', (_, minutes, hours, sizes) => {
  expect(refillsOf(filled(...hours), minutes).map(({ fillings }) => fillings.length)).toEqual(sizes)
})

const ride = { _id: 'ride', isRide: true, area: 0, distance: 9000 }
const field = { _id: 'field', isRide: false, area: 3, distance: 1000 }
test.each([
  ['a tractor burns it on its fields', false, [ride, field], { field: 100 }],
  ['a lorry burns it on its way', true, [ride, field], { ride: 90, field: 10 }],
  ['a lorry whose ways nobody has measured', true, [{ ...field, distance: 0 }], { field: 100 }],
  ['a tractor that has only driven', false, [ride], undefined],
])('%s', (_, drives, works, shares) => {
  const found = spread(100, works, drives)
  expect(found && Object.fromEntries(found.shares)).toEqual(shares)
})

// A share of 1/150 rounds up to 0.01, which makes 1.5 in all. The surplus 0.5 is taken back from
// 50 works, which end at 0.
test('on very many works none gets fewer than no litres, and all together what was filled up', () => {
  const works = Array.from({ length: 150 }, (_, i) => ({ ...field, _id: String(i) }))
  const litres = [...spread(1, works, false)!.shares.values()]
  expect(Math.min(...litres)).toBe(0)
  expect(litres.reduce((sum, share) => sum + share, 0)).toBeCloseTo(1)
})
