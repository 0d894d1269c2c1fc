/*
 * Places five works in a period of ten hours, so that an hour is 0.1, and then looks for the work
 * nearest to a point on that line.
 */
import { expect, test } from 'vitest'
import type { TimelineActivity } from '../../store/overview.ts'
import { placedWorks, workNear } from './timelineWorks.ts'

const at = (time: string) => new Date(`2026-05-04T${time}`)
const work = (_id: string, from: string, to: string | number) =>
  ({ _id, from_date: at(from), to_date: typeof to === 'number' ? to : at(to) }) as unknown as TimelineActivity
/**
 * The night's work ends before 6:00 and is dropped; the short one ends in a number of
 * milliseconds, as moved bounds do.
 */
const works = placedWorks(
  [
    work('night', '00:00', '05:00'),
    work('early', '04:00', '08:00'),
    work('short', '10:00', at('10:06').getTime()),
    work('noon', '12:00', '14:00'),
    work('late', '15:00', '20:00'),
  ],
  at('06:00'),
  at('16:00'),
)

test('works stand in their period, cut off at its ends', () => {
  expect(works.map(({ work, from, to }) => [work._id, from, to])).toEqual([
    ['early', 0, 0.2],
    ['short', 0.4, 0.41],
    ['noon', 0.6, 0.8],
    ['late', 0.9, 1],
  ])
})

// 0.43 is 0.02 past the short work, within the reach of 0.03; 0.5 is 0.09 from it and 0.1 from
// noon, so nothing is found.
test.each([
  [0.1, 'early'],
  [0.43, 'short'],
  [0.39, 'short'],
  [0.5, undefined],
  [0.8, 'noon'],
])('at %d lies %s', (place, found) => {
  expect(workNear(works, place, 0.03)?.work._id).toBe(found)
})
