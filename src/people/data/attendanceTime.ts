import { minutesBetween, toMinute } from '../../activities/data/workTime.ts'

interface WorkedTime {
  from_date: Date
  to_date: Date
}

/** Of two that begin at once the longer comes first, so that the shorter lies within it. */
const inOrder = (one: WorkedTime, other: WorkedTime) =>
  +one.from_date - +other.from_date || +other.to_date - +one.to_date

/**
 * Minutes that each of a person's works is paid for. Nobody does two things at once: where two works share some time, it
 * belongs to the one begun later, for which the earlier was left. So an hour of harvest within a day of driving is paid
 * as harvest, and the minutes of all works make up the time that the person was at work.
 */
export function ownMinutes<W extends WorkedTime>(works: readonly W[]): Map<W, number> {
  const minutes = new Map<W, number>()
  /** Time that belongs to works begun later: apart from each other, the earliest last. */
  const taken: { from: Date; to: Date }[] = []
  for (const work of [...works].sort(inOrder).reverse()) {
    const from = toMinute(work.from_date)
    let to = toMinute(work.to_date)
    let own = Math.max(0, minutesBetween(from, to))
    for (let next = taken.at(-1); next && next.from <= to; next = taken.at(-1)) {
      own -= minutesBetween(next.from, next.to < to ? next.to : to)
      if (next.to > to) to = next.to
      taken.pop()
    }
    if (to > from) taken.push({ from, to })
    minutes.set(work, own)
  }
  return minutes
}
