import { dayOf, localInstant } from '../../../core/data/dates.ts'
import { MORNING } from '../../data/toldTime.ts'
import { endAfter, toMinute } from '../../data/workTime.ts'

/** Minutes: whoever writes down his evening after midnight means the hours before it. */
const TONIGHT = 12 * 60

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
 * When work of this length has ended that was done by now: before the other works of the same person, since nobody does two
 * at once. Lengths are rounded, so a tenth of it may overlap. Now, where neither today nor the last night has room for it after
 * `since`.
 */
export function usualEnd(works: readonly Span[], now: Date, minutes: number, since = new Date(0)): Date {
  const latest = toMinute(now)
  const earliest = Math.max(+since, Math.min(+localInstant(dayOf(latest)), +endAfter(latest, -TONIGHT)))
  const others = works
    .filter(({ from_date, to_date }) => toMinute(from_date) < toMinute(to_date))
    .sort((one, other) => Number(other.from_date) - Number(one.from_date))
  let end = latest
  for (const { from_date, to_date } of others)
    if (from_date < end && toMinute(to_date) > endAfter(end, -minutes * 0.9)) end = toMinute(from_date)
  return +endAfter(end, -minutes) >= earliest ? end : latest
}
