import { addDays, dayOf, daysBetween, localInstant, startOfDay } from '../../core/data/dates.ts'
import { timesOfFinished } from './finishing.ts'
import {
  endAfter,
  endWorked,
  isOfShifts,
  isWithHerd,
  minutesBetween,
  movedBegin,
  movedEnd,
  toMinute,
} from './workTime.ts'

// The times of a work follow from what somebody has told of them, in whichever order that was.

type Day = Date | null | undefined
interface Times {
  from_date?: Day
  to_date?: Day
}
type Fact = readonly ['begin' | 'end', Date | null] | readonly ['minutes', number]

export interface ToldTime {
  /** The times of the work before that. */
  came: Times
  /** What these stand for: a plan, the moment at which a new work was opened, or that by which a stored one was done. */
  as: 'planned' | 'opened' | 'done'
  /** When the last was told: nobody has worked later than that. */
  at: Date
  /** Two of beginning, end and length at most, the newest last; the third follows from them. */
  facts: readonly Fact[]
}

interface TimedWork extends Times {
  activity_type?: string | null | undefined
  done?: boolean | undefined
  shifts?: Parameters<typeof movedEnd>[0]['shifts']
  told?: ToldTime | undefined
}
interface StoredWork {
  done?: boolean | undefined
  deadline?: Day
  created?: Date | undefined
}

const isMoment = ({ from_date, to_date }: Times) => !!from_date && !!to_date && minutesBetween(from_date, to_date) === 0

/** When a day's work begins, as long as nobody says otherwise. */
export const MORNING = '07:00'

/** A plan for a day has no hour of its own, and stands at the day's beginning. */
export const isDayAlone = (work: Times): boolean =>
  isMoment(work) && Number(work.from_date) === Number(startOfDay(work.from_date!))
export function dayAlone(work: Times): Times {
  const day = isMoment(work) && startOfDay(work.from_date!)
  return day ? { from_date: day, to_date: day } : {}
}

/** Whoever writes down what he has done, and leaves its hours for later, has ended it by then. */
function isWrittenDownAt(moment: Day, { deadline, created }: StoredWork): boolean {
  const passed = moment && created ? minutesBetween(moment, created) : -1
  return !deadline && passed >= 0 && passed < 60
}

/** What is known of the time of a work that is opened, or gone on with. */
export function toldSoFar(work: TimedWork, stored: StoredWork | undefined, at = new Date()): ToldTime {
  if (work.told) return { ...work.told, at }
  const { from_date, to_date } = work
  const came = { from_date, to_date }
  const wasDone = !!stored && stored.done !== false && (!isMoment(came) || isWrittenDownAt(from_date, stored))
  return { came, as: wasDone ? 'done' : !stored && isMoment(came) ? 'opened' : 'planned', at, facts: [] }
}

interface Span {
  from_date: Date
  to_date: Date
}
const spanOf = ({ from_date, to_date }: Times): Span | undefined =>
  from_date && to_date ? { from_date, to_date } : undefined
const later = ({ from_date, to_date }: Span, days: number): Span => ({
  from_date: addDays(from_date, days),
  to_date: addDays(to_date, days),
})
const isShift = (span: Span) => span.from_date <= span.to_date && isOfShifts(span)

/** A herd stays from one day to another. */
const isStay = ({ activity_type, done }: TimedWork) => done !== false && isWithHerd(activity_type)
const isOneShift = (span: Span, work: TimedWork) => !isStay(work) && isOfShifts(span)

/** An hour alone, told as the end of a shift, is the first such hour after its beginning. */
const endOfShift = (from_date: Date, hour: Date) =>
  [0, 1]
    .map(days => addDays(hour, daysBetween(hour, from_date) + days))
    .find(to_date => isShift({ from_date, to_date }))

/** Where three are told, the beginning stays, and of the others the newer. */
function joined(told: ToldTime, fact: Fact): ToldTime {
  const others = told.facts.filter(([name, value]) => name !== fact[0] && value !== null)
  const kept = others.find(([name]) => name === 'begin') ?? others.at(-1)
  return { ...told, facts: kept ? [kept, fact] : [fact] }
}

