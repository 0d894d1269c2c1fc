import { addDays, dayOf, daysBetween, localInstant, startOfDay } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { timesOfFinished } from './finishing.ts'
import { endAfter, endWorked, isOfShifts, isWithHerd, minutesBetween, movedEnd, toMinute } from './workTime.ts'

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

/** From when on the hours count that somebody tells. */
function beginOf({ came, as, at }: ToldTime): Day {
  const [day, today] = [dayOf(came.from_date), dayOf(at)]
  if (!isDayAlone(came) && !(as === 'opened' && day > today)) return came.from_date
  return day === today ? toMinute(at) : localInstant(day, MORNING)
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
  const wasDone = !!stored && stored.done !== false
  if (!isMoment(came)) {
    // hours of a work that was done have been told before
    const facts: Fact[] = wasDone
      ? [
          ['begin', from_date ?? null],
          ['end', to_date ?? null],
        ]
      : []
    return { came, as: 'planned', at, facts }
  }
  const as = !stored ? 'opened' : wasDone && isWrittenDownAt(from_date, stored) ? 'done' : 'planned'
  return { came, as, at, facts: [] }
}

/** Where three are told, the beginning stays, and of the others the newer. */
export function withFact(told: ToldTime, said: Fact, work: TimedWork): ToldTime {
  const fact = overMorning(told, said, work)
  const [name, value] = fact
  const { from_date, activity_type, shifts, done } = work
  // whoever chooses another day and leaves an hour as it stood there, which he never told, hasn't said when it began; animals
  // have been there ever since
  const isOpen = told.as === 'opened' && !isWithHerd(activity_type) && told.facts.every(([fact]) => fact === 'minutes')
  const isProposed = done === false || isOpen
  const days = name === 'begin' && value && from_date && isProposed ? daysBetween(from_date, value) : 0
  if (days && Number(toMinute(addDays(from_date!, days))) === Number(value)) return toldDaysLater(told, days)
  const others = told.facts.filter(other => other[0] !== name && other[1] !== null)
  const kept = others.find(([other]) => other === 'begin') ?? others.at(-1)
  if (!kept) return { ...told, facts: [fact] }
  const [other, end] = kept
  const isStay = activity_type === ActivityType.STALLING && Number(value) < Number(end)
  // an end that was told before any beginning has its own day
  const isFirst = told.as === 'opened' && factsOf(told).begin === undefined && Number(value) < Number(end)
  const moved =
    name === 'begin' && other === 'end' && value && end && from_date && !isStay && !isFirst
      ? movedEnd({ from_date, to_date: throughNight(from_date, end).to_date, shifts }, value)
      : undefined
  return { ...told, facts: [moved ? ['end', moved] : kept, fact] }
}

/** Whoever writes another hour over an end on the next morning may mean one of the evening too. */
function overMorning(told: ToldTime, fact: Fact, { from_date, to_date, shifts }: TimedWork): Fact {
  const [name, value] = fact
  if (name !== 'end' || !value || !from_date || !to_date || dayOf(value) !== dayOf(to_date)) return fact
  const evening = addDays(value, -1)
  const { end } = factsOf(told)
  const isTaken = !!end && daysBetween(end, to_date) === 1
  const isNight = daysBetween(from_date, to_date) === 1 && isOfShifts({ from_date, to_date, shifts })
  const isLonger = evening > from_date && !isOfShifts({ from_date, to_date: value, shifts })
  return isTaken || (isNight && isLonger) ? [name, evening] : fact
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

/**
 * The moment by which a work was done of which only the length is told. Nothing where that counts from its beginning: a
 * plan lies ahead, and animals stay in their stalls for days.
 */
export function doneBy(told: ToldTime, { activity_type, done }: TimedWork): Date | undefined {
  const { begin, end, minutes } = factsOf(told)
  const { came, as, at } = told
  const start = beginOf(told)
  if (minutes === undefined || begin || end || !start) return undefined
  if (done === false || activity_type === ActivityType.STALLING) return undefined
  if (start > at) return at
  const isToday = dayOf(start) === dayOf(at)
  if (as === 'done') return start
  const stop = endAfter(start, minutes)
  // what is written down for an earlier day was done on that day: before this hour, or after it where that has no room
  const hasRoomBefore = !isToday && dayOf(endAfter(start, -minutes)) === dayOf(start)
  const runsOver = isMoment(came) && dayOf(stop) !== dayOf(start)
  if (hasRoomBefore && (as === 'opened' || runsOver)) return start
  return stop > at ? at : undefined
}

/** `endBy` finds room for so many minutes before a moment. */
export function timesTold(
  told: ToldTime,
  work: TimedWork,
  endBy: (moment: Date, minutes: number) => Date = toMinute,
): Times {
  const { begin, end, minutes } = factsOf(told)
  const settled =
    work.done !== false ? timesOfFinished(told.came, told.at) : told.as === 'opened' && dayAlone(told.came)
  const known = { ...told.came, ...settled }
  const by = doneBy(told, work)
  if (by && minutes !== undefined) {
    const to_date = endBy(by, minutes)
    return { from_date: endAfter(to_date, -minutes), to_date }
  }
  if (end !== undefined && begin === undefined)
    return {
      from_date: end && (minutes === undefined ? beginBefore(end, known, work) : endAfter(end, -minutes)),
      to_date: end,
    }
  const from_date = begin === undefined ? beginOf(told) : begin
  if (minutes !== undefined && from_date) {
    const whole = { ...work, from_date, to_date: endFrom(from_date, known, work) ?? from_date }
    return { from_date, to_date: work.shifts?.length ? endWorked(whole, minutes) : endAfter(from_date, minutes) }
  }
  if (begin === undefined) return known
  if (end === undefined) return { from_date: begin, to_date: endFrom(begin, known, work) }
  return begin && end
    ? throughNight(begin, end, work.done === false ? undefined : told.at)
    : { from_date: begin, to_date: end }
}

/**
 * Nobody has worked since midnight because he knows when he has ended, nor began only afterwards: the hour at which a work
 * was planned or opened says nothing then.
 */
function beginBefore(end: Date, known: Times, { activity_type }: TimedWork): Day {
  const { from_date } = known
  const isLate = isMoment(known) && end < from_date!
  if (isWithHerd(activity_type) || !(isDayAlone(known) || isLate)) return from_date
  const morning = localInstant(dayOf(isLate ? end : from_date), MORNING)
  return morning < end ? morning : end
}

/**
 * Whoever has told the beginning and then an earlier hour for the end has worked into the next day, or since the day before
 * where nobody can have begun yet (`latest`).
 */
function throughNight(begin: Date, end: Date, latest = begin): { from_date: Date; to_date: Date } {
  const times = { from_date: begin, to_date: end }
  const night = begin > latest ? { ...times, from_date: addDays(begin, -1) } : { ...times, to_date: addDays(end, 1) }
  return end < begin && dayOf(end) === dayOf(begin) && isOfShifts(night) ? night : times
}

/** When a work ends of which only the beginning is told. */
function endFrom(begin: Day, { from_date, to_date }: Times, { activity_type, shifts }: TimedWork): Day {
  if (!begin || !from_date || !to_date) return to_date
  const isOpen = isMoment({ from_date, to_date })
  // a herd has been there ever since
  const isStay = activity_type === ActivityType.STALLING || (isOpen && isWithHerd(activity_type))
  if (isStay && begin < to_date) return to_date
  return isOpen ? begin : (movedEnd({ from_date, to_date, shifts }, begin) ?? to_date)
}
