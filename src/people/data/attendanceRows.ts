import { getActivityTypeLabel } from '../../activities/data/typeLooks.ts'
import { endsWorked } from '../../activities/data/whenWorked.ts'
import { addDays, dayOf, daysBetween, writeDate } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { t } from '../../platform/data.ts'
import { csvCell, csvNumber } from '../../widgets/data/sheets.ts'
import { getDateByPresetDate } from '../../widgets/data/presets.ts'
import type { PaidAttendance } from './attendancePay.ts'

export const AGGREGATION = { ALL: 'all', DAILY: 'daily', WEEKLY: 'weekly', MONTHLY: 'monthly' } as const
/** The empty text counts as "all". */
export type Aggregation = (typeof AGGREGATION)[keyof typeof AGGREGATION] | ''

interface Period {
  from: Date
  to: Date
}

const presets = { daily: 'today', weekly: 'current-week', monthly: 'current-month' } as const

/** The day, the week from its Monday, or the month that an instant belongs to. */
function periodOf(kind: Aggregation, date: Date): Period {
  const { dateFrom, dateTo } = getDateByPresetDate(presets[kind as keyof typeof presets] ?? 'today', date)
  return { from: dateFrom!, to: dateTo! }
}

/** One row for each period, in the order in which the records first come to it. */
export function aggregateAttendance(records: readonly PaidAttendance[], kind: Aggregation): readonly PaidAttendance[] {
  if (!kind || kind === AGGREGATION.ALL) return records
  const rows = new Map<number, PaidAttendance>()
  for (const { from, duration, duration_in_hours, pay, pay_per_hour, isRated } of records) {
    const period = periodOf(kind, from)
    const row = rows.get(+period.from) ?? {
      ...period,
      activity_type: '',
      machine: '',
      duration: 0,
      duration_in_hours: 0,
      pay: 0,
      isRated: true,
    }
    rows.set(+period.from, {
      ...row,
      duration: row.duration + duration,
      duration_in_hours: round(row.duration_in_hours + duration_in_hours, 2),
      pay: row.pay + pay,
      pay_per_hour,
      isRated: row.isRated && isRated,
    })
  }
  return [...rows.values()]
}

/** Days that a chart can still tell apart; a year may also be mistyped as 202. */
const LONGEST = 3700

/** Hours by "dd.MM.yy", with a column for every day, week or month of the period, also for those without work. */
export function hoursByDay(
  rows: readonly PaidAttendance[],
  kind: Aggregation,
  { from, to }: Period,
): { label: string; hours: number }[] {
  const minutes = new Map<string, number>()
  const begin = daysBetween(from, to) > LONGEST ? to : from
  for (let period = periodOf(kind, begin); period.from <= to; period = periodOf(kind, addDays(period.to, 1)))
    minutes.set(dayOf(period.from), 0)
  for (const row of rows) {
    const day = dayOf(row.from)
    minutes.set(day, (minutes.get(day) ?? 0) + row.duration)
  }
  return [...minutes]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([day, sum]) => ({ label: writeDate(day, 'dd.MM.yy'), hours: round(sum / 60, 2) }))
}

/** Texts stand in quotes, numbers bare, and ";" after every cell. */
export function attendanceCsv(rows: readonly PaidAttendance[], kind: Aggregation, withPay = true): string {
  const isWhole = !kind || kind === AGGREGATION.ALL
  const lacksRates = withPay && rows.some(({ isRated }) => !isRated)
  const headings = [
    t('common.date.from'),
    t('common.date.to'),
    ...(isWhole
      ? [
          t('packages.ui-vue-store.components.attendanceList.activity'),
          t('packages.ui-vue-store.components.attendanceList.machine'),
        ]
      : []),
    t('packages.ui-vue-store.components.attendanceList.time'),
    ...(withPay ? [t('packages.ui-vue-store.components.attendanceList.wages')] : []),
    ...(lacksRates ? [t('people.attendance.note')] : []),
  ]
  const lines = rows.map(({ from, to, activity_type, machine, duration, pay, isRated }) => [
    ...endsWorked(from, to).map(csvCell),
    ...(isWhole ? [getActivityTypeLabel(activity_type), machine ?? ''].map(csvCell) : []),
    csvNumber(round(duration / 60, 2)),
    // what is worth nothing for want of a rate isn't nought
    ...(withPay ? [isRated || pay ? csvNumber(round(pay, 2)) : ''] : []),
    ...(lacksRates ? [isRated ? '' : csvCell(t('people.attendance.noRate'))] : []),
  ])
  return [headings.map(csvCell), ...lines].map(cells => `${cells.join(';')};\n`).join('')
}