/** `work` has the times that stand in the form, where somebody has chosen another day or hour. */
export function withFact(told: ToldTime, fact: Fact, work: TimedWork): ToldTime {
  const [name, value] = fact
  const shown = spanOf(work)
  if (name === 'minutes' || !value || !shown) return joined(told, fact)
  const { from_date, to_date } = shown
  const hour = name === 'begin' ? from_date : to_date
  const days = daysBetween(hour, value)
  const isHourLeft = Number(addDays(toMinute(hour), days)) === Number(value)
  // whoever leaves an hour as it stood there hasn't told it
  if (isHourLeft && !days) return told
  const isBegun = !!factsOf(told).begin
  const isBefore = name === 'end' && isBegun && value < from_date
  if (days && (isHourLeft || isBefore) && isDayOfWhole(told, name, value, work))
    return withFact(onDayOf(value, days, told, work), fact, { ...work, ...later(shown, days) })
  if (name === 'begin') {
    if (isHourLeft && isStay(work) && !isBegun) return staysSince(value, told)
    const end = isOneShift(shown, work) ? endOfShift(value, to_date) : undefined
    return joined(asShown(told, { from_date, to_date: end ?? to_date }), fact)
  }
  const hadHours = !told.facts.length && !isMoment(shown) && isOneShift(shown, work)
  const end = !days && (isBegun || hadHours) ? endOfShift(from_date, value) : undefined
  return joined(asShown(told, shown), [name, end ?? value])
}

/** A herd that came on a day whose hour nobody has told was there from its beginning. */
const staysSince = (day: Date, { came, ...told }: ToldTime): ToldTime => ({
  ...told,
  as: 'done',
  came: { ...came, from_date: isMoment(came) ? startOfDay(day) : day },
})

/** Hours that were told as today's may stand in the form as those of last night. */
const asShown = (told: ToldTime, { from_date, to_date }: Times): ToldTime => ({
  ...told,
  facts: told.facts.map(fact =>
    fact[0] === 'minutes' || !fact[1] ? fact : [fact[0], (fact[0] === 'begin' ? from_date : to_date) ?? null],
  ),
})

/** Whether a day that is chosen for the beginning or the end is that of the whole work. */
function isDayOfWhole(told: ToldTime, name: 'begin' | 'end', value: Date, work: TimedWork): boolean {
  const { from_date, to_date, shifts } = work as TimedWork & Span
  if (isStay(work)) return name === 'begin' && dayOf(value) > dayOf(to_date)
  const isOfBoth = name === 'begin' || value < from_date || !factsOf(told).begin
  return isOfBoth && isOfShifts({ from_date, to_date, shifts })
}
function onDayOf(value: Date, days: number, told: ToldTime, work: TimedWork): ToldTime {
  const hasHours = told.facts.some(([name]) => name !== 'minutes')
  const begin = hasHours ? addDays(work.from_date!, days) : value
  const { facts } = toldDaysLater(asShown(told, work), days)
  return { ...toldDaysLater(told, daysBetween(told.came.from_date ?? begin, begin)), facts }
}

/** The same on another day. */
export const toldDaysLater = (told: ToldTime, days: number): ToldTime => {
  const later = (date: Day) => date && addDays(date, days)
  return {
    ...told,
    came: { from_date: later(told.came.from_date), to_date: later(told.came.to_date) },
    facts: told.facts.map(fact => (fact[0] === 'minutes' ? fact : [fact[0], later(fact[1]) ?? null])),
  }
}

interface Facts {
  begin?: Date | null
  end?: Date | null
  minutes?: number
}
const factsOf = ({ facts }: ToldTime) => Object.fromEntries(facts) as Facts

/** What is finished sooner than planned is written down as if it were opened now. */
function asFinished(told: ToldTime, { done }: TimedWork): ToldTime {
  const { came, as, at } = told
  const isOpen = as === 'planned' || (as === 'done' && isMoment(came))
  const finished = done !== false && isOpen ? timesOfFinished(came, at) : {}
  return { ...told, as: finished.from_date ? 'opened' : as, came: { ...came, ...finished } }
}

/** When a work begins of which nobody has told that. */
function beginOf({ came, as, at }: ToldTime, { done }: TimedWork, day = dayOf(came.from_date)): Date {
  if (!isMoment(came) || (as === 'planned' && !isDayAlone(came))) return came.from_date!
  if (done !== false || day !== dayOf(at)) return localInstant(day, MORNING)
  return as === 'opened' ? came.from_date! : toMinute(at)
}

