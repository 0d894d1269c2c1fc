/*
 * Checks which unit and step `timeMarks` picks for periods from a day to three years, where a mark
 * stands in percent, and when the legend is repeated above the machines. The times are written
 * without a zone, so the process has to run in the farm's zone for midnight to read 0:00.
 */
import { expect, test, vi } from 'vitest'
import { isTopLegendVisible, timeMarks } from './timeAxis.ts'

const texts = (from: string, to: string, count = 8) =>
  timeMarks(new Date(from), new Date(to), count)
    .map(({ text }) => text)
    .join(' ')

// Thirty days are still marked by days: steps of 2 would make 15, steps of 5 make 6, which is
// within 8. One millisecond more changes the unit to months.
test.each([
  ['a day', '2026-05-04T00:00', '2026-05-04T23:59:59.999', '0:00 3:00 6:00 9:00 12:00 15:00 18:00 21:00'],
  ['exactly thirty days', '2026-05-01T00:00', '2026-05-31T00:00', '1. 5. 6. 5. 11. 5. 16. 5. 21. 5. 26. 5. 31. 5.'],
  ['a moment more', '2026-05-01T00:00', '2026-05-31T00:00:00.001', 'kvě'],
  ['a year', '2026-01-01T00:00', '2026-12-31T23:59:59.999', 'led bře kvě čvc zář lis'],
  ['three years', '2024-01-01T00:00', '2026-12-31T23:59:59.999', '2024 2025 2026'],
  // the hour between two and three is left out that night
  [
    'the day that summer time begins',
    '2026-03-29T00:00',
    '2026-03-29T23:59',
    '0:00 3:00 6:00 9:00 12:00 15:00 18:00 21:00',
  ],
  ['a period that runs backwards', '2026-05-04T00:00', '2026-05-03T00:00', ''],
])('marks of %s', (_, from, to, marks) => {
  expect(texts(from, to).replaceAll('\u00a0', ' ')).toBe(marks)
})

test('marks stand at their time', () => {
  const [, noon] = timeMarks(new Date('2026-05-04T00:00'), new Date('2026-05-05T00:00'), 2)
  expect(noon).toEqual({ at: 50, text: '12:00' })
})

// Ten rows take 444.1 px, compared with the height less 300: 444 is too little, 445 is enough.
test.each([
  [744, true],
  [745, false],
])('of a window %d px high ten machines fill too much: %s', (height, isVisible) => {
  vi.stubGlobal('innerHeight', height)
  expect(isTopLegendVisible(10)).toBe(isVisible)
  vi.unstubAllGlobals()
})
