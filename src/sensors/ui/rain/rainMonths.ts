/*
 * Sorts daily rain into twelve calendar months and lays them out as a table. One list of month ids
 * decides both the span of time and the months that are filled, so the two agree on where a period
 * begins. An unmeasured day stays undefined up to the table, where it becomes a dash, while sums
 * count it as nothing.
 */
import { dayOf, endOfDay, localInstant } from '../../../core/data/dates.ts'
import { round, writeNumber } from '../../../core/data/numbers.ts'
import { t, textTable } from '../../../platform/data.ts'
import type { ExportRows } from '../../../widgets/data/sheets.ts'
import type { SensorRecord } from '../../data/measurements.ts'

/** The last twelve months, the running one among them, or a year. */
export type RainPeriod = 'last' | number

export interface RainMonth {
  /** "2026-07" */
  id: string
  name: string
  /** Millimetres by days, the first at 0; nothing where nobody measured. */
  days: (number | undefined)[]
  sum: number
}

const numbers = ['1', '2', '3', '4', '5', '6', '7', '8', '9', '10', '11', '12'] as const
const monthName = textTable('common.date.months.', numbers)

function monthIds(period: RainPeriod, now: Date): string[] {
  const [year, month] = dayOf(now).split('-').map(Number) as [number, number]
  // Months are counted from year 0, so a step over New Year needs no special case: June 2026 gives
  // 24306, which is 2025-07, and eleven steps later comes 2026-06.
  const first = period === 'last' ? year * 12 + month - 12 : period * 12
  return numbers.map((_, i) => `${Math.floor((first + i) / 12)}-${String(((first + i) % 12) + 1).padStart(2, '0')}`)
}

export function rainSpan(period: RainPeriod, now: Date): { from: Date; to: Date } {
  const from = localInstant(`${monthIds(period, now)[0]}-01`)
  return { from, to: endOfDay(period === 'last' ? now : `${period}-12-31`) }
}

export function rainMonths(records: readonly SensorRecord[], period: RainPeriod, now: Date): RainMonth[] {
  // Of two records on one day the later in the list counts; they are not added.
  const amounts = new Map(records.map(({ date, rain }) => [dayOf(date), rain?.volumeMm]))
  return monthIds(period, now).map(id => {
    // Days that a month lacks, such as 31 June, find no amount and look unmeasured.
    const days = Array.from({ length: 31 }, (_, i) => amounts.get(`${id}-${String(i + 1).padStart(2, '0')}`))
    return {
      id,
      name: `${monthName(numbers[Number(id.slice(5)) - 1]!)} ${id.slice(2, 4)}`,
      days,
      sum: sumOf(days),
    }
  })
}
const sumOf = (amounts: readonly (number | undefined)[]) =>
  round(
    amounts.reduce<number>((sum, amount) => sum + (amount ?? 0), 0),
    2,
  )
/**
 * Adds the already rounded sums of the months, so it agrees with the figures given for them.
 */
export const rainTotal = (months: readonly RainMonth[]): number => sumOf(months.map(({ sum }) => sum))

/** Days by months, as the table shows them; a zero is written out, since it was measured. */
export const rainRows = (months: readonly RainMonth[]): ExportRows => [
  [t('sensors.rain.day'), ...months.map(({ name }) => name)],
  ...dayNumbers.map(day => [
    `${day}.`,
    ...months.map(({ days }) => {
      const amount = days[day - 1]
      return amount === undefined ? '-' : writeNumber(round(amount, 2))
    }),
  ]),
]
export const dayNumbers: readonly number[] = Array.from({ length: 31 }, (_, i) => i + 1)
