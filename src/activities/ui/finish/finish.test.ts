// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startMirror } from '../../../platform/documents/browser/mirror.ts'
import { session } from '../../../platform/browser.ts'
import { feedbackWithUndo } from '../../../widgets/offers.ts'
import { type Activity, ActivitiesApi } from '../../data/activities.ts'
import { asDone, finish, plannedAgain } from './finish.ts'

const at = (day: number, hour = 0) => new Date(2026, 11, day, hour)
// Now is 16 December 15:00 in each test, so the 14th has passed and the 18th is to come.
beforeEach(() => vi.useFakeTimers({ now: at(16, 15) }))
afterEach(() => vi.useRealTimers())

// Times that have passed stay as planned, even midnight standing for a whole day. A plan for the
// 18th can't have been done yet, so both its ends move to now.
test.each([
  ['a day that has passed', at(14), at(14), at(14), at(14)],
  ['a day to come', at(18), at(18), at(16, 15), at(16, 15)],
  ['an hour that has passed', at(14, 8), at(14, 12), at(14, 8), at(14, 12)],
])('a plan for %s was done then, but by now', (_, from_date, to_date, from, to) => {
  const plan = { _id: 'a', activity_type: 'tilling', done: false, from_date, to_date } as Activity
  expect(asDone(plan)).toMatchObject({ done: true, from_date: from, to_date: to })
})

test.each([
  ['several', { assignees: ['petr', 'eva'] }],
  ['one of them as its driver, with a helper', { assignees: ['petr', 'eva'], driver_id: 'eva', coworkers: ['ota'] }],
])('a plan for %s that was ticked off by a slip names nobody else afterwards', (_, crew) => {
  startMirror()
  const plan = {
    _id: 'a',
    activity_type: 'tilling',
    done: false,
    from_date: at(14),
    to_date: at(14),
    ...crew,
  } as Activity
  // Ticking off has put petr in as driver and helper. Going back must take the crew from the plan,
  // not from this record; in the first case that leaves driver_id and coworkers undefined.
  const stored = { ...plan, done: true, driver_id: 'petr', coworkers: ['petr'] } as Activity
  const { done, assignees, driver_id, coworkers } = plannedAgain(plan, stored)
  expect({ done, assignees, driver_id, coworkers }).toEqual({ done: false, ...crew })
})

test.each([
  ['finished', false, 'undefined'],
  ['told more of', true, 'function'],
])('while a work is %s without a signal, what could be taken back is the former one or none: %s', (_, done, offer) => {
  // A promise that never settles stands for the missing signal, so finish can't be awaited below
  // and only what it does before the answer is seen.
  const sending = vi.spyOn(ActivitiesApi.submitActivity, 'call').mockReturnValue(new Promise(() => {}))
  // Leaves an older offer to undo, which must be gone once a plan is being finished but stay when
  // the work was done already.
  feedbackWithUndo('activities.list.finished', () => Promise.resolve())
  const plan = { _id: 'a', activity_type: 'tilling', done, from_date: at(14), to_date: at(14) } as Activity
  void finish(plan, asDone(plan))
  expect(typeof session.get('snackbarundo')).toBe(offer)
  sending.mockRestore()
})
