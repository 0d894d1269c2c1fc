/*
 * Pins down how days are named relative to a fixed moment, and how works are gathered under the
 * day on which they end.
 */
import { beforeAll, expect, test } from 'vitest'
import coreTexts from '../../../core/texts/cs.json' with { type: 'json' }
import { addTexts } from '../../../platform/data.ts'
import { byDays, formatLabelDate } from './days.ts'

beforeAll(() => addTexts('cs', coreTexts))

const now = new Date('2026-04-23T10:00')

// Calendar days count, not spans of 24 hours: 23:55 on the 22nd is about ten hours before `now`
// and still yesterday. Six days back, the 17th, is the last bare weekday.
test.each([
  ['2026-04-23T00:05', 'Dnes'],
  ['2026-04-22T23:55', 'Včera'],
  ['2026-04-21T12:00', 'úterý'],
  ['2026-04-17T12:00', 'pátek'],
  ['2026-04-16T12:00', 'čtvrtek 16. dubna'], // a bare weekday would be taken for today's
  ['2025-12-31T12:00', 'středa 31. prosince 2025'],
  ['2026-04-24T12:00', 'pátek 24. dubna'], // planned
])('%s is called %s', (date, label) => {
  expect(formatLabelDate(new Date(date), now)).toBe(label)
})

test('a work over midnight stands under the day on which it ended, and takes no other with it', () => {
  const work = (name: string, to: string) => ({ name, to_date: new Date(to) })
  const works = [
    work('today', '2026-04-23T09:00'),
    work('overnight', '2026-04-23T02:00'),
    work('late', '2026-04-22T16:00'),
  ]
  expect(byDays(works, now).map(({ label, works }) => [label, ...works.map(({ name }) => name)])).toEqual([
    ['Dnes', 'today', 'overnight'],
    ['Včera', 'late'],
  ])
})
