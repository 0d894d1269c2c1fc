import { addMonths } from 'date-fns/addMonths'
import { addDays } from './dates.ts'

interface Repeated {
  /** What lies between two at least. */
  days: number
  at(first: Date, times: number): Date
}
const everyMonths = (months: number, days: number): Repeated => ({
  days,
  at: (first, times) => addMonths(first, months * times),
})

/** What comes again and again, so many times after the first; a month that is too short has it on its last day. */
const repetition: Partial<Record<string, Repeated>> = {
  daily: { days: 1, at: addDays },
  weekly: { days: 7, at: (first, times) => addDays(first, 7 * times) },
  monthly: everyMonths(1, 28),
  quarterly: everyMonths(3, 90),
  'semi-annually': everyMonths(6, 181),
  yearly: everyMonths(12, 365),
}

const DAY = 86_400_000

/** A first date that lies years back is a slip, and must not bring a flood. */
export const MOST_AT_ONCE = 400

/** When something is due after one instant and by another, the earliest first. What isn't repeated is due once. */
export function dueDates(first: Date, repeats: string, after: Date | undefined, by: Date): Date[] {
  const isDue = (day: Date) => day <= by && (!after || day > after)
  const repeated = repetition[repeats]
  if (!repeated) return isDue(first) ? [first] : []
  const due: Date[] = []
  let times = Math.ceil((by.getTime() - first.getTime()) / DAY / repeated.days)
  for (; times >= 0 && due.length < MOST_AT_ONCE; times--) {
    const day = repeated.at(first, times)
    if (isDue(day)) due.unshift(day)
    else if (day <= by) break
  }
  return due
}

/** When it is due for the first time after an instant; nothing once a single date has passed. */
export function nextDate(first: Date, repeats: string, after: Date): Date | undefined {
  const repeated = repetition[repeats]
  if (!repeated) return first > after ? first : undefined
  // months are up to a tenth longer than the shortest, so this is never too late; a tenth of all days would take long to count
  const sure = repeated.days < 28 ? 1 : 0.9
  let times = Math.max(0, Math.floor(((after.getTime() - first.getTime()) / DAY / repeated.days) * sure))
  while (repeated.at(first, times) <= after) times++
  return repeated.at(first, times)
}
