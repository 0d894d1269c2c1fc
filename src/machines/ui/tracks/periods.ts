/*
 * Turns the named periods of the track filter into ranges of dates and finds the name that fits a
 * given range. `periodOf` keeps no table of its own: it works out the range of each name through
 * `rangeOf` for the same moment and compares both ends. That works because ranges start and end on
 * whole minutes.
 */
import { addDays, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { textTable } from '../../../platform/data.ts'

const names = ['today', 'yesterday', 'last24h', 'last7days'] as const
export type TracksPeriod = (typeof names)[number]
const label = textTable('packages.ui-machines.components.TrackFilterForm.presets.', [
  'today',
  'yesterday',
  'last24h',
  'last7days',
])
export const tracksPeriods = () => names.map(value => ({ value, title: label(value) }))

const MINUTE = 60_000
export const startOfMinute = (date: Date): Date => new Date(Math.floor(date.getTime() / MINUTE) * MINUTE)
export const endOfMinute = (date: Date): Date => new Date(startOfMinute(date).getTime() + MINUTE - 1)

export interface Range {
  fromDate: Date
  toDate: Date
}

/** What the name stands for at this moment. */
export function rangeOf(period: TracksPeriod, now = new Date()): Range {
  switch (period) {
    case 'today':
      return { fromDate: startOfDay(now), toDate: endOfDay(now) }
    case 'yesterday':
      return { fromDate: startOfDay(addDays(now, -1)), toDate: endOfDay(addDays(now, -1)) }
    case 'last24h':
      return { fromDate: startOfMinute(new Date(now.getTime() - 1440 * MINUTE)), toDate: endOfMinute(now) }
    case 'last7days':
      // Seven whole days and today up to the current minute, so more than 168 hours as a rule.
      return { fromDate: startOfDay(addDays(now, -7)), toDate: endOfMinute(now) }
  }
}

/** The name of a range that was set by hand, if it has one now. */
export function periodOf({ fromDate, toDate }: Range, now = new Date()): TracksPeriod | undefined {
  // Both ends are widened to whole minutes first, so 06:30:20 still matches a range that starts at
  // 06:30:00.
  const [from, to] = [startOfMinute(fromDate).getTime(), endOfMinute(toDate).getTime()]
  return names.find(name => {
    const range = rangeOf(name, now)
    return range.fromDate.getTime() === from && range.toDate.getTime() === to
  })
}
