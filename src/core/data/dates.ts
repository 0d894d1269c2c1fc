/** A day as text, "yyyy-MM-dd"; "" stands for none. */
export type Day = string
export type DateLike = Date | string | null | undefined

const two = (number: number) => String(number).padStart(2, '0')

/** An instant from what records and screens hold; a day stands for its first local moment. */
export function toDate(value: DateLike): Date | undefined {
  if (!value) return undefined
  const date = typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value) ? localInstant(value) : new Date(value)
  return Number.isNaN(date.getTime()) ? undefined : date
}

/** The local day of an instant. 00:00 UTC, which is how date fields hand over a day, is the same day here. */
export function dayOf(value: DateLike): Day {
  const date = toDate(value)
  return date ? `${String(date.getFullYear()).padStart(4, '0')}-${two(date.getMonth() + 1)}-${two(date.getDate())}` : ''
}

export const utcMidnight = (day: Day): Date => new Date(`${day}T00:00:00Z`)

/** A day and a time of day on the farm's clock. */
export const localInstant = (day: Day, time = '00:00'): Date => new Date(`${day}T${time}:00`)

export const startOfDay = (value: Date | Day): Date => localInstant(dayOf(value))

export function endOfDay(value: Date | Day): Date {
  const date = startOfDay(value)
  date.setHours(23, 59, 59, 999)
  return date
}

/** The same time of day some days later; a day of 23 or 25 hours counts as one. */
export function addDays(date: Date, days: number): Date {
  const moved = new Date(date)
  moved.setDate(moved.getDate() + days)
  return moved
}

export const daysBetween = (from: Date, to: Date): number =>
  Math.round((utcMidnight(dayOf(to)).getTime() - utcMidnight(dayOf(from)).getTime()) / 86_400_000)

/** Whole seconds from the earlier to the later instant, as reports add them up; 0 for a period that runs backwards. */
export function differenceInSecondsNormalized(later: DateLike, earlier: DateLike): number {
  const seconds = ((toDate(later)?.getTime() ?? NaN) - (toDate(earlier)?.getTime() ?? NaN)) / 1000
  return seconds > 0 ? Math.round(seconds) : 0
}

const pieces: Record<string, (date: Date) => string> = {
  yyyy: date => String(date.getFullYear()).padStart(4, '0'),
  yy: date => two(date.getFullYear() % 100),
  MM: date => two(date.getMonth() + 1),
  dd: date => two(date.getDate()),
  HH: date => two(date.getHours()),
  mm: date => two(date.getMinutes()),
  ss: date => two(date.getSeconds()),
}
const piece = /yyyy|yy|MM|dd|HH|mm|ss/g
/** Some screens write the pattern in capitals, "DD.MM.YYYY". */
const inSmallLetters = (pattern: string) => pattern.replace(/[DY]/g, letter => letter.toLowerCase())

/** "dd.MM.yyyy HH:mm"; nothing for no date. */
export function writeDate(value?: DateLike, pattern = 'dd.MM.yyyy'): string {
  const date = toDate(value)
  return date ? inSmallLetters(pattern).replace(piece, name => pieces[name]!(date)) : ''
}

/** The local instant that a text in the given pattern stands for. */
export function readDate(text: string, pattern: string): Date | undefined {
  const names: string[] = []
  const shape = inSmallLetters(pattern)
    .replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
    .replace(piece, name => {
      names.push(name)
      return `(\\d{${name.length}})`
    })
  const found = new RegExp(`^${shape}$`).exec(text)
  if (!found) return undefined
  const part = (name: string, otherwise: number) => {
    const place = names.indexOf(name)
    return place < 0 ? otherwise : Number(found[place + 1])
  }
  const year = part('yyyy', 2000 + part('yy', 0))
  return new Date(year, part('MM', 1) - 1, part('dd', 1), part('HH', 0), part('mm', 0), part('ss', 0))
}

/** A typed "05.03.2021", or "05.03." of a given year. Days beyond a month's end carry over into the next month. */
export function readDay(text: string, yearMeant?: number): Day | undefined {
  const shape = yearMeant === undefined ? /^(\d\d)\.(\d\d)\.(\d{4})$/ : /^(\d\d)\.(\d\d)\.$/
  const found = shape.exec(text)
  if (!found) return undefined
  const date = new Date(2000, 0, 1)
  date.setFullYear(yearMeant ?? Number(found[3]), Number(found[2]) - 1, Number(found[1]))
  return dayOf(date)
}
