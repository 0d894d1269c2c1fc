import { dayOf } from '../../../core/data/dates.ts'
import { endAfter, minutesBetween, toMinute } from '../workTime.ts'
import { byTelling, type Hours, isOfEarlierDay, isTold, lasts, lastToldOf, type Span } from './lengthTold.ts'
import { endOnDay, lastPause, latest } from './pauses.ts'

/**
 * Hours that nobody told find their place beside all others once this `work` is stored, and it may be one of these itself. Gives the works
 * that move, with their new hours. Those that have stood at the same time before go on doing so. `hours.test.ts` has a day of examples.
 */
export function makeRoom<H extends Hours>(work: H, others: readonly H[]): H[] {
  const works = [work, ...others].filter(lasts)
  const untilTold = works.filter(hours => !isOfEarlierDay(hours))
  const { placed, moved } = beforeLater(work, untilTold) ?? { placed: untilTold, moved: [] }
  for (const hours of works.filter(isOfEarlierDay).sort(byTelling)) {
    const day = dayOf(hours.from_date)
    const former = lastToldOf(day, placed)
    const isOver = (other: H) => (other === former ? hours.from_date < other.to_date : overlap(hours, other))
    const isInWay = placed.some(other => isNews(work, moved, hours, other) && isOver(other))
    const minutes = minutesBetween(hours.from_date, hours.to_date)
    const since = latest(hours.from_date, former?.to_date)
    place(hours, isInWay ? endOnDay(placed, day, minutes, since) : hours.to_date, placed, moved)
  }
  return moved
}

/** When a work was done whose length is put right, once others have made room for it. */
export function placeBeside(work: Hours, others: readonly Hours[]): Span {
  const moved = makeRoom<Hours & { isOwn?: boolean }>({ ...work, isOwn: true }, others)
  const { from_date, to_date } = moved.find(({ isOwn }) => isOwn) ?? work
  return { from_date, to_date }
}

const overlap = (one: Span, other: Span) =>
  toMinute(one.from_date) < toMinute(other.to_date) && toMinute(other.from_date) < toMinute(one.to_date)

/** Whether two works may stand at the same time only since this one is told. */
const isNews = <H>(work: H, moved: readonly H[], ...both: H[]) =>
  both.some(hours => hours === work || moved.includes(hours))

function place<H extends Hours>(hours: H, to_date: Date, placed: H[], moved: H[]): void {
  const isMoved = Number(toMinute(to_date)) !== Number(toMinute(hours.to_date))
  const there = isMoved
    ? { ...hours, from_date: endAfter(to_date, -minutesBetween(hours.from_date, hours.to_date)), to_date }
    : hours
  placed.push(there)
  if (isMoved) moved.push(there)
}

/**
 * What was told later was mostly done later, too: where it needs the time of works whose hours nobody told, these were done
 * before it. Nothing where the day has no room for all of them.
 */
export function beforeLater<H extends Hours>(work: H, works: readonly H[]): { placed: H[]; moved: H[] } | undefined {
  const placed = works.filter(isTold)
  const moved: H[] = []
  const newestFirst = works.filter(hours => !isTold(hours)).sort((one, other) => byTelling(other, one))
  for (const hours of newestFirst) {
    const inWay = placed.filter(other => isNews(work, moved, hours, other) && overlap(hours, other))
    const later = inWay.filter(other => !isTold(other)).map(({ from_date }) => from_date)
    const by = toMinute(new Date(Math.min(...[hours.to_date, ...later].map(Number))))
    const minutes = minutesBetween(hours.from_date, hours.to_date)
    const to_date = inWay.length ? lastPause(placed, by, minutes, hours.length_told!) : hours.to_date
    if (!to_date) return undefined
    place(hours, to_date, placed, moved)
  }
  return { placed, moved }
}