/** The moment by which a work was done of which only the length is told. Nothing where that counts from its beginning. */
export function doneBy(given: ToldTime, work: TimedWork): Date | undefined {
  const { begin, end, minutes } = factsOf(given)
  const told = asFinished(given, work)
  const { came, as, at } = told
  const start = came.from_date
  if (minutes === undefined || begin || end || !start || work.done === false) return undefined
  const [day, today] = [dayOf(start), dayOf(at)]
  const stop = endAfter(start, minutes)
  const hasRoom = stop <= at && (!isMoment(came) || dayOf(stop) === day)
  const isBegun = as === 'done' ? !isMoment(came) : as === 'planned' && !isDayAlone(came) && hasRoom
  return isBegun || day > today ? undefined : roomOn(day === today && as !== 'done' ? at : start, minutes, at)
}

/** Work is done on its day, and not in the night before, unless it is written down in that night. */
function roomOn(moment: Date, minutes: number, at: Date): Date {
  const morning = localInstant(dayOf(moment), MORNING)
  if (dayOf(moment) !== dayOf(at)) return new Date(Math.min(+at, Math.max(+moment, +endAfter(morning, minutes))))
  const isOfNight = dayOf(endAfter(moment, -minutes)) !== dayOf(moment)
  return isOfNight && moment >= morning ? roomOn(addDays(moment, -1), minutes, at) : moment
}

/** `endBy` finds room for so many minutes before a moment. */
export function timesTold(
  given: ToldTime,
  work: TimedWork,
  endBy: (moment: Date, minutes: number) => Date = toMinute,
): Times {
  const told = asFinished(given, work)
  const came = spanOf(told.came)
  const { begin = told.came.from_date, end = told.came.to_date } = factsOf(told)
  if (!begin || !end || !came) return { from_date: begin, to_date: end }
  if (!told.facts.length) return work.done === false && told.as === 'opened' ? { ...came, ...dayAlone(came) } : came
  const span = spanTold(told, work, endBy)
  const days = daysOff(span, told, work)
  return days ? spanTold(toldDaysLater(told, days), work, endBy) : span
}

function spanTold(told: ToldTime, work: TimedWork, endBy: (moment: Date, minutes: number) => Date): Span {
  const { begin, end, minutes } = factsOf(told)
  const came = told.came as Span
  if (minutes === undefined) {
    const from_date = begin ?? beginBefore(end!, told, work)
    return { from_date, to_date: end ?? endFrom(from_date, came, work) }
  }
  const by = doneBy(told, work)
  const to_date = by ? endBy(by, minutes) : end
  if (to_date) return { from_date: endAfter(to_date, -minutes), to_date }
  const from_date = begin ?? beginOf(told, work)
  const whole = { ...work, from_date, to_date: endFrom(from_date, came, work) }
  return { from_date, to_date: work.shifts?.length ? endWorked(whole, minutes) : endAfter(from_date, minutes) }
}

/** A night begins on the day of its work. One that is still to come today can only have been the last. */
function daysOff(span: Span, { came, as, at, facts }: ToldTime, work: TimedWork): number {
  const { from_date, to_date } = span
  if (!isShift(span) || dayOf(from_date) === dayOf(to_date)) return 0
  const next = later(span, 1)
  const isBegun = facts.some(([name]) => name === 'begin')
  const isNext = !isBegun && dayOf(next.from_date) === dayOf(came.from_date)
  if (isNext && (work.done === false || next.to_date <= at)) return 1
  const isToCome = work.done !== false && as !== 'done' && from_date > at
  return isToCome && dayOf(from_date) === dayOf(at) ? -1 : 0
}

/** When a work has begun of which only the end is told: nobody has worked since midnight because he knows that. */
function beginBefore(end: Date, told: ToldTime, work: TimedWork): Date {
  const { from_date, to_date } = told.came as Span
  if (isMoment(told.came)) {
    const begins = [beginOf(told, work, dayOf(end)), localInstant(dayOf(end), MORNING)]
    return begins.find(begin => isShift({ from_date: begin, to_date: end })) ?? end
  }
  return movedBegin({ from_date, to_date, shifts: work.shifts }, end) ?? from_date
}

/** When a work ends that turns out to have begun at another time. */
function endFrom(begin: Date, { from_date, to_date }: Span, work: TimedWork): Date {
  if (isStay(work) && begin < to_date) return to_date
  const span = { from_date, to_date, shifts: work.shifts }
  const end = isMoment(span) ? begin : (movedEnd(span, begin) ?? to_date)
  const isLong = isOneShift(span, work) && !isOfShifts({ from_date: begin, to_date: end })
  return isLong ? endAfter(begin, minutesBetween(from_date, to_date)) : end
}
