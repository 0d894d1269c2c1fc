import { minutesBetween, toMinute } from '../../activities/data/workTime.ts'

interface WorkedTime {
  from_date: Date
  to_date: Date
}

interface Time {
  from: Date
  to: Date
}

/** Of two that begin at once the longer comes first, so that the shorter lies within it. */
const inOrder = (one: WorkedTime, other: WorkedTime) =>
  +one.from_date - +other.from_date || +other.to_date - +one.to_date

/**
 * The times that each of a person's works is paid for. Nobody does two things at once: where two works share some time, it
 * belongs to the one begun later, for which the earlier was left. So an hour of harvest within a day of driving is paid
 * as harvest, and the times of all works make up the time that the person was at work.
 */
export function ownTimes<W extends WorkedTime>(works: readonly W[]): Map<W, readonly Time[]> {
  const times = new Map<W, Time[]>()
  /** Time that belongs to works begun later: apart from each other, the earliest last. */
  const taken: Time[] = []
  for (const work of [...works].sort(inOrder).reverse()) {
    const [from, end] = [toMinute(work.from_date), toMinute(work.to_date)]
    const own: Time[] = []
    let [free, to] = [from, end]
    for (let next = taken.at(-1); next && next.from <= to; next = taken.at(-1)) {
      if (next.from > free) own.push({ from: free, to: next.from })
      free = next.to
      if (next.to > to) to = next.to
      taken.pop()
    }
    if (free < end) own.push({ from: free, to: end })
    if (to > from) taken.push({ from, to })
    times.set(work, own)
  }
  return times
}

/** Minutes that each of a person's works is paid for. */
export const ownMinutes = <W extends WorkedTime>(works: readonly W[]): Map<W, number> =>
  new Map(
    [...ownTimes(works)].map(([work, times]) => [
      work,
      times.reduce((sum, { from, to }) => sum + minutesBetween(from, to), 0),
    ]),
  )
