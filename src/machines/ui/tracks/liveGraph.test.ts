/*
 * Checks the axis, the minute marks and the points of the live graph on plain numbers, without
 * drawing anything.
 */
import { expect, test } from 'vitest'
import { labelsUpTo, minutesBetween, rowsOf, topFor } from './liveGraph.ts'

// For 104.9 the top is 105, which gives 22 labels by fives. Halving leaves 11, then 6, then 3: 0,
// 40 and 80, so the top itself may go unnamed.
test.each([
  [0, 5, [0, 5]],
  [12, 15, [0, 5, 10, 15]],
  [20, 25, [0, 10, 20]],
  [104.9, 105, [0, 40, 80]],
])('a graph of values up to %d ends at %d', (largest, top, labels) => {
  expect([topFor(largest), labelsUpTo(top)]).toEqual([top, labels])
})

test('minutes are named inside the window alone', () => {
  const at = (time: string) => Date.parse(`2026-05-04T${time}Z`)
  const named = minutesBetween(at('10:00:30'), at('10:05:30')).map(time => new Date(time).toISOString().slice(11, 16))
  expect(named).toEqual(['10:01', '10:02', '10:03', '10:04', '10:05'])
  // Whole minutes at either end are left out.
  expect(minutesBetween(at('10:00:00'), at('10:02:00'))).toEqual([at('10:01:00')])
})

test('a standing machine is at zero, a silent engine leaves a gap', () => {
  const [one, other] = [new Date(1000), new Date(2000)]
  const samples = [{ time: other, speed: 12.25, mrpm: 1450 }, { time: one }]
  expect([rowsOf(samples, 'speed'), rowsOf(samples, 'mrpm')]).toEqual([
    [
      [1000, 0],
      [2000, 12.3],
    ],
    [
      [1000, null],
      [2000, 1450],
    ],
  ])
})
