import { minutesBetween, toMinute } from '../../activities/data/workTime.ts'
import { addUnder } from '../../platform/data.ts'

interface WorkedTime {
  from_date: Date
  to_date: Date
}

interface Time {
  from: Date
  to: Date
}
/** Time that this many works of the very same hours share. */
type OwnTime = Time & { among: number }

/** Of two that begin at once the longer comes first, so that the shorter lies within it. */
const inOrder = (one: WorkedTime, other: WorkedTime) =>
  +one.from_date - +other.from_date || +other.to_date - +one.to_date

const hoursOf = ({ from_date, to_date }: WorkedTime) => `${+toMinute(from_date)} ${+toMinute(to_date)}`

/**
 * The times that each of a person's works is paid for. Nobody does two things at once: where two works share some time, it
 * belongs to the one begun later, for which the earlier was left. So an hour of harvest within a day of driving is paid
 * as harvest, and the times of all works make up the time that the person was at work.
 */
export function ownTimes<W extends WorkedTime>(works: readonly W[]): Map<W, readonly OwnTime[]> {
  const times = new Map<W, OwnTime[]>()
  /** Time that belongs to works begun later: apart from each other, the earliest last. */
  const taken: Time[] = []
  const byHours = new Map<string, W[]>()
  for (const work of [...works].sort(inOrder).reverse()) addUnder(byHours, hoursOf(work), work)
  for (const alike of byHours.values()) {
    const [from, end] = [toMinute(alike[0]!.from_date), toMinute(alike[0]!.to_date)]
    const own: OwnTime[] = []
    const add = (time: Time) => own.push({ ...time, among: alike.length })
    let [free, to] = [from, end]
    for (let next = taken.at(-1); next && next.from <= to; next = taken.at(-1)) {
      if (next.from > free) add({ from: free, to: next.from })
      free = next.to
      if (next.to > to) to = next.to
      taken.pop()
    }
    if (free < end) add({ from: free, to: end })
    if (to > from) taken.push({ from, to })
    for (const work of alike) times.set(work, own)
  }
  return times
}

/** Minutes that each of a person's works is paid for. */
export const ownMinutes = <W extends WorkedTime>(works: readonly W[]): Map<W, number> =>
  new Map(
    [...ownTimes(works)].map(([work, times]) => [
      work,
      times.reduce((sum, { from, to, among }) => sum + minutesBetween(from, to) / among, 0),
    ]),
  )
