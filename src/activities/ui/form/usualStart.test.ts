/*
 * Lists by example when work that ends now is expected to have begun. A row gives the present
 * time, the ends of former works on that day and the expected start.
 */
import { expect, test } from 'vitest'
import { localInstant } from '../../../core/data/dates.ts'
import { usualStart } from './usualStart.ts'

test.each([
  ['in the morning', '14:20', [], '07:00'],
  ['where the last one has ended', '14:20', ['09:00', '11:45'], '11:45'],
  ['never later than it is written down', '14:20', ['11:45', '18:00'], '11:45'],
  ['now, for whoever is up early', '05:10', [], '05:10'],
])('work that has just ended began %s', (_, now, ends, start) => {
  const at = (time: string) => localInstant('2026-05-04', time)
  const former = [localInstant('2026-05-03', '13:00'), ...ends.map(at)]
  expect(usualStart(former, at(now))).toEqual(at(start))
})
