import { type Day, dayOf } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'

const MINUTE = 60_000

/** Work is written down to the minute. */
export const toMinute = (date: Date): Date => new Date(Math.floor(date.getTime() / MINUTE) * MINUTE)

/** Whole minutes; fewer than none for work that ends before it begins. */
export const minutesBetween = (from: Date, to: Date): number =>
  (toMinute(to).getTime() - toMinute(from).getTime()) / MINUTE

interface Land {
  land_area_id?: string | null | undefined
  covered_area?: number | string | null | undefined
}
interface Shift {
  from_date: Date
  to_date: Date
  activity_type?: string | null | undefined
  driver_id?: string | null | undefined
  coworkers?: readonly string[] | null | undefined
  /** The record in which it was entered, of a merged one. */
  work_id?: string | undefined
  land_areas?: readonly Land[] | null | undefined
}
type Worked = Shift & { shifts?: readonly Shift[] | null | undefined }

const peopleIn = ({ driver_id, coworkers }: Shift) => [driver_id || '', ...(coworkers ?? [])]
const peopleOf = (shift: Shift) => peopleIn(shift).join()

/**
 * When a work was done, by whom, and what it was. A merged record lasts from its first work to its last, and nobody worked
 * in the pauses between them.
 */
export function shiftsOf({ shifts, ...whole }: Worked): readonly Shift[] {
  const left = between(putRight(shifts ?? [], whole), whole)
  return left.length ? left : [whole]
}

/**
 * A merged record names the people and the kind of its first work, and whoever puts these right in it does so for all that
 * said the same; whoever takes all people out of it takes out everybody.
 */
function putRight(shifts: readonly Shift[], whole: Shift): Shift[] {
  const { activity_type, driver_id, coworkers } = whole
  const [first] = shifts
  if (!first) return []
  const isCorrected = activity_type !== first.activity_type
  const isNobodys = !!peopleOf(first) && !peopleOf(whole)
  return shifts.map(shift => ({
    ...shift,
    activity_type: isCorrected ? activity_type : (shift.activity_type ?? activity_type),
    ...((isNobodys || peopleOf(shift) === peopleOf(first)) && { driver_id, coworkers }),
  }))
}

/** Whoever has driven animals to their pasture doesn't stay with them for days. */
export const isWithHerd = (type: string | null | undefined): boolean =>
  type === ActivityType.STALLING || type === ActivityType.PASTURING

/** Minutes. A shorter drive leads to a work or back from it, and says nothing of other work. */
const LONGEST_WAY = 30

/** Whether it took its people the whole time, so that they did no other work then. */
export const keepsBusy = ({ activity_type, from_date, to_date }: Shift): boolean =>
  !isWithHerd(activity_type) &&
  !(activity_type === ActivityType.TRANSPORT && minutesBetween(from_date, to_date) <= LONGEST_WAY)

/** When its people were at work. The stay of a herd is nobody's shift, whoever is named in it. */
export const hoursOfPeople = (work: Worked): readonly Shift[] =>
  shiftsOf(work).filter(({ activity_type }) => !isWithHerd(activity_type))

/** Minutes of those who did parts of a merged work and aren't named in the whole. */
export function minutesOfOthers(work: Worked): Map<string, number> {
  const [named, minutes] = [peopleIn(work), new Map<string, number>()]
  for (const shift of hoursOfPeople(work))
    for (const id of peopleIn(shift).filter(id => id && !named.includes(id)))
      minutes.set(id, (minutes.get(id) ?? 0) + minutesBetween(shift.from_date, shift.to_date))
  return minutes
}

function movedBy<S extends Shift>(milliseconds: number, shifts: readonly S[]): S[] {
  const moved = (date: Date) => new Date(date.getTime() + milliseconds)
  return shifts.map(shift => ({ ...shift, from_date: moved(shift.from_date), to_date: moved(shift.to_date) }))
}

/** Shifts go along with a whole that is moved to another time: it may be cut or gone on with there later. */
export function movedAlong<S extends Shift>(shifts: readonly S[], before: Times, now: Times): S[] {
  const moved = toMinute(now.from_date).getTime() - toMinute(before.from_date).getTime()
  return movedBy(minutesBetween(before.to_date, now.to_date) * MINUTE === moved ? moved : 0, shifts)
}

