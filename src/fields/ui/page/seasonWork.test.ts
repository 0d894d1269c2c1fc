// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { dayOf } from '../../../core/data/dates.ts'
import { upTo, withoutCrop } from './seasonWork.ts'

/**
 * Bare dates are read as midnight UTC, and the cast gives the five names a type without undefined.
 */
const [spring, autumn, sown, cut, later] = ['2025-04-02', '2025-12-31', '2026-03-15', '2026-08-01', '2026-10-01'].map(
  day => new Date(day),
) as [Date, Date, Date, Date, Date]

// With a season from 2026-03-15 to 2026-08-01, a day before its start leaves only an end, a day
// within it becomes the end, and a later one changes nothing.
test.each([
  ['without a day the season', undefined, { from: sown, to: cut }],
  ['what was done before it', autumn, { to: autumn }],
  ['the same long before it', spring, { to: spring }],
  ['a part of it', new Date('2026-05-01'), { from: sown, to: new Date('2026-05-01') }],
  ['no more than it', later, { from: sown, to: cut }],
])('the list of a field shows %s', (_, chosen, shown) => {
  expect(upTo({ from: sown, to: cut }, chosen)).toEqual(shown)
})

/**
 * With a time but no zone the day begins at local midnight.
 */
const at = (day: string) => new Date(`${day}T00:00`)
// The start is the earlier of 1 January and the latest end before 2026-10-01; the end in 2027 is
// passed over, and without any end it falls to 1970.
test.each([
  ['a meadow that never had a crop all that was ever done', [], '1970-01-01'],
  ['land without a crop since last year what was done since then', ['2024-08-31', '2025-08-31'], '2025-08-31'],
  ['land that was harvested this year all of the year', ['2026-08-31'], '2026-01-01'],
  ['land whose next crop is planned the same', ['2025-08-31', '2027-08-31'], '2025-08-31'],
])('the page of a field shows of %s', (_, ends, from) => {
  const crops = ends.map(end => ({ valid_to: at(end) }))
  const shown = withoutCrop(crops, at('2026-10-01'))
  expect([dayOf(shown.from), dayOf(shown.to)]).toEqual([from, '2026-12-31'])
})
