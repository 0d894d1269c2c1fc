/*
 * Runs fixed dates through the condition builders and compares the printed lists word for word, so
 * the order of the days and any repeats count as part of the result. The later tests check the
 * range of seasons, the times of day and a span of thirty days. The clock is faked around each
 * test because the last one sets the time itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DateTimeHelpers } from '../given.ts'
import { type DayCondition, QueryConditions, seasonsAround } from './index.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const conditions = {
  monthly: QueryConditions.getMonthlyCondition,
  yearly: QueryConditions.getYearlyCondition,
  'half-yearly': QueryConditions.getSemiAnnuallyCondition,
  quarterly: QueryConditions.getQuarterlyCondition,
}
/**
 * A condition without a month ends in a bare dot: "30." is the 30th of any month, "30.4" the 30th
 * of April.
 */
const told = (days: DayCondition[]) => days.map(({ month, dayOfMonth }) => `${dayOfMonth}.${month ?? ''}`).join(' ')

// For 31 May 2021 the quarters end on 31.8, 30.11 and 28 February 2022. That last one closes a
// common February, so 29.2 and 28.2 come first, then the day itself, then the other two.
test.each<[keyof typeof conditions, string, string]>([
  ['monthly', '2021-04-30', '30. 31.'],
  ['monthly', '2021-03-15', '15.'],
  ['monthly', '2021-05-31', '31.'],
  ['monthly', '2024-02-29', '29. 31.1 31.3 30.4 31.5 30.6 31.7 31.8 30.9 31.10 30.11 31.12'],
  ['monthly', '2021-02-28', '28. 31.1 29.2 31.3 30.4 31.5 30.6 31.7 31.8 30.9 31.10 30.11 31.12'],
  ['monthly', '2024-02-28', '28.'], // a leap year: tomorrow is the month's end
  ['yearly', '2021-02-28', '29.2 28.2'],
  ['yearly', '2024-02-29', '29.2'],
  ['half-yearly', '2021-03-15', '15.3 15.9'],
  ['half-yearly', '2021-08-31', '29.2 28.2 31.8'],
  ['half-yearly', '2023-08-31', '31.8 29.2'],
  ['half-yearly', '2021-02-28', '29.2 28.2 28.8 28.2 28.8'],
  ['quarterly', '2021-03-15', '15.3 15.6 15.9 15.12'],
  ['quarterly', '2021-05-31', '29.2 28.2 31.5 31.8 30.11'],
])('a %s check is due on %s for what refers to %s', (period, day, expected) => {
  // With a time but no zone the text is read as local time, so getDate gives the day written in
  // the table wherever the test runs.
  const date = new Date(`${day}T00:00`)
  expect(told(conditions[period](date, date.getDate(), date.getMonth() + 1))).toBe(expected)
})

test('seasons of 2021', () => {
  const { minYear, maxYear, allowedYears, allowedYearsReverted, allowedYearsOptions } = seasonsAround(2021)
  expect([minYear, maxYear, allowedYears.length]).toEqual([2014, 2031, 18])
  expect([allowedYears[0], allowedYearsReverted[0]]).toEqual([2014, 2031])
  expect(allowedYearsOptions[0]).toEqual({ label: 2031, value: 2031 })
})

// 24 hours of four quarters make 96 entries, and the closing 23:59 is the 97th.
test('times of day', () => {
  const times = DateTimeHelpers.getTimeValues()
  expect(times).toHaveLength(97)
  expect(times.slice(0, 2).map(time => time.value)).toEqual(['00:00', '00:15'])
  expect(times.slice(-2)).toEqual([
    { label: '23:45', value: '23:45' },
    { label: '23:59', value: '23:59:59' },
  ])
})

// 720 hours before 00:30 on 10 April is 23:30 on 10 March, because the clock moved in between;
// counting calendar days would give 11 March. This holds where summer time began on that date.
test('the last thirty days count hours, of which March has one less', () => {
  vi.setSystemTime(new Date('2021-04-10T00:30')) // summer time began on 28 March
  const { from, to } = DateTimeHelpers.getFromToTodayDoc()
  expect(from).toEqual(new Date('2021-03-10T00:00'))
  expect(to).toEqual(new Date('2021-04-10T23:59:59.999'))
})
