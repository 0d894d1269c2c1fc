import { addDays, type Day, dayOf, daysBetween, localInstant, startOfDay } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { same } from '../../platform/data.ts'
import { endsAhead, timesOfFinished } from './finishing.ts'
import type { Hours } from './hours/lengthTold.ts'
import { placeBeside } from './hours/makeRoom.ts'
import { usualEndOfWork } from './hours/usualEnd.ts'
import { DAWN, firstBegin, MORNING } from './hours/workday.ts'
import { endAfter, endWorked, isOfShifts, isOneNight, isWithHerd, minutesBetween, toMinute } from './workTime.ts'

// What somebody tells of the time of a work, bit by bit and in any order, and the times that follow from it. Here it is 15:00.
//
//   there was             he tells                  the times                     because
//   a new work            2 h                       13:00–15:00                   it was worked until now
//                         to 12:00                  7:00–12:00                    work begins in the morning
//                         from 8:00                 8:00–8:00                     nobody knows its length yet
//                         from 8:00, 2 h            8:00–10:00                    two of the three give the third
//                         from 8:00, to 12:00, 3 h  8:00–11:00                    beginning and newer of the others stay
//                         from 14:00, to 2:00       14:00–tomorrow 2:00           it ended at the first such hour
//                         from 22:00, to 2:00       yesterday 22:00–today 2:00    a night still to come was the last
//                         from yesterday, 5 h       yesterday 7:00–12:00          a day alone tells no hour
//   a plan for yesterday  3 h                       yesterday 7:00–10:00          the same
//   work, 8:00–12:00      from yesterday            yesterday 8:00–12:00          the whole moves to that day
//                         to tomorrow               8:00–tomorrow 12:00           its beginning is known, and stays
//                         3 h                       8:00–11:00                    it began when it did
//   work, 13:00–15:00     4 h                       11:00–15:00                   nobody has worked later than now
//   animals, 20–25 April  to 23 April               20–23 April                   each day is told by itself
//
// A day that is chosen for the end moves the whole work too where no beginning is known, or where it comes before that. Of
// animals that are there for days neither day moves the other unless it passes that.
//
// `toldSoFar` starts from what was there, `withFact` adds one thing that is told, and `timesTold` gives the times.

type Moment = Date | null | undefined
interface Times {
  from_date?: Moment
  to_date?: Moment
}
interface Span {
  from_date: Date
  to_date: Date
}
type Fact = readonly ['begin' | 'end', Date | null] | readonly ['minutes', number]

export interface ToldTime {
  /** The times that stood there before anybody told anything. */
  came: Times
  /** What these are: planned, the moment at which a new work was opened, or when a stored one was done. */
  as: 'planned' | 'opened' | 'done'
  /** The moment at which the last thing was told: nobody has worked later than that. */
  at: Date
  /** Somebody has chosen the day on which it began. */
  hasDay?: boolean
  /** Or that on which it ended. */
  hasEndDay?: boolean
  /** Two of beginning, end and length at most, the newest last; the third follows from them. */
  facts: readonly Fact[]
}

interface TimedWork extends Times {
  activity_type?: string | null | undefined
  done?: boolean | undefined
  shifts?: Parameters<typeof endWorked>[0]['shifts']
  told?: ToldTime | undefined
  length_told?: Moment
}
interface StoredWork {
  done?: boolean | undefined
  deadline?: Moment
  created?: Date | undefined
}

const spanOf = ({ from_date, to_date }: Times): Span | undefined =>
  from_date && to_date ? { from_date, to_date } : undefined
const isMoment = ({ from_date, to_date }: Times) => !!from_date && !!to_date && minutesBetween(from_date, to_date) === 0
const isShift = (from_date: Date, to_date: Date) => from_date < to_date && isOfShifts({ from_date, to_date })

/** A plan for a day has no hour of its own, and stands at the day's beginning. */
export const isDayAlone = (work: Times): boolean =>
  isMoment(work) && Number(work.from_date) === Number(startOfDay(work.from_date!))
/**
 * Nobody has told at which hour it was: it stands at the beginning of its day, or has the hour at which its form was opened. What
 * is typed is told to the minute, and that moment has its seconds.
 */