/** Shifts as they were once the whole has got other times: all of them moved, or its first and last cut or gone on with. */
function between(shifts: readonly Shift[], { from_date, to_date }: Shift): readonly Shift[] {
  if (!shifts.length) return []
  const span = (of: readonly Shift[]) => [
    Math.min(...of.map(shift => toMinute(shift.from_date).getTime())),
    Math.max(...of.map(shift => toMinute(shift.to_date).getTime())),
  ]
  const [from, to] = span([{ from_date, to_date }]) as [number, number]
  const [began, ended] = span(shifts) as [number, number]
  if (from === began && to === ended) return shifts
  if (from - began === to - ended) return movedBy(from - began, shifts)
  const left = shifts.filter(shift => shift.to_date.getTime() > from && shift.from_date.getTime() < to)
  const [first, last] = span(left) as [number, number]
  return left.map(shift => ({
    ...shift,
    from_date: shift.from_date.getTime() < Math.max(first, from) + MINUTE ? from_date : shift.from_date,
    to_date: shift.to_date.getTime() >= Math.min(last, to) ? to_date : shift.to_date,
  }))
}

const HOUR = 60 * MINUTE
/** Nobody works longer in one go. What lasts longer is a stay of animals. */
const LONGEST_SHIFT = 16 * HOUR
const LONGEST_NIGHT = 10 * HOUR
/** Who counts the days of a work one by one ends here: a mistyped year brings millions. */
const MOST_DAYS = 1000

/** The end of a work for whoever counts its days; `most` is for those that count them for each person and work. */
export const countedEnd = (from: Date, to: Date, most = MOST_DAYS): Date =>
  new Date(Math.min(to.getTime(), from.getTime() + most * 24 * HOUR))

type Times = Pick<Shift, 'from_date' | 'to_date'>
export const isOfShifts = ({ shifts, from_date, to_date }: Times & Pick<Worked, 'shifts'>) =>
  !!shifts?.length || to_date.getTime() - from_date.getTime() <= LONGEST_SHIFT

/** The last day of a work. What goes on after midnight belongs to the evening on which it was begun. */
export const endDayOf = (shift: Times): Day => dayOf(isOfShifts(shift) ? shift.from_date : shift.to_date)

/** What was begun in the evening may have gone on until morning, though not until noon. */
export const isOneNight = (from: Date, to: Date): boolean => from < to && to.getTime() - from.getTime() <= LONGEST_NIGHT

/**
 * When a work ends that turns out to have begun at another time; nothing where its end stays. What was done on one day was
 * done on the other, and nothing ends before it begins; else only the beginning was wrong.
 */
export function movedEnd(work: Times & Pick<Worked, 'shifts'>, begin: Date): Date | undefined {
  const { from_date, to_date } = work
  const length = minutesBetween(from_date, to_date)
  // of a merged one only the first shift can have begun later; the others would lose their hours
  const firstEnd = shiftsOf(work).reduce((one, other) => (other.from_date < one.from_date ? other : one)).to_date
  const isSameNight = isOneNight(begin, firstEnd)
  const isCut = begin > from_date && begin < firstEnd
  const isMoved = isOfShifts(work) && !isCut && !isSameNight && dayOf(begin) !== dayOf(from_date)
  const moves = isMoved || begin > to_date
  return length >= 0 && moves ? endAfter(begin, length) : undefined
}

/** When a work began that turns out to have ended at another time; nothing where its beginning stays. */
export function movedBegin(work: Times & Pick<Worked, 'shifts'>, end: Date): Date | undefined {
  const { from_date, to_date } = work
  const length = minutesBetween(from_date, to_date)
  const lastBegin = shiftsOf(work).reduce((one, other) => (other.to_date > one.to_date ? other : one)).from_date
  const isSameNight = isOneNight(lastBegin, end)
  const isCut = end > lastBegin && end < to_date
  const isMoved = isOfShifts(work) && !isCut && !isSameNight && dayOf(end) !== dayOf(to_date)
  const moves = isMoved || end < from_date
  return length >= 0 && moves ? endAfter(end, -length) : undefined
}

/**
 * Which of the works one of these people had a part in at the same time, to the minute, and who it was. Work that was
 * ticked off without its time says nothing of when it was.
 */
