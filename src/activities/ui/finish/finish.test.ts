// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Activity } from '../../data/activities.ts'
import { asDone } from './finish.ts'

const at = (day: number, hour = 0) => new Date(2026, 11, day, hour)
beforeEach(() => vi.useFakeTimers({ now: at(16, 15) }))
afterEach(() => vi.useRealTimers())

test.each([
  ['a day that has passed', at(14), at(14), at(16), at(16)],
  ['today', at(16), at(16), at(16), at(16)],
  ['an hour that has passed', at(14, 8), at(14, 12), at(14, 8), at(14, 12)],
])('a plan for %s was done then, or today where nothing says an hour', (_, from_date, to_date, from, to) => {
  const plan = { _id: 'a', activity_type: 'tilling', done: false, from_date, to_date } as Activity
  expect(asDone(plan)).toMatchObject({ done: true, from_date: from, to_date: to })
})