export const isHourUntold = (work: Times): boolean =>
  isDayAlone(work) || (isMoment(work) && Number(work.from_date) !== Number(toMinute(work.from_date!)))
export function dayAlone(work: Times): Times {
  const day = isMoment(work) && startOfDay(work.from_date!)
  return day ? { from_date: day, to_date: day } : {}
}

/** Whoever writes down what he has done, and leaves its hours for later, has ended it by then. */
function isWrittenDownAt(moment: Moment, { deadline, created }: StoredWork): boolean {
  const passed = moment && created ? minutesBetween(moment, created) : -1
  return !deadline && passed >= 0 && passed < 60
}

/** The times of a work as if they were told; nothing where they are only a day, or the moment at which it was opened. */
function timesAsFacts(work: Times): readonly Fact[] {
  const span = spanOf(work)
  if (!span || isMoment(span)) return []
  return [
    ['begin', span.from_date],
    ['end', span.to_date],
  ]
}

/** What has been told so far of the time of a work. Of one that was stored as done these are its hours. */
export function toldSoFar(work: TimedWork, stored: StoredWork | undefined, at = new Date()): ToldTime {
  if (work.told) return { ...work.told, at }
  const { from_date, to_date } = work
  const came = { from_date, to_date }
  const isPlan = (stored ?? work).done === false
  // the hours of a work that was done have been told before
  if (!isPlan && timesAsFacts(came).length) return { came, as: 'done', at, facts: timesAsFacts(came) }
  // a new plan that has its day from elsewhere
  const isOfDay = isPlan && isDayAlone(came)
  const as = !stored && !isOfDay ? 'opened' : !isPlan && isWrittenDownAt(from_date, stored!) ? 'done' : 'planned'
  return { came, as, at, facts: [] }
}

interface Facts {
  begin?: Date | null
  end?: Date | null
  minutes?: number
}
export const factsOf = ({ facts }: Pick<ToldTime, 'facts'>) => Object.fromEntries(facts) as Facts

/** The same on another day. */
export const toldDaysLater = (told: ToldTime, days: number): ToldTime => {
  const later = (date: Moment) => date && addDays(date, days)
  return {
    ...told,
    came: { from_date: later(told.came.from_date), to_date: later(told.came.to_date) },
    facts: told.facts.map(fact => (fact[0] === 'minutes' ? fact : [fact[0], later(fact[1]) ?? null])),
  }
}

/** Where three are told, the beginning stays, and of the others the newer. */
function joined(told: ToldTime, fact: Fact): ToldTime {
  const others = told.facts.filter(([name, value]) => name !== fact[0] && value !== null)
  const kept = others.find(([name]) => name === 'begin') ?? others.at(-1)
  return { ...told, facts: kept ? [kept, fact] : [fact] }
}

/** With the times that stand in the form. */
type Shown = TimedWork & Span

/** What is told of a work's time once somebody has typed one thing more. `work` has the times that he saw in the form. */
export function withFact(soFar: ToldTime, fact: Fact, work: TimedWork): ToldTime {
  const [name, value] = fact
  const span = spanOf(work)
  if (isLengthPutRight(soFar, fact, work)) return { ...soFar, facts: [fact] }
  if (name === 'minutes' || !value || !span) return joined(soFar, fact)
  return withMoment(soFar, { name, value }, { ...work, ...span })
}

/** Whoever puts right the length of a stored work alone says nothing of its beginning. Parts and animals keep theirs. */
const isLengthPutRight = ({ as, came, facts }: ToldTime, [name]: Fact, { shifts, activity_type }: TimedWork): boolean =>
  name === 'minutes' &&
  as === 'done' &&
  same(facts, timesAsFacts(came)) &&
  !shifts?.length &&
  !isWithHerd(activity_type)

/** A beginning or an end that somebody has put in the place of the one in the form. */
interface Typed {
  name: 'begin' | 'end'
  value: Date
}

