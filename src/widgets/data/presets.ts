import { textTable } from '../../platform/data.ts'
import { farmTime, instantAt } from '../../core/data/clock.ts'
import { addDays, endOfDay, startOfDay } from '../../core/data/dates.ts'

const names = [
  'today',
  'yesterday',
  'current-week',
  'previous-week',
  'current-month',
  'previous-month',
  'current-year',
  'previous-year',
  'next-year',
  'custom',
] as const
export type PresetDate = (typeof names)[number]
const label = textTable('common.date.presetDates.', names)

export interface DateRange {
  dateFrom: Date | null
  dateTo: Date | null
}

export const getPresetDates = () => names.map(value => ({ value, label: label(value) }))

export const getPresetDateLabel = (value: string): string =>
  getPresetDates().find(preset => preset.value === value)?.label ?? ''

/** First and last moment of a named period; weeks start on Monday. A period set by hand has no dates of its own. */
export function getDateByPresetDate(value: string, now = new Date()): DateRange {
  // the farm's calendar counts, wherever the device is
  const today = farmTime(now)
  const [year, month] = [today.getUTCFullYear(), today.getUTCMonth() + 1]
  const monday = addDays(now, -((today.getUTCDay() + 6) % 7))
  const days = (from: Date, to: Date) => ({ dateFrom: startOfDay(from), dateTo: endOfDay(to) })
  const months = (first: number, count: number) => days(instantAt(year, first), instantAt(year, first + count, 0))
  switch (value) {
    case 'today':
      return days(now, now)
    case 'yesterday':
      return days(addDays(now, -1), addDays(now, -1))
    case 'current-week':
      return days(monday, addDays(monday, 6))
    case 'previous-week':
      return days(addDays(monday, -7), addDays(monday, -1))
    case 'current-month':
      return months(month, 1)
    case 'previous-month':
      return months(month - 1, 1)
    case 'current-year':
      return months(1, 12)
    case 'previous-year':
      return months(-11, 12)
    case 'next-year':
      return months(13, 12)
    default:
      return { dateFrom: null, dateTo: null }
  }
}
