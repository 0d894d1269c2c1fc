import { addDays, type Day, dayOf, localInstant, startOfDay } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { endAfter, minutesBetween, toMinute } from './workTime.ts'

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

/** Hours of which nobody told more than their length, if that is noted, make room for what the same person tells later. */
export interface Hours extends Span {
  length_told?: Date | null | undefined
}

type Land = readonly { land_area_id?: string | null | undefined }[] | undefined
interface Driven {
  activity_type?: string | undefined
  driver_id?: string | null | undefined
  coworkers?: readonly string[] | undefined
  land_areas?: Land
  length_told?: Date | null | undefined
  proposed_by_scout?: boolean | undefined
  user_confirmed?: boolean | undefined
  rewritten?: object | undefined
}
/** Days after which books may be printed, and wages paid. */
const MAKES_ROOM_FOR = 7
/** Minutes in which somebody writes down his whole day. */
const IN_ONE_GO = 30
/**
 * Works as they stand in the days of one person who writes down another one. What a colleague has driven or helped with stays where it is,
 * and so does what was confirmed, has come back out of a merge, or was told long ago. So does a spraying on other land that was told by
 * itself: its hours are printed, and whoever sprays in the evening, for the bees, may write down the rest of his day after that.
 * What a machine has found is most likely the same work, unless both lie on other land.
 */
export function asHoursOf(person: string | null | undefined, written: Driven) {
  const { land_areas: land = [], length_told: told, proposed_by_scout: isFound } = written
  const first = addDays(new Date(), -MAKES_ROOM_FOR)
  const fields = new Set(land.map(({ land_area_id }) => land_area_id))
  const isToldAlone = (time: Date) => minutesBetween(time, told ?? new Date()) > IN_ONE_GO
  return <W extends Driven>(work: W): W => {
    const { activity_type, driver_id, coworkers, land_areas, length_told, user_confirmed, rewritten } = work
    const isElsewhere = !land_areas?.some(({ land_area_id }) => fields.has(land_area_id))
    const isSame = isFound && !(isElsewhere && fields.size && land_areas?.length)
    const isFree =
      driver_id === person &&
      !coworkers?.length &&
      !!length_told &&
      length_told >= first &&
      !user_confirmed &&
      !rewritten &&
      !isSame &&
      !(activity_type === ActivityType.SPRAYING && isElsewhere && isToldAlone(length_told))
    return isFree ? work : { ...work, length_told: undefined }
  }
}

/**
 * When work of this length has ended that was done by now, or on an earlier day: beside the other works of the same person,
 * since nobody does two at once. On an earlier day it was done after `since`, and after what was told of that day before, if there
 * is room for it.
 */
export function usualEndOfWork(works: readonly Hours[], by: Date | Day, minutes: number, since = new Date(0)): Date {
  const others = works.filter(lasts)
  if (typeof by === 'string') return endOnDay(others, by, minutes, latest(since, lastToldOf(by, others)?.to_date))
  const now = toMinute(by)
  const end = lastPause(others.filter(isTold), now, minutes, now)
  const work = end && { from_date: endAfter(end, -minutes), to_date: end, length_told: by }
  const isRoomMade = work && !!beforeLater(work, [work, ...others.filter(other => !isOfEarlierDay(other))])
  return (isRoomMade ? end : lastPause(others, now, minutes, now)) ?? now
}

const byBegin = (one: Span, other: Span) => Number(one.from_date) - Number(other.from_date)
const byTelling = (one: Hours, other: Hours) => Number(one.length_told) - Number(other.length_told)
const latest = (...times: (Date | undefined)[]) => new Date(Math.max(...times.map(time => Number(time ?? 0))))
/** What was ticked off without its time stands in nobody's way. */
const lasts = ({ from_date, to_date }: Span) => toMinute(from_date) < toMinute(to_date)
const isTold = ({ length_told }: Hours) => !length_told
const overlap = (one: Span, other: Span) =>
  toMinute(one.from_date) < toMinute(other.to_date) && toMinute(other.from_date) < toMinute(one.to_date)

/**
 * Whether the length was told on a later day: then the work was done at any time of its own day. Whoever writes down his evening after
 * midnight, or comes home from a night, still tells of the hours before.
 */
function isOfEarlierDay({ to_date, length_told: told }: Hours): boolean {
  if (!told) return false
  const isNight = told < localInstant(dayOf(told), MORNING)
  return to_date <= (isNight ? endAfter(told, -TONIGHT) : startOfDay(told))
}
/** The work that was told last of those whose length was told on a later day. */
const lastToldOf = (day: Day, works: readonly Hours[]) =>
  works
    .filter(work => isOfEarlierDay(work) && dayOf(work.from_date) === day)
    .sort(byTelling)
    .at(-1)

/**
 * Hours that nobody told find their place beside all others once this `work` is stored, and it may be one of these itself. Gives the works
 * that move, with their new hours. Those that have stood at the same time before go on doing so.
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
function beforeLater<H extends Hours>(work: H, works: readonly H[]): { placed: H[]; moved: H[] } | undefined {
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

/** In the first pause that is long enough: after `since`, else since the morning, else into the night. */
function endOnDay(others: readonly Span[], day: Day, minutes: number, since: Date): Date {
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
function lastPause(others: readonly Span[], by: Date, minutes: number, now: Date): Date | undefined {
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
