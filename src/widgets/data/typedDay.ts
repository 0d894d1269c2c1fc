import { addDays, type Day, dayOf, daysBetween, readDay, startOfDay, writeDate } from '../../core/data/dates.ts'

/** Older and later years are slips of a finger: no lease, machine or person of a farm has one. */
const YEARS = [1900, 2199] as const
/** "21" is the year 2021, and "75" the one somebody was born in. */
const AHEAD = 20

/** A typed "05.03.21" with its century, as whoever leaves the field means it. "20" is more likely half of a year. */
export function withCentury(typed: string): string {
  const [, day, year] = /^(\d\d\.\d\d\.)(?!19|20)(\d\d)$/.exec(typed) ?? []
  if (!day) return typed
  const isAhead = Number(year) > (new Date().getFullYear() % 100) + AHEAD
  return `${day}${isAhead ? 19 : 20}${year}`
}

/** What a masked field holds: the day, or what is to be done about it. Without a year the given one is meant. */
export function typedDay(typed: string, yearMeant?: number): { day: Day } | { fault: string } {
  const day = readDay(typed, yearMeant)
  if (!day) return { fault: 'widgets.date.unfinished' }
  const year = Number(day.slice(0, 4))
  // 30 February would become a day of March
  const isReal = writeDate(day, yearMeant === undefined ? 'dd.MM.yyyy' : 'dd.MM.') === typed
  return isReal && year >= YEARS[0] && year <= YEARS[1] ? { day } : { fault: 'widgets.date.noSuchDay' }
}

interface Ends {
  from: Day
  to: Day
}
/** A period that would end before it begins holds nothing: the other end moves along, a last day by as much as the first. */
export function inOrder({ from, to }: Ends, changed: keyof Ends, before: Day): Ends {
  if (!from || !to || from <= to) return { from, to }
  if (changed === 'to') return { from: to, to }
  const length = before && before <= to ? daysBetween(startOfDay(before), startOfDay(to)) : 0
  return { from, to: dayOf(addDays(startOfDay(from), length)) }
}
