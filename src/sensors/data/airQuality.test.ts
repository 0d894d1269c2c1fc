/*
 * Checks how amounts become grades, how the worst grade of a sensor's pollutants wins, and that
 * bands and wind grades agree with the same bounds.
 */
import { expect, test } from 'vitest'
import { AirPolutionInfo, bandsOf, gradeOf } from './airQuality.ts'
import { getBeaufortGrade } from './beaufort.ts'

// Exactly 12 of pm25 is already grade 3, while exactly 20 of pm100 is still grade 1.
test.each([
  ['pm25', [11.9, 12, 25, 1000], [2, 3, 5, 5]],
  ['pm100', [20, 20.5, 181], [1, 2, 6]],
  ['co', [0, 1000, 30_001], [undefined, 1, 6]],
  ['temp1', [40], [undefined]],
])('grades of %s', (channel, values, expected) => {
  expect(values.map(value => gradeOf(channel, value))).toEqual(expected)
})

test('the worst pollutant that the sensor measures says how the air is', () => {
  const level = (data: Record<string, number>, sensors?: string[]) =>
    AirPolutionInfo.getRecommendation(data, sensors && { sensors }).level
  // In the second case no2 300 would be grade 5, but the sensor lists pm25 alone, whose 5 gives
  // grade 2.
  expect([level({ pm25: 30, no2: 30 }), level({ no2: 300, pm25: 5 }, ['pm25']), level({ temp1: 30 })]).toEqual([
    5,
    2,
    undefined,
  ])
  expect(bandsOf('pm25')).toEqual([
    { grade: 2, from: 0, to: 12 },
    { grade: 3, from: 12, to: 17 },
    { grade: 4, from: 17, to: 25 },
    { grade: 5, from: 25 },
  ])
})

test('grades of the wind', () => {
  expect([0, 0.5, 1, 117.9, 118, undefined].map(getBeaufortGrade)).toEqual([0, 0, 1, 11, 12, 0])
})
