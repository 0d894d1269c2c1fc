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
 */
export function asHoursOf(person: string | null | undefined, { land_areas: land = [], length_told: told }: Driven) {
  const first = addDays(new Date(), -MAKES_ROOM_FOR)
  const fields = new Set(land.map(({ land_area_id }) => land_area_id))
  const isToldAlone = (time: Date) => minutesBetween(time, told ?? new Date()) > IN_ONE_GO
  return <W extends Driven>(work: W): W => {
    const { activity_type, driver_id, coworkers, land_areas, length_told, user_confirmed, rewritten } = work
    const isElsewhere = !land_areas?.some(({ land_area_id }) => fields.has(land_area_id))
    const isFree =
      driver_id === person &&
      !coworkers?.length &&
      !!length_told &&
      length_told >= first &&
      !user_confirmed &&
      !rewritten &&
      !(activity_type === ActivityType.SPRAYING && isElsewhere && isToldAlone(length_told))
    return isFree ? work : { ...work, length_told: undefined }
  }
}

/**
 * When work of this length has ended that was done by now, or on an earlier day: beside the other works of the same person,
 * since nobody does two at once. On an earlier day it was done after `since`, if there is room for it.
 */
export function usualEndOfWork(works: readonly Hours[], by: Date | Day, minutes: number, since = new Date(0)): Date {
  const others = works.filter(lasts)
  if (typeof by === 'string') return endOnDay(others.sort(byBegin), by, minutes, since)
  const now = toMinute(by)
  const end = lastPause(others.filter(isTold), now, minutes, now)
  const isRoomMade = !!end && !!makeRoom({ from_date: endAfter(end, -minutes), to_date: end, length_told: by }, others)
  return (isRoomMade ? end : lastPause(others, now, minutes, now)) ?? now
}

const byBegin = (one: Span, other: Span) => Number(one.from_date) - Number(other.from_date)
/** What was ticked off without its time stands in nobody's way. */
const lasts = ({ from_date, to_date }: Span) => toMinute(from_date) < toMinute(to_date)
const isTold = ({ length_told }: Hours) => !length_told
const overlap = (one: Span, other: Span) =>
  toMinute(one.from_date) < toMinute(other.to_date) && toMinute(other.from_date) < toMinute(one.to_date)

/**
 * What was told later was mostly done later, too: where it needs the time of works whose hours nobody told, these were done
 * before it. Gives those that move, with their new hours; the `work` itself is one of them where it was told before what stands
 * there. Nothing where the day has no room for all of them.
 */
export function makeRoom<H extends Hours>(work: H, others: readonly H[]): H[] | undefined {
  const works = [work, ...others].filter(lasts)
  const told = works.filter(isTold)
  const newestFirst = works
    .filter(hours => !isTold(hours))
    .sort((one, other) => Number(other.length_told) - Number(one.length_told))
  const placed: H[] = []
  const moved: H[] = []
  for (const hours of newestFirst) {
    const later = placed.filter(other => overlap(hours, other))
    // what has stood beside others before goes on doing so
    const isInWay = told.some(other => [hours, other].includes(work) && overlap(hours, other))
    if (!later.length && !isInWay) {
      placed.push(hours)
      continue
    }
    const minutes = minutesBetween(hours.from_date, hours.to_date)
    const by = Math.min(...[hours.to_date, ...later.map(({ from_date }) => from_date)].map(Number))
    const to_date = lastPause([...told, ...placed], toMinute(new Date(by)), minutes, hours.length_told!)
    if (!to_date) return undefined
    const there = { ...hours, from_date: endAfter(to_date, -minutes), to_date }
    placed.push(there)
    if (Number(to_date) !== Number(toMinute(hours.to_date))) moved.push(there)
  }
  return moved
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
