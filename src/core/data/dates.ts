import { farmTime, instantAt } from './clock.ts'

/** A day as text, "yyyy-MM-dd"; "" stands for none. */
export type Day = string
export type DateLike = Date | string | null | undefined

const two = (number: number) => (number < 10 ? `0${number}` : String(number))

const withoutZone = /^(\d{4})-(\d\d)-(\d\d)(?:[T ](\d\d):(\d\d)(?::(\d\d)(?:\.(\d{3}))?)?)?$/

/** An instant from what records and screens hold; a day stands for its first local moment. */
export function toDate(value: DateLike): Date | undefined {
  if (!value) return undefined
  const local = typeof value === 'string' ? withoutZone.exec(value) : null
  const [year = 0, month = 1, ...rest] = local?.slice(1).map(part => Number(part ?? 0)) ?? []
  const date = local && month <= 12 ? instantAt(year, month, ...rest) : new Date(value)
  return Number.isNaN(date.getTime()) ? undefined : date
}

/** The local day of an instant. 00:00 UTC, which is how date fields hand over a day, is the same day here. */
export function dayOf(value: DateLike): Day {
  const date = value instanceof Date ? value : toDate(value)
  return date && !Number.isNaN(date.getTime()) ? shownDay(farmTime(date)) : ''
}
const shownDay = (shown: Date): Day =>
  `${String(shown.getUTCFullYear()).padStart(4, '0')}-${two(shown.getUTCMonth() + 1)}-${two(shown.getUTCDate())}`

export const utcMidnight = (day: Day): Date => new Date(`${day}T00:00:00Z`)

/** A day and a time of day on the farm's clock. */
export const localInstant = (day: Day, time = '00:00'): Date => toDate(`${day}T${time}`) ?? new Date(NaN)

export const startOfDay = (value: Date | Day): Date => localInstant(dayOf(value))
export const endOfDay = (value: Date | Day): Date => localInstant(dayOf(value), '23:59:59.999')

/** The same time of day some days later; a day of 23 or 25 hours counts as one. */
export function addDays(date: Date, days: number): Date {
  const shown = farmTime(date)
  const time = [shown.getUTCHours(), shown.getUTCMinutes(), shown.getUTCSeconds(), shown.getUTCMilliseconds()]
  return instantAt(shown.getUTCFullYear(), shown.getUTCMonth() + 1, shown.getUTCDate() + days, ...time)
}

export const daysBetween = (from: Date, to: Date): number =>
  Math.round((utcMidnight(dayOf(to)).getTime() - utcMidnight(dayOf(from)).getTime()) / 86_400_000)

/** Whole seconds from the earlier to the later instant, as reports add them up; 0 for a period that runs backwards. */
export function differenceInSecondsNormalized(later: DateLike, earlier: DateLike): number {
  const seconds = ((toDate(later)?.getTime() ?? NaN) - (toDate(earlier)?.getTime() ?? NaN)) / 1000
  return seconds > 0 ? Math.round(seconds) : 0
}

/** Of what the farm's clock shows. */
const pieces: Record<string, (date: Date) => string> = {
  yyyy: date => String(date.getUTCFullYear()).padStart(4, '0'),
  yy: date => two(date.getUTCFullYear() % 100),
  MM: date => two(date.getUTCMonth() + 1),
  dd: date => two(date.getUTCDate()),
  HH: date => two(date.getUTCHours()),
  mm: date => two(date.getUTCMinutes()),
  ss: date => two(date.getUTCSeconds()),
}
const piece = /yyyy|yy|MM|dd|HH|mm|ss/g
/** Some screens write the pattern in capitals, "DD.MM.YYYY". */
const inSmallLetters = (pattern: string) => pattern.replace(/[DY]/g, letter => letter.toLowerCase())

/** "dd.MM.yyyy HH:mm"; nothing for no date. */
export function writeDate(value?: DateLike, pattern = 'dd.MM.yyyy'): string {
  const date = toDate(value)
  if (!date) return ''
  const shown = farmTime(date)
  return inSmallLetters(pattern).replace(piece, name => pieces[name]!(shown))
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
  return instantAt(year, part('MM', 1), part('dd', 1), part('HH', 0), part('mm', 0), part('ss', 0))
}

/** A typed "05.03.2021", or "05.03." of a given year. Days beyond a month's end carry over into the next month. */
export function readDay(text: string, yearMeant?: number): Day | undefined {
  const shape = yearMeant === undefined ? /^(\d\d)\.(\d\d)\.(\d{4})$/ : /^(\d\d)\.(\d\d)\.$/
  const found = shape.exec(text)
  if (!found) return undefined
  return shownDay(new Date(Date.UTC(yearMeant ?? Number(found[3]), Number(found[2]) - 1, Number(found[1]))))
}
