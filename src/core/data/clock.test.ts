/*
 * Checks farmTime, instantAt and yearOf against the local functions of Date. Random instants are
 * turned into the farm's time and back, with many of them close to a clock change, where mistakes
 * are likeliest; fixed cases cover the skipped hour and the turn of the year.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { farmTime, instantAt, yearOf } from './clock.ts'

// the tests run in the farm's zone, whose own clock is the judge here; the code under test never asks it
test('the clock of the farm goes as the zone does, also around its changes', async () => {
  const change = fc.constantFrom('2024-03-31T01:00Z', '2024-10-27T01:00Z', '1995-09-24T01:00Z').map(Date.parse)
  // Up to 1e7 milliseconds, some 2.8 hours, to either side of a change.
  const near = fc.tuple(change, fc.integer({ min: -1e7, max: 1e7 })).map(([time, away]) => time + away)
  const time = fc.oneof(near, fc.integer({ min: Date.UTC(1990, 0), max: Date.UTC(2050, 0) }))
  await fc.assert(
    fc.property(time, time => {
      const instant = new Date(time)
      const shown = farmTime(instant)
      const parts = [shown.getUTCFullYear(), shown.getUTCMonth(), shown.getUTCDate()] as const
      const clock = [shown.getUTCHours(), shown.getUTCMinutes(), shown.getUTCSeconds()] as const
      expect(parts).toEqual([instant.getFullYear(), instant.getMonth(), instant.getDate()])
      expect(clock).toEqual([instant.getHours(), instant.getMinutes(), instant.getSeconds()])
      const [year, month, day] = parts
      expect(instantAt(year, month + 1, day, ...clock)).toEqual(new Date(year, month, day, ...clock))
    }),
  )
})

test('the hour that spring leaves out is an hour later', () => {
  // 2:30 doesn't exist that day, so 3:30 summer time is meant, which is 1:30 UTC.
  expect(instantAt(2024, 3, 31, 2, 30)).toEqual(new Date('2024-03-31T01:30Z'))
  // In UTC it is still 2024, on the farm half past midnight.
  expect(yearOf(new Date('2024-12-31T23:30Z'))).toBe(2025)
})
