import { instantAt } from '../../core/data/clock.ts'

/** A season is a calendar year. */
export const seasonPeriod = (year: number): { from: Date; to: Date } => ({
  from: instantAt(year, 1),
  to: instantAt(year, 12, 31, 23, 59, 59, 999),
})
