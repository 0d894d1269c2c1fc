import { type Day, dayOf, localInstant, startOfDay } from '../../../core/data/dates.ts'
import { endAfter, toMinute } from '../workTime.ts'
import type { Span } from './lengthTold.ts'
import { firstBegin, MORNING, TONIGHT } from './workday.ts'

// Between the other works of a day: where a work of some length has room.

const byBegin = (one: Span, other: Span) => Number(one.from_date) - Number(other.from_date)
export const latest = (...times: (Date | undefined)[]): Date =>
  new Date(Math.max(...times.map(time => Number(time ?? 0))))

/** In the first pause that is long enough: after `since`, else since the morning, else into the night. */
export function endOnDay(others: readonly Span[], day: Day, minutes: number, since: Date): Date {
  const morning = localInstant(day, MORNING)
  const begins = [latest(since, morning), morning].map(earliest => {
    let begin = earliest
    for (const { from_date, to_date } of [...others].sort(byBegin))
      if (to_date > begin && from_date < endAfter(begin, minutes)) begin = toMinute(to_date)
    return begin
  })
  const isOfDay = (time: Date) => dayOf(time) === day
  const begin = begins.find(each => isOfDay(endAfter(each, minutes))) ?? begins.find(isOfDay) ?? morning
  return endAfter(begin, minutes)
}

/** Lengths are rounded, so a tenth of them may overlap. */
const OVERLAP = 0.1

/** When the last pause until `by` has ended that is long enough; nothing where the day of `now` has none. */
export function lastPause(others: readonly Span[], by: Date, minutes: number, now: Date): Date | undefined {
  let end = by
  for (const { from_date, to_date } of [...others].sort(byBegin).reverse())
    if (from_date < end && toMinute(to_date) > endAfter(end, -minutes * (1 - OVERLAP))) end = toMinute(from_date)
  const [midnight, evening] = [startOfDay(now), endAfter(now, -TONIGHT)]
  // who has worked through the night may have begun on the day before, and writes that down as he comes home
  const isOfNight =
    now < localInstant(dayOf(now), MORNING) ||
    (end < midnight && others.some(({ from_date, to_date }) => from_date < midnight && to_date > midnight))
  return endAfter(end, -minutes) >= firstBegin(isOfNight ? evening : now) ? end : undefined
}
