/*
 * Checks when a record book opens with its works and when with sums by month. Works are generated
 * in bulk to reach the limit of 5000, each with half a litre, so that 2000 of them come to 1000.
 */
import { expect, test } from 'vitest'
import { cropOverview, overviewOf } from './overview.ts'

/** Works on the days, `count` of each. */
const works = (count: number, ...days: string[]) =>
  days.flatMap(day => Array.from({ length: count }, () => ({ fromDate: new Date(day), litres: 0.5 })))
const litresOf = ({ litres }: { litres: number }) => ({ litres })

test('a book that nobody could read opens with what each of its months has', () => {
  // by the farm's clock the last ones are of January already
  const all = works(2000, '2025-03-05T10:00Z', '2024-12-31T22:59Z', '2024-12-31T23:30Z')
  // 6000 works in three months exceed the limit. They are given out of order, so this also holds
  // the months to being sorted.
  expect(overviewOf(all, all, [], litresOf)).toEqual({
    answer: [],
    months: [
      { month: '2024-12', works: 2000, sums: { litres: 1000 } },
      { month: '2025-01', works: 2000, sums: { litres: 1000 } },
      { month: '2025-03', works: 2000, sums: { litres: 1000 } },
    ],
  })
})

// Two times 2500 is exactly 5000, which is still readable: only more than that is split.
test.each([
  ['a short book', works(2500, '2025-03-05', '2025-04-05')],
  ['a single month, which cannot be opened further', works(6000, '2025-03-05')],
])('%s opens with all its works', (_, all) => {
  expect(overviewOf(all, all, [], litresOf)).toEqual({ answer: all })
})

test('of crops only those with works are sent', () => {
  const rows = [{ activities: works(1, '2025-03-05') }, { activities: [] }]
  expect(cropOverview(rows, litresOf)).toEqual({ answer: [rows[0]] })
})