/** Decides what a typed moment means: nothing new, another day for the whole work, or another beginning or end. */
function withMoment(soFar: ToldTime, typed: Typed, shown: Shown): ToldTime {
  const { name, value } = typed
  const replaced = name === 'begin' ? shown.from_date : shown.to_date
  const daysMoved = daysBetween(replaced, value)
  const isHourLeft = Number(addDays(toMinute(replaced), daysMoved)) === Number(value)
  if (isHourLeft && !daysMoved) return soFar
  const told = withShownTimes(daysMoved ? withChosenDay(soFar, name) : soFar, shown)
  if (isHourLeft && isDayOfWhole(told, typed, shown)) return toldDaysLater(told, daysToWhole(told, value, daysMoved))
  return name === 'begin' ? withBegin(told, value, shown) : withEnd(told, value, shown)
}

const withChosenDay = (told: ToldTime, name: Typed['name']): ToldTime =>
  name === 'begin' ? { ...told, hasDay: true } : { ...told, hasEndDay: true }

/**
 * What was told before, with the hours that the form has made of it. A stored work whose length was put right has its beginning
 * from there too.
 */
function withShownTimes(told: ToldTime, shown: Shown): ToldTime {
  const facts: ToldTime['facts'] = isOtherLength(told, shown) ? [['begin', shown.from_date], ...told.facts] : told.facts
  return { ...told, facts: facts.map(fact => asShown(fact, shown)) }
}

/**
 * Whether a day that was chosen moves the whole work: that of its beginning does, and that of its end where nobody has told the
 * beginning, or where it comes before that.
 */
function isDayOfWhole(told: ToldTime, { name, value }: Typed, shown: Shown): boolean {
  const hasBegin = !!factsOf(told).begin || !!told.hasDay
  return (name === 'begin' || value < shown.from_date || !hasBegin) && isMovedWhole(told, shown)
}

/** By how many days a work moves to the day that was chosen. What is counted back from now may have begun on the day before. */
function daysToWhole(told: ToldTime, chosen: Date, daysMoved: number): number {
  const { begin, end } = factsOf(told)
  return begin || end ? daysMoved : daysBetween(told.came.from_date!, chosen)
}

const asShown = (fact: Fact, { from_date, to_date }: Span): Fact =>
  fact[0] === 'minutes' ? fact : [fact[0], toMinute(fact[0] === 'begin' ? from_date : to_date)]

/** With another beginning; an end that was told before, by its hour, is the first such one after that. */
function withBegin(told: ToldTime, begin: Date, shown: Shown): ToldTime {
  const { begin: before, end } = factsOf(told)
  if (!end) return joined(told, ['begin', begin])
  const withEndAt = (to_date: Date): ToldTime => {
    const facts = told.facts.map((fact): Fact => (fact[0] === 'end' ? ['end', to_date] : fact))
    return joined({ ...told, facts }, ['begin', begin])
  }
  if (before && before <= end) return withEndAt(endOfBegun(begin, shown))
  // an hour alone is the last such one before an end that was told with its day
  const eve = addDays(begin, -1)
  const isHourBeforeDay = !before && told.hasEndDay && dayOf(begin) === dayOf(shown.from_date)
  if (isHourBeforeDay && isShift(eve, end)) return joined(told, ['begin', eve])
  return withEndAt(begin > end || isMovedWhole(told, shown) ? hourAfter(begin, end) : end)
}

function withEnd(told: ToldTime, end: Date, shown: Shown): ToldTime {
  const begin = factsOf(told).begin ?? (isMoment(told.came) ? undefined : shown.from_date)
  const days = daysBetween(shown.to_date, end)
  if (!begin || (days && begin <= end)) return joined(told, ['end', end])
  if (days) return joined(toldDaysLater(told, days), ['end', end])
  const isHourAlone = end < begin || isMovedWhole(told, shown)
  return joined(told, ['end', isHourAlone ? hourAfter(begin, end) : end])
}

/**
 * What lasts longer than a shift, or is a stay in the stall, has a day of its own at either end; so has a stay on a pasture
 * once somebody has chosen the day of its end.
 */
const isOfOneDay = ({ activity_type, told, ...times }: Shown) =>
  activity_type !== ActivityType.STALLING && !(isWithHerd(activity_type) && told?.hasEndDay) && isOfShifts(times)

/**
 * Whether the day of its beginning is that of the whole. An end that was told before, with its day, keeps that, and animals
 * have been there ever since.
 */
