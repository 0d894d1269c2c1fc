// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Activity } from '../../data/activities.ts'
import { asDone } from './finish.ts'

const at = (day: number, hour = 0) => new Date(2026, 11, day, hour)
beforeEach(() => vi.useFakeTimers({ now: at(16, 15) }))
afterEach(() => vi.useRealTimers())

test.each([
  ['a day that has passed', at(14), at(14), at(14), at(14)],
  ['a day to come', at(18), at(18), at(16, 15), at(16, 15)],
  ['an hour that has passed', at(14, 8), at(14, 12), at(14, 8), at(14, 12)],
])('a plan for %s was done then, but by now', (_, from_date, to_date, from, to) => {
  const plan = { _id: 'a', activity_type: 'tilling', done: false, from_date, to_date } as Activity
  expect(asDone(plan)).toMatchObject({ done: true, from_date: from, to_date: to })
})
