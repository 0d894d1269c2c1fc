/*
 * Each row runs one change of a period through `periodAfter` and compares the outcome as a short
 * text such as `custom 07–13`. The changes are made by the date widget's own `withStart`,
 * `withEnd` and `withPreset`, so the rule is tested on the values those functions hand over.
 */
import { expect, test } from 'vitest'
import { endOfDay, startOfDay, writeDate } from '../../../core/data/dates.ts'
import { type Period, withEnd, withPreset, withStart } from '../../../widgets/data/period.ts'
import { periodAfter } from './workPeriod.ts'

const period = (presetDate: string, from: string, to: string): Period => ({
  presetDate,
  dateFrom: startOfDay(`2026-05-${from}`),
  dateTo: endOfDay(`2026-05-${to}`),
})
const week = period('custom', '04', '10')
const usual = period('yesterday', '20', '20')

test.each([
  ['a later start takes the end along', withStart(week, '2026-05-07'), false, 'custom 07–13'],
  ['where the end is kept, it stays', withStart(week, '2026-05-07'), true, 'custom 07–10'],
  ['a start behind the end takes it along all the same', withStart(week, '2026-05-12'), true, 'custom 12–18'],
  ['another end leaves the start', withEnd(week, '2026-05-08'), true, 'custom 04–08'],
  ['an emptied start is the usual one', withStart(period('custom', '04', '25'), null), true, 'custom 20–25'],
  ['an emptied end is the usual one', withEnd(week, null), false, 'custom 04–20'],
  [
    'a named period has its own end',
    { ...withPreset(week, 'today'), ...period('today', '21', '21') },
    true,
    'today 21–21',
  ],
])('%s', (_, next, keepsEnd, expected) => {
  // Only the row with the emptied start expects a text ending in 25. It needs the longer
  // beginning: the usual start is the 20th, and an end on the 10th would lie before it and could
  // not stay.
  const before = expected.endsWith('25') ? period('custom', '04', '25') : week
  const { presetDate, dateFrom, dateTo } = periodAfter(before, next, usual, keepsEnd)
  expect(`${presetDate} ${writeDate(dateFrom, 'dd')}–${writeDate(dateTo, 'dd')}`).toBe(expected)
})
