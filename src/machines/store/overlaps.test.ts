/*
 * Checks how withoutOverlaps shortens or drops works that overlap. Each case gives its spans as
 * text, newest first, and compares what is left in the same form, with seconds.
 */
import { expect, test } from 'vitest'
import { withoutOverlaps } from './overlaps.ts'

/**
 * Text without a zone is read as local time, which is also what toTimeString writes, so the zone
 * of the computer doesn't matter.
 */
const at = (time: string) => new Date(`2026-05-04T${time}`)
const work = (span: string) => {
  const [from, to] = span.split('-') as [string, string]
  return { from_date: at(from), to_date: at(to) }
}
const shown = (moment: Date | number | undefined) => new Date(moment!).toTimeString().slice(0, 8)

// In the last case the oldest pair comes first: 08:00 cuts the end of the oldest to 07:59:59, then
// 10:00 cuts the middle one to 09:59:59.
test.each([
  ['one after the other', ['09:00-10:00', '07:00-09:00'], ['09:00:00-10:00:00', '07:00:00-09:00:00']],
  ['the longer newer one cuts the older', ['08:00-10:00', '07:00-09:00'], ['08:00:00-10:00:00', '07:00:00-07:59:59']],
  ['a short one inside the older goes', ['08:00-08:30', '07:00-09:00'], ['07:00:00-09:00:00']],
  ['a short one that ends later stays', ['08:30-09:30', '07:00-09:00'], ['08:30:00-09:30:00', '07:00:00-09:00:00']],
  ['of two alike the older goes', ['07:00-08:00', '07:00-08:00'], ['07:00:00-08:00:00']],
  [
    'what was cut is compared as it now stands',
    ['10:00-13:00', '08:00-11:00', '07:00-09:00'],
    ['10:00:00-13:00:00', '08:00:00-09:59:59', '07:00:00-07:59:59'],
  ],
])('%s', (_, spans, left) => {
  const works = withoutOverlaps(spans.map(work))
  expect(works.map(({ from_date, to_date }) => `${shown(from_date)}-${shown(to_date)}`)).toEqual(left)
})
