import { daysBetween, endOfDay } from '../../../core/data/dates.ts'
import type { Disease, Threshold } from '../../data/predictions.ts'

export interface Coefficient {
  date: Date
  sum: number
}

export type Danger =
  | { state: 'early' | 'unknown' | 'unlimited' }
  /** Since when it is there, or may be there. */
  | { state: 'danger' | 'possible'; since: Date }
  | { state: 'calm'; sum: number; limit: number }
  /** Nothing has been reckoned since this day. */
  | { state: 'silent'; since: Date }
  | { state: 'overReached'; since: Date }
  | { state: 'overCalm' }

/** A day is reckoned when it has ended, and a station may be without a signal for a night. */
const DAYS_WITHOUT_NEWS = 3

/** From where on a pest may be there, and where it is: some models know only the band in which it comes. */
function limitsOf(thresholds: readonly Threshold[]): { possible: number; certain: number } {
  const levels = thresholds.flatMap(each => (each.type === 'threshold' ? [each.value] : []))
  const bands = thresholds.flatMap(each => (each.type === 'border' ? [[each.from, each.to]] : []))
  const certain = Math.min(...(levels.length ? levels : bands.map(ends => Math.max(...ends))))
  return { certain, possible: Math.min(certain, ...bands.flat()) }
}

/** What a farmer wants to know of a model: is there danger, and since when. */
export function dangerOf(
  { startDate, endDate, threshold }: Pick<Disease, 'startDate' | 'endDate' | 'threshold'>,
  course: readonly Coefficient[],
  now = new Date(),
): Danger {
  const last = course.at(-1)
  if (!last) return { state: now < startDate ? 'early' : 'unknown' }
  const { certain, possible } = limitsOf(threshold ?? [])
  if (certain === Infinity) return { state: 'unlimited' }
  const reached = (limit: number) => course.find(({ sum }) => sum >= limit)?.date
  const since = reached(certain)
  if (now > endOfDay(endDate)) return since ? { state: 'overReached', since } : { state: 'overCalm' }
  if (since) return { state: 'danger', since }
  const maybe = reached(possible)
  if (maybe) return { state: 'possible', since: maybe }
  if (daysBetween(last.date, now) > DAYS_WITHOUT_NEWS) return { state: 'silent', since: last.date }
  return { state: 'calm', sum: last.sum, limit: possible }
}