function isMovedWhole({ came, facts }: ToldTime, shown: Shown): boolean {
  const { begin, end } = factsOf({ facts })
  if (shown.done === false && !begin && !end) return true
  if (isWithHerd(shown.activity_type) && isMoment(came) && !(begin && end)) return false
  const hasOwnEnd = !begin && !!end && dayOf(end) !== dayOf(came.from_date)
  return !hasOwnEnd && isOfOneDay(shown)
}

/** The first such hour after the beginning, where that makes a shift: what can't be true stays as it was told, and the form says so. */
function hourAfter(begin: Date, hour: Date): Date {
  const sameDay = addDays(hour, daysBetween(hour, begin))
  return [sameDay, addDays(sameDay, 1)].find(end => isShift(begin, end)) ?? hour
}

/** When a work ends whose hours were known, once it has begun at another time: where these can't be true, it kept its length. */
function endOfBegun(begin: Date, shown: Shown): Date {
  const { from_date, to_date, activity_type } = shown
  const isStay = isWithHerd(activity_type)
  const isLong = !isShift(from_date, to_date)
  // the day of its beginning moves that of its end
  const moved = isOfOneDay(shown) ? addDays(to_date, daysBetween(from_date, begin)) : to_date
  // nobody works for days on end: he is about to tell the end too
  if (isLong && !isStay) return begin <= moved ? moved : to_date
  const isLeftByHerd = isStay && (isLong || same(moved, to_date))
  if (isLeftByHerd && begin <= moved) return moved

  const sameHour = [addDays(moved, -1), moved].find(end => isShift(begin, end))
  const isEndLeft = isStay ? isShift(begin, to_date) : isOneNight(begin, to_date)
  return sameHour ?? (isEndLeft ? to_date : endAfter(begin, minutesBetween(from_date, to_date)))
}

/** Nobody has worked later than now: a night that would still be to come was the last, and so was an evening before dawn. */
function factsByNow(told: ToldTime, { done }: TimedWork): Facts {
  const { came, hasDay, at } = told
  const facts = factsOf(told)
  const { begin, end, minutes = 0 } = facts
  const first = begin ?? end
  const isToCome = !!first && dayOf(first) === dayOf(at) && endsAhead({ to_date: first }, at)
  if (!isToCome || hasDay || done === false || !isMoment(came)) return facts
  const isNight = dayOf(first) < dayOf(end ?? endAfter(first, minutes))
  return isNight || at < localInstant(dayOf(at), DAWN) ? factsOf(toldDaysLater(told, -1)) : facts
}

/** From when on the length of a work counts where neither its beginning nor its end is told. */
function countedFrom({ came, as, at }: ToldTime): Moment {
  const [day, today] = [dayOf(came.from_date), dayOf(at)]
  if (!isDayAlone(came) && !(as === 'opened' && day !== today)) return came.from_date
  return day === today ? toMinute(at) : localInstant(day, MORNING)
}

/**
 * The moment by which a work was done of which only the length is told, or the earlier day on which it was. Nothing where
 * that counts from its beginning.
 */
export function doneBy(told: ToldTime, { done }: TimedWork): Date | Day | undefined {
  const { begin, end, minutes } = factsOf(told)
  const { came, as, at } = told
  const { from_date } = came
  if (minutes === undefined || begin || end || !from_date || done === false) return undefined
  if (as === 'done') return isMoment(came) ? from_date : undefined
  if (as === 'planned' && !isDayAlone(came)) return endAfter(from_date, minutes) > at ? at : undefined
  const [day, today] = [dayOf(from_date), dayOf(at)]
  // whoever finishes yesterday's plan before dawn has worked until then
  const isTonight = as === 'planned' && at < localInstant(today, DAWN) && day === dayOf(addDays(at, -1))
  if (day < today && !isTonight) return day
  return day === today || as === 'planned' ? at : undefined
}

/** The work had other hours, of which only the length was put right. */
export const isOtherLength = ({ came, as, facts }: ToldTime, { done }: TimedWork): boolean =>
  as === 'done' && done !== false && !isMoment(came) && facts.length === 1 && facts[0]![0] === 'minutes'

