import { expect, test } from 'vitest'
import { endOfDay, localInstant } from '../../core/data/dates.ts'
import type { PaidAttendance } from './attendancePay.ts'
import { aggregateAttendance, type Aggregation, attendanceCsv, hoursByDay } from './attendanceRows.ts'

const worked = (day: string, minutes = 60, more: Partial<PaidAttendance> = {}): PaidAttendance => {
  const from = localInstant(day, '07:00')
  const hours = minutes / 60
  return {
    from,
    to: new Date(from.getTime() + minutes * 60_000),
    duration: minutes,
    duration_in_hours: hours,
    pay_per_hour: 100,
    isRated: true,
    pay: 100 * hours,
    activity_type: 'transport',
    ...more,
  }
}

test.each([
  [
    'daily',
    ['2026-03-03', '2026-03-01', '2026-03-03'],
    [
      ['2026-03-03', '2026-03-03', 120],
      ['2026-03-01', '2026-03-01', 60],
    ],
  ],
  ['weekly', ['2024-12-30', '2025-01-02'], [['2024-12-30', '2025-01-05', 120]]],
  [
    'weekly',
    ['2024-01-01', '2024-12-31'],
    [
      ['2024-01-01', '2024-01-07', 60],
      ['2024-12-30', '2025-01-05', 60],
    ],
  ],
  // the month in which the clocks go forward
  ['monthly', ['2026-03-01', '2026-03-31'], [['2026-03-01', '2026-03-31', 120]]],
] as const)('%s rows of %j', (kind, days, rows) => {
  const found = aggregateAttendance(
    days.map(day => worked(day)),
    kind,
  )
  expect(found.map(({ from, to, duration, pay }) => [from, to, duration, pay])).toEqual(
    rows.map(([from, to, minutes]) => [localInstant(from), endOfDay(to), minutes, (minutes / 60) * 100]),
  )
})

test.each([
  // from a Thursday
  ['weekly', '2026-03-05', '2026-03-16', ['02.03.26', '09.03.26', '16.03.26'], [0, 1.58, 0]],
  ['monthly', '2026-01-31', '2026-03-01', ['01.01.26', '01.02.26', '01.03.26'], [0, 0, 1.58]],
  ['all', '2026-03-09', '2026-03-11', ['09.03.26', '10.03.26', '11.03.26'], [0, 1.58, 0]],
  ['daily', '2026-03-28', '2026-03-30', ['28.03.26', '29.03.26', '30.03.26'], undefined],
] as const)('a column for each period, %s from %s to %s', (kind: Aggregation, from, to, labels, hours) => {
  const rows = hours ? aggregateAttendance([worked('2026-03-10', 95)], kind) : []
  const columns = hoursByDay(rows, kind, { from: localInstant(from), to: endOfDay(to) })
  expect(columns.map(({ label }) => label)).toEqual(labels)
  expect(columns.map(column => column.hours)).toEqual(hours ?? [0, 0, 0])
})

test('a mistyped year keeps nobody waiting', () => {
  const columns = hoursByDay([worked('2026-03-10')], 'all', {
    from: localInstant('0202-03-01'),
    to: endOfDay('2026-03-10'),
  })
  expect(columns).toEqual([{ label: '10.03.26', hours: 1 }])
})

test('the export: texts in quotes, numbers without, and every line ends with ";"', () => {
  const work = worked('2026-03-10', 510, { machine: 'Zetor "Krystal"', pay: 1275 })
  const lines = (kind: Aggregation) => attendanceCsv(aggregateAttendance([work], kind), kind).split('\n')
  expect(lines('')[1]).toMatch(/^"10\.03\.2026 07:00";"10\.03\.2026 15:30";"[^"]+";"Zetor Krystal";8,5;1275;$/)
  expect(lines('monthly')).toEqual([
    expect.stringMatching(/^("[^"]+";){4}$/),
    '"01.03.2026 00:00";"31.03.2026 23:59";8,5;1275;',
    '',
  ])
})

test('in a file, work without a rate is not worth nought', () => {
  const unrated = { pay_per_hour: 0, pay: 0, isRated: false }
  const works = [worked('2026-03-01'), worked('2026-03-02', 60, unrated), worked('2026-04-02', 60, unrated)]
  const cells = (kind: Aggregation) =>
    attendanceCsv(aggregateAttendance(works, kind), kind)
      .split('\n')
      .slice(1, -1)
      .map(line => line.split(';').slice(-3, -1))
  const note = '"people.attendance.noRate"'
  expect(cells('')).toEqual([
    ['100', ''],
    ['', note],
    ['', note],
  ])
  expect(cells('monthly')).toEqual([
    ['100', note],
    ['', note],
  ])
})
