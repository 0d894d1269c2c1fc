/*
 * Names days the way people speak of them and groups works under such names. Grouping uses the
 * calendar day of a work's end as its key, and each group takes its label from its first work.
 */
import { daysBetween, dayOf, utcMidnight } from '../../../core/data/dates.ts'
import { addUnder, language, t } from '../../../platform/data.ts'

/** "Dnes", "Včera", "úterý", "středa 15. dubna"; an earlier year is named. */
export function formatLabelDate(date: Date, now = new Date()): string {
  const ago = daysBetween(date, now)
  if (ago === 0) return t('common.date.presetDates.today')
  if (ago === 1) return t('common.date.presetDates.yesterday')
  const day = dayOf(date)
  // Days to come give a negative `ago`, so they are written with their date like those a week or
  // more back.
  const isRecent = ago > 1 && ago < 7
  const isThisYear = day.slice(0, 4) === dayOf(now).slice(0, 4)
  // Midnight in UTC is also formatted in UTC, so the device's time zone can't move the label to a
  // neighbouring day.
  return utcMidnight(day).toLocaleDateString(language(), {
    timeZone: 'UTC',
    weekday: 'long',
    ...(!isRecent && { day: 'numeric', month: 'long' }),
    ...(!isRecent && !isThisYear && { year: 'numeric' }),
  })
}

export interface DayOfWorks<Work> {
  day: string
  label: string
  works: Work[]
}

/** Works that come newest first, under the days on which they ended. */
export function byDays<Work extends { to_date: Date }>(works: readonly Work[], now = new Date()): DayOfWorks<Work>[] {
  const days = new Map<string, Work[]>()
  for (const work of works) {
    const day = dayOf(work.to_date)
    addUnder(days, day, work)
  }
  // A Map keeps the order of insertion, so days come out in the order of the works. A day exists
  // only once a work was put under it, hence `those[0]` is there.
  return [...days].map(([day, those]) => ({ day, label: formatLabelDate(those[0]!.to_date, now), works: those }))
}