/** When somebody told the length of a work, and nothing else of its time but the day; putting that right tells no hours either. */
export function lengthToldAt(told: ToldTime, work: TimedWork): Moment {
  if (isWithHerd(work.activity_type)) return undefined
  const by = isOtherLength(told, work) ? work.length_told : doneBy(told, work)
  return typeof by === 'string' ? told.at : by
}

/**
 * A work of another length began when it did, unless it would last into the next one or into the future: then it began earlier.
 * Before dawn it did so only where nothing else can be true.
 */
function besideOthers(span: Span, stoodUntil: Date, others: readonly Span[], at: Date): Span {
  // the next one may have been put right before
  const begun = others.map(({ from_date }) => toMinute(from_date)).filter(begin => begin > span.from_date)
  const to_date = new Date(Math.min(+stoodUntil, ...begun.map(Number)))
  const earlier = { from_date: endAfter(to_date, minutesBetween(span.to_date, span.from_date)), to_date }
  const isPast = ({ to_date }: Span) => to_date <= at
  const isFree = ({ from_date, to_date }: Span) =>
    !others.some(other => toMinute(other.from_date) < to_date && toMinute(other.to_date) > from_date)
  const isSameDay = ({ from_date }: Span) => from_date >= firstBegin(span.from_date)
  const possible = [span, earlier].filter(isPast)
  return possible.find(each => isFree(each) && isSameDay(each)) ?? possible[0] ?? span
}

/** Nobody does two works at once: beside the `others` of the same person there is room for what has no hours of its own. */
export function timesTold(told: ToldTime, work: TimedWork, others: readonly Hours[] = [], since?: Date): Times {
  const { begin, end, minutes } = factsByNow(told, work)
  const { as, at } = told
  const isPlan = work.done === false
  // a new plan is for its day, and what was planned for later has ended by now
  const settled = isPlan ? as === 'opened' && dayAlone(told.came) : as === 'planned' && timesOfFinished(told.came, at)
  const came = { ...told.came, ...settled }
  if (minutes === undefined)
    return {
      from_date: begin === undefined ? beginBefore(end, came, told, work) : begin,
      to_date: end === undefined ? endFrom(begin, came, work) : end,
    }
  const by = doneBy(told, work)
  const to_date = by ? usualEndOfWork(others, by, minutes, since) : end
  if (to_date) return { from_date: endAfter(to_date, -minutes), to_date }
  const from_date = begin ?? countedFrom(told)
  if (!from_date) return came
  const span = { from_date, to_date: endOfLength(from_date, minutes, work) }
  if (!isOtherLength(told, work)) return span
  const typed = others.filter(({ length_told }) => !length_told)
  const place = besideOthers(span, toMinute(came.to_date!), typed, at)
  return placeBeside({ ...place, length_told: work.length_told }, others)
}

function endOfLength(begin: Date, minutes: number, work: TimedWork): Date {
  const span = spanOf(work)
  if (!work.shifts?.length || !span) return endAfter(begin, minutes)
  const to_date = addDays(span.to_date, daysBetween(span.from_date, begin))
  return endWorked({ ...work, from_date: begin, to_date }, minutes)
}

/** When a work ends of which only the beginning is told, if that: animals are there until now. */
function endFrom(begin: Moment, came: Times, work: TimedWork): Moment {
  const span = spanOf(came)
  if (!begin || !span) return came.to_date
  if (!isMoment(span)) return endOfBegun(begin, { ...work, ...span })
  return isWithHerd(work.activity_type) && work.done !== false && begin < span.to_date ? span.to_date : begin
}

/** When a work had begun of which only the end is told, if that. */
function beginBefore(end: Moment, { from_date }: Times, { came, as }: ToldTime, { activity_type }: TimedWork): Moment {
  if (!from_date || !end) return from_date
  const isStay = isWithHerd(activity_type)
  if (from_date < end && (isStay || (as !== 'opened' && !isDayAlone(came)))) return from_date
  const morning = localInstant([dayOf(from_date), dayOf(end)].sort()[0]!, MORNING)
  const isUsual = isShift(morning, end) || dayOf(morning) < dayOf(end)
  return isUsual && !isStay ? morning : end
}