export function busyWith(
  { from_date, to_date }: { from_date: Date; to_date: Date },
  people: readonly string[],
  works: readonly Worked[],
): (Shift & { person: string }) | undefined {
  const [from, to] = [toMinute(from_date), toMinute(to_date)]
  if (from >= to) return undefined
  for (const shift of works.flatMap(hoursOfPeople)) {
    const person = people.find(id => id === shift.driver_id || shift.coworkers?.includes(id))
    const [began, ended] = [toMinute(shift.from_date), toMinute(shift.to_date)]
    if (person && began < ended && began < to && ended > from) return { ...shift, person }
  }
  return undefined
}

/** Milliseconds that a work took, as a GPS unit tells them. */
export const timeWorked = (work: Worked): number =>
  shiftsOf(work).reduce((sum, { from_date, to_date }) => sum + to_date.getTime() - from_date.getTime(), 0)

/** How long a work took, to the minute. */
export const minutesWorked = (work: Worked): number =>
  shiftsOf(work).reduce((sum, { from_date, to_date }) => sum + minutesBetween(from_date, to_date), 0)

/**
 * When a merged work ends that took so many minutes, with as many of its shifts as fit: nobody works in its pauses, and those
 * side by side add up.
 */
export function endWorked(work: Worked, minutes: number): Date {
  const { from_date, to_date } = work
  if (minutesWorked(work) === minutes) return to_date
  const worked = (length: number) => minutesWorked({ ...work, to_date: endAfter(from_date, length) })
  const shifts = work.shifts ?? []
  const bounds = shifts.flatMap(shift => [shift.from_date, shift.to_date]).map(date => minutesBetween(from_date, date))
  let most = Math.max(0, ...bounds) + minutes
  // between two bounds it grows with its length
  for (const bound of [...new Set(bounds)].sort((one, other) => other - one)) {
    let least = bound + 1
    const isThere = worked(least) <= minutes && worked(most) >= minutes
    while (isThere && least < most) {
      const middle = (least + most) >> 1
      if (worked(middle) < minutes) least = middle + 1
      else most = middle
    }
    if (isThere) return endAfter(from_date, least)
    most = bound
  }
  return endAfter(from_date, minutes)
}

const twoDigits = (number: number) => String(number).padStart(2, '0')

/** "01:45", and "100:05" for days on end. */
export function writeDuration(minutes: number): string {
  const [whole, rest] = [Math.floor(Math.abs(minutes) / 60), Math.abs(minutes) % 60]
  return `${minutes < 0 ? '-' : ''}${twoDigits(whole)}:${twoDigits(rest)}`
}

/**
 * Minutes that three digits may mean: "130" is read off a clock. Whoever counts minutes has whole half hours, as "180", and
 * "120" may be either.
 */
export function lengthsOf(text: string, mostHours = 24): number[] {
  const [typed, hours, rest] = /^([1-9])(\d\d)$/.exec(text.trim())?.map(Number) ?? []
  if (!typed) return []
  const onClock = rest! < 60 ? [hours! * 60 + rest!] : []
  // a clock's whole quarters are what most lengths are rounded to
  const isCounted = typed > mostHours && typed % 30 === 0 && !(onClock.length && rest! % 15 === 0)
  return isCounted ? [...onClock, typed] : onClock
}

/**
 * Minutes of a typed "01:45" or "145", or of "3" or "2,5" hours; nothing for what isn't finished yet, nor for "2,30", by which
 * one means half an hour and another a third, or for "120". "45" are minutes, as nobody works for more than `mostHours`.
 */
export function readDuration(text: string, mostHours = 24): number | undefined {
  const typed = text.trim()
  const [length, other] = lengthsOf(typed, mostHours)
  if (length) return other ? undefined : length
  if (/^\d{1,4}[,.](\d|25|50|75)$/.test(typed)) return Math.round(Number(typed.replace(',', '.')) * 60)
  if (/^\d\d$/.test(typed) && Number(typed) > mostHours) return Number(typed)
  const [, hours, minutes = 0] = /^(\d{1,2}|\d{3,4}(?=:))(?::(\d{2}))?$/.exec(typed) ?? []
  return hours === undefined ? undefined : Number(hours) * 60 + Number(minutes)
}

/** Puts the colon where it is left out: phones hide it on another page of their keyboard. Of "130" nobody knows yet where. */
export const withColon = (text: string): string => text.replace(/^(\d\d)(\d\d)$/, '$1:$2')

export const endAfter = (from: Date, minutes: number): Date => new Date(toMinute(from).getTime() + minutes * MINUTE)
