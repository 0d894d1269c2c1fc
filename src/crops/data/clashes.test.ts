/*
 * Checks from which day a field is free for a new crop and where the former one then ends. Plain
 * days become stands, go through `freeAfter`, `mayEndBefore` and `endBefore`, and come back
 * through `dayOf` for comparison. The first asks for a day with nothing cut short, the second
 * whether the former crop may be cut short.
 */
import { expect, test } from 'vitest'
import { instantAt } from '../../core/data/clock.ts'
import { dayOf, endOfDay } from '../../core/data/dates.ts'
import { endBefore, freeAfter, mayEndBefore } from './clashes.ts'

const [rape, beet, clover] = ['260', '2', '72']
type Days = [from: string, to?: string]
/**
 * `valid_to` is the end of the last day, so that day still belongs to the crop; without a second
 * day the stand is open.
 */
const stand = ([from, to]: Days) => ({
  valid_from: instantAt(...(from.split('-').map(Number) as [number, number, number])),
  valid_to: to ? endOfDay(to) : null,
})

test.each<[string, Days, Days, string, boolean, crop?: string]>([
  [
    'wheat entered before the beet is lifted',
    ['2026-01-01', '2026-12-31'],
    ['2026-09-01', '2027-08-31'],
    '2027-01-01',
    false,
    beet,
  ],
  [
    'wheat on the day on which it follows beet',
    ['2026-01-01', '2026-12-31'],
    ['2026-10-20', '2027-08-31'],
    '2027-01-01',
    true,
    beet,
  ],
  ['maize where no beet came up', ['2026-01-01', '2026-12-31'], ['2026-05-10', '2026-12-31'], '', true, beet],
  [
    'a year for a field that is bare since its rape',
    ['2025-09-01', '2026-08-31'],
    ['2026-01-01', '2026-12-31'],
    '2026-09-01',
    false,
  ],
  [
    'maize where the rape has not come through the winter',
    ['2025-09-01', '2026-08-31'],
    ['2026-04-20', '2026-12-31'],
    '2026-09-01',
    true,
  ],
  ['a crop in the place of another', ['2025-09-01', '2026-08-31'], ['2026-01-01', '2026-08-31'], '', false],
  ['a meadow without an end', ['2020-01-01'], ['2026-01-01', '2026-12-31'], '', true],
  ['what was there later', ['2026-03-01', '2026-07-31'], ['2026-01-01', '2026-12-31'], '2026-08-01', false],
])('%s', (_, former, wanted, free, mayEnd, crop_id = rape) => {
  expect(dayOf(freeAfter([stand(former)], stand(wanted)))).toBe(free)
  // Rape stands in where a row names no crop. Beet of 2026 refuses wheat on 2026-09-01, but no
  // longer on 2026-10-20.
  expect(mayEndBefore({ ...stand(former), crop_id }, stand(wanted).valid_from)).toBe(mayEnd)
})

test('several fields are free once the last of their crops is gone', () => {
  const wanted = stand(['2026-01-01', '2026-12-31'])
  const former = [stand(['2025-09-01', '2026-07-31']), stand(['2025-10-01', '2026-08-15'])]
  expect(dayOf(freeAfter(former, wanted))).toBe('2026-08-16')
  // One open stand is enough to leave no day on which all are gone, even though the other two have
  // ends.
  expect(freeAfter([...former, stand(['2020-01-01'])], wanted)).toBeUndefined()
  expect(freeAfter([], wanted)).toBeUndefined()
})

test.each<[string, crop: string, Days, begins: string, end: string]>([
  ['rape harvested last summer', rape, ['2024-08-20'], '2026-03-15', '2025-12-31'],
  ['rape that was to stand for two years', rape, ['2024-08-20', '2026-12-31'], '2026-03-15', '2025-12-31'],
  ['rape that has not come through the winter', rape, ['2025-08-20'], '2026-03-15', '2026-03-14'],
  ['beet that did not come up', beet, ['2026-03-20'], '2026-05-10', '2026-05-09'],
  ['rape that makes way for wheat', rape, ['2025-08-20'], '2026-09-20', '2026-09-19'],
  ['clover', clover, ['2024-04-10'], '2026-05-15', '2026-05-14'],
])('a former crop ends before the next one: %s', (_, crop_id, former, begins, end) => {
  // Rape of August 2024 ends on 2025-12-31 and not on 2026-03-14, so that it doesn't count in the
  // year of the next crop.
  expect(dayOf(endBefore({ ...stand(former), crop_id }, stand([begins]).valid_from))).toBe(end)
})

test('wheat that has grown on since its field was divided in February makes way for a crop of that year', () => {
  const wanted = stand(['2026-01-01', '2026-12-31'])
  const former = { ...stand(['2026-02-20']), crop_id: rape, show_first_year_in_report: true }
  expect(mayEndBefore(former, wanted.valid_from)).toBe(true)
  // The former crop begins after the wanted one, so it keeps only its own first day, and the field
  // is free from 2026-02-21.
  const valid_to = endOfDay(endBefore(former, wanted.valid_from))
  expect(dayOf(valid_to)).toBe('2026-02-20')
  expect(dayOf(freeAfter([{ ...former, valid_to }], wanted))).toBe('2026-02-21')
  expect(mayEndBefore({ ...former, show_first_year_in_report: false }, wanted.valid_from)).toBe(false)
})
