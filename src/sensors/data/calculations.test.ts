/*
 * Checks the figures under a column of measurements and the naming of wind directions, with small
 * builders that make rows of rain and wind in the shape of records.
 */
import { expect, test } from 'vitest'
import { calculationsHelper, getWindDir } from './calculations.ts'

const { average, mostFrequency, sum } = calculationsHelper
const rain = (...amounts: number[]) => amounts.map(volumeMm => ({ rain: { volumeMm } }))
const winds = (...named: (string | undefined)[]) => named.map(windDir => ({ data: { windDir } }))

test('a missing value is no zero, and a sum is that of what is shown', () => {
  expect(average('data.temp1', [{ data: { temp1: 10 } }, {}, { data: { temp1: 20 } }])).toBe(15)
  expect([average('data.temp1', []), average('windSpeed', [{ windSpeed: 0 }, { windSpeed: 3 }])]).toEqual([0, 1.5])
  // Both 0.04 round to 0 and 1.26 to 1.3 before they are added.
  expect([sum('rain.volumeMm', rain(0.04, 0.04, 1.26), 1), sum('rain.volumeMm', rain(0.1, 0.2), 1)]).toEqual([1.3, 0.3])
})

// S is the first to reach two, at the third row; two missing directions outnumber one E.
test.each([
  [winds('N', 'S', 'S', 'N'), 'S'],
  [winds('E', 'E', 'W'), 'E'],
  [[], 'N'],
  [winds(undefined, undefined, 'E'), undefined],
])('%# the most frequent wind', (rows, expected) => {
  expect(mostFrequency('data.windDir', rows)).toBe(expected)
})

test('points of the compass', () => {
  // Sectors are centred on their point: 337.4 is still NW, 337.5 wraps to N, and -100 turns into
  // 260, which is W.
  const bearings = [22.4, 22.5, 337.4, 337.5, 360, 720, -10, -100]
  expect(bearings.map(getWindDir)).toEqual(['N', 'NE', 'NW', 'N', 'N', 'N', 'N', 'W'])
  expect(getWindDir(undefined)).toBeUndefined()
})
