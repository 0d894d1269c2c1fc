import { type Day, dayOf, localInstant, startOfDay } from '../../core/data/dates.ts'
import { endAfter, toMinute } from './workTime.ts'

/** When a day's work begins, as long as nobody says otherwise. */
export const MORNING = '07:00'

/** Before that nobody has begun the new day, nor plans it: what he writes down was yesterday. */
export const DAWN = '04:00'

/** Minutes: whoever writes down his evening after midnight means the hours before it. */
const TONIGHT = 12 * 60

/** Room for a work of this time is looked for since dawn: the night and the day before have hours and wages of their own. */
export function firstBegin(time: Date): Date {
  const dawn = localInstant(dayOf(time), DAWN)
  return time < dawn ? startOfDay(time) : dawn
}

interface Span {
  from_date: Date
  to_date: Date
}

/**
 * When work that ends now has most likely begun: where the same person's last one has ended today, else in the morning.
 * Now, for whoever has other work written down until later.
 */
export function usualStart(works: readonly Span[], now: Date): Date {
  const today = dayOf(now)
  // what was ticked off without its time says nothing of when somebody was busy
  const ends = works.flatMap(({ from_date, to_date: end }) => (dayOf(end) === today && from_date < end ? end : []))
  const begins = [localInstant(today, MORNING), ...ends].filter(time => time <= now)
  const isBusy = works.some(({ from_date, to_date }) => from_date < now && to_date > now)
  return toMinute(begins.length && !isBusy ? new Date(Math.max(...begins.map(Number))) : now)
}

/**
 * When work of this length has ended that was done by now, or on an earlier day: beside the other works of the same person,
 * since nobody does two at once. On an earlier day it was done after `since`, if there is room for it.
 */
export function usualEndOfWork(works: readonly Span[], by: Date | Day, minutes: number, since = new Date(0)): Date {
  const others = works
    .filter(({ from_date, to_date }) => toMinute(from_date) < toMinute(to_date))
    .sort((one, other) => Number(one.from_date) - Number(other.from_date))
  return typeof by === 'string' ? endOnDay(others, by, minutes, since) : endUntil(others, toMinute(by), minutes)
}

/** In the first pause that is long enough: after `since`, else since the morning, else into the night. */
function endOnDay(others: readonly Span[], day: Day, minutes: number, since: Date): Date {
  const morning = localInstant(day, MORNING)
  const begins = [new Date(Math.max(+since, +morning)), morning].map(earliest => {
    let begin = earliest
    for (const { from_date, to_date } of others)
      if (to_date > begin && from_date < endAfter(begin, minutes)) begin = toMinute(to_date)
    return begin
  })
  const isOfDay = (time: Date) => dayOf(time) === day
  const begin = begins.find(each => isOfDay(endAfter(each, minutes))) ?? begins.find(isOfDay) ?? morning
  return endAfter(begin, minutes)
}

/** Lengths are rounded, so a tenth of them may overlap. */
const OVERLAP = 0.1

/** In the last pause until `now` that is long enough. */
function endUntil(others: readonly Span[], now: Date, minutes: number): Date {
  let end = now
  for (const { from_date, to_date } of [...others].reverse())
    if (from_date < end && toMinute(to_date) > endAfter(end, -minutes * (1 - OVERLAP))) end = toMinute(from_date)
  const [midnight, evening] = [startOfDay(now), endAfter(now, -TONIGHT)]
  // who has worked through the night may have begun on the day before, and writes that down as he comes home
  const isOfNight =
    now < localInstant(dayOf(now), MORNING) ||
    (end < midnight && others.some(({ from_date, to_date }) => from_date < midnight && to_date > midnight))
  return endAfter(end, -minutes) >= firstBegin(isOfNight ? evening : now) ? end : now
}
