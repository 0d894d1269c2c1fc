import { addDays, endOfDay, startOfDay } from '../../../core/data/dates.ts'

export const views = ['day', 'week', 'month', 'agenda'] as const
export type View = (typeof views)[number]

const sinceMonday = (date: Date) => (date.getDay() + 6) % 7

/**
 * The days whose records a view needs: the whole year for the programme, else the weeks that the month touches, from
 * Monday to Sunday. Whoever goes from day to day asks anew only once a month.
 */
export function rangeOf(day: Date, view: View): { from: Date; to: Date } {
  const [year, month] = [day.getFullYear(), day.getMonth()]
  if (view === 'agenda') return { from: new Date(year, 0, 1), to: endOfDay(new Date(year, 11, 31)) }
  const [first, last] = [new Date(year, month, 1), new Date(year, month + 1, 0)]
  return { from: startOfDay(addDays(first, -sinceMonday(first))), to: endOfDay(addDays(last, 6 - sinceMonday(last))) }
}

/** What stands in sight by day or by week. */
export function daysOf(day: Date, view: 'day' | 'week'): { from: Date; to: Date } {
  const monday = view === 'day' ? day : addDays(day, -sinceMonday(day))
  return { from: startOfDay(monday), to: endOfDay(view === 'day' ? day : addDays(monday, 6)) }
}

/** Minutes that a line of text takes by day and by week: nothing is drawn shorter. */
export const LINE = 30

/** Until when something takes its place in the calendar. What ends at midnight is not drawn on the next day. */
export function drawnUntil(start: Date, end: Date, timed: boolean): Date {
  const last = end > start && Number(end) === Number(startOfDay(end)) ? Number(end) - 1 : Number(end)
  const line = Math.min(Number(start) + LINE * 60_000, Number(endOfDay(start)))
  return new Date(timed ? Math.max(line, last) : last)
}

/** How many of them stand side by side. */
export function mostAtOnce(entries: readonly { start: Date; until: Date }[]): number {
  const changes = entries.flatMap(({ start, until }) => [
    { at: Number(start), by: 1 },
    { at: Number(until), by: -1 },
  ])
  let [now, most] = [0, 0]
  // one that ends as another begins makes room for it
  for (const { by } of changes.sort((a, b) => a.at - b.at || a.by - b.by)) most = Math.max(most, (now += by))
  return most
}

/** The day that the arrows lead to. */
export function moved(day: Date, view: View, by: 1 | -1): Date {
  if (view === 'day') return addDays(day, by)
  if (view === 'week') return addDays(day, 7 * by)
  const [year, month] = [day.getFullYear(), day.getMonth()]
  // back to the last day of the month before, on to the first of the next
  if (view === 'month') return by > 0 ? new Date(year, month + 1, 1) : new Date(year, month, 0)
  // in a common year the 29th of February is the 28th
  return new Date(year + by, month, Math.min(day.getDate(), new Date(year + by, month + 1, 0).getDate()))
}
