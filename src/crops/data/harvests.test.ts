/*
 * Checks which spans of days count as one harvest of a crop, given its sowing, its end and the end
 * of what stood before. Each row is one crop with the spans expected for it, written as first and
 * last day. The first span may reach back before the sowing, and each later one begins at New
 * Year.
 */
import { expect, test } from 'vitest'
import { harvestsOf } from './harvests.ts'

// In the first row wheat sown in September and reaped the next year counts for 2026 alone, from
// the day after 2025-07-15. A former end over a year before the sowing is ignored, hence
// 2025-07-01 for 2023-07-31.
test.each<[what: string, crop: Parameters<typeof harvestsOf>[0], harvests: string[]]>([
  [
    'winter wheat after barley takes along the manure of August',
    { sown: '2025-09-20', end: '2026-07-31', formerEnd: '2025-07-15' },
    ['2025-07-16 2026-07-31'],
  ],
  ['winter wheat whose end nobody has entered yet', { sown: '2025-09-20' }, ['2025-07-01 2026-12-31']],
  [
    'maize takes along what was spread since the harvest before',
    { sown: '2026-04-20', end: '2026-09-15', formerEnd: '2025-08-01' },
    ['2025-08-02 2026-09-15'],
  ],
  [
    'a crop of a calendar year that follows another',
    { sown: '2026-01-01', end: '2026-12-31', formerEnd: '2025-12-31' },
    ['2026-01-01 2026-12-31'],
  ],
  [
    'an intercrop of one autumn',
    { sown: '2025-08-10', end: '2025-11-30', formerEnd: '2025-07-31' },
    ['2025-08-01 2025-11-30'],
  ],
  [
    'clover under a cover crop has no time before it to itself',
    { sown: '2025-04-01', end: '2026-09-30', formerEnd: '2025-07-20' },
    ['2025-04-01 2025-12-31', '2026-01-01 2026-09-30'],
  ],
  [
    'the first crop entered does not take the spring of an unknown one',
    { sown: '2026-03-15', end: '2026-07-31' },
    ['2025-07-01 2026-07-31'],
  ],
  [
    'nor does one after years without an entry',
    { sown: '2026-03-15', end: '2026-07-31', formerEnd: '2023-07-31' },
    ['2025-07-01 2026-07-31'],
  ],
  [
    'a meadow begins anew with each year',
    { sown: '2024-08-01', isGrassland: true },
    ['2024-07-01 2024-12-31', '2025-01-01 2025-12-31', '2026-01-01 2026-12-31'],
  ],
  [
    'grass sown in autumn is first cut in the next year',
    { sown: '2024-08-20', formerEnd: '2024-08-01' },
    ['2024-08-02 2025-12-31', '2026-01-01 2026-12-31'],
  ],
])('%s', (_, crop, harvests) => {
  // A fixed day keeps crops without an end from gaining a harvest each year; their last span still
  // runs to 2026-12-31.
  expect(harvestsOf(crop, '2026-12-23').map(({ from, to }) => `${from} ${to}`)).toEqual(harvests)
})
