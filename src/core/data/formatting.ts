import { language } from '../../platform/data.ts'
import { formatDatesFromToNoYear } from './dateRanges.ts'
import { type DateLike, toDate, writeDate } from './dates.ts'
import { round, writeNumber } from './numbers.ts'

// How numbers, dates and durations are written for the reader. What is missing, or is no number, is an empty text.

export { formatDate, formatDatesFromTo, formatDatesFromToNoYear, formatDatesFromToShort } from './dateRanges.ts'

/** Registers hand over some of their numbers as text. */
export type Amount = number | string | null | undefined

function numberIn(value: Amount): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value.replace(/\s/g, '').replace(',', '.')) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

function written(value: Amount, most: number, least = most): string {
  const number = numberIn(value)
  return number === undefined ? '' : writeNumber(round(number, most) + 0, most, least) // no "-0"
}

/** "1 234,50". Tables and cards show a dash for a number that nobody has entered. */
export const number = (value: Amount, decimals = 2): string => written(value, decimals) || '-'

export const wholeNumber = (value: Amount): string => written(value, 0)
export const basePreciseNumber = (value: Amount): string => written(value, 1)
/**
 * Hectares of land as the registry tells them, to the are: "31,44". Every screen shows a field by this; with decimals of
 * its own on each, one field would have several sizes.
 */
export const formatHectares = (value: Amount): string => written(value, 2)
export const semiPreciseNumber = (value: Amount): string => written(value, 3)
export const preciseNumber = (value: Amount): string => written(value, 4)
export const ultraPreciseNumber = (value: Amount): string => written(value, 6)

/** Money. The second text stands for an amount that is missing. */
export const formatNumber2Digits = (value: Amount, missing = ''): string => written(value, 2) || missing

/** "1 234,50 Kč", kept on one line. */
export const crowns = (amount: Amount): string =>
  [formatNumber2Digits(amount), 'Kč'].join('\u00a0').replace(/^\s.*/, '')

/** No more decimals than the number has. */
export const formatNumber = (value: Amount): string => written(value, 2, 0)
export const toLocaleString = (value: Amount): string => written(value, 3, 0)

export function __localizedNumber(
  value: Amount,
  { minimumFractionDigits = 0, maximumFractionDigits = Math.max(minimumFractionDigits, 3) } = {},
): string {
  return written(value, maximumFractionDigits, minimumFractionDigits)
}

/** Square metres as hectares. */
export function m2toHa(area: Amount): number | undefined {
  const squareMetres = numberIn(area)
  return squareMetres === undefined ? undefined : squareMetres / 10_000
}

/** Number and unit stay on one line. */
const withUnit = (value: string, unit: string) => value && `${value}\u00a0${unit}`

/** "1,5 MB" */
export function humanFilesize(bytes: Amount): string {
  const size = numberIn(bytes)
  if (size === undefined) return ''
  if (size < 1024 ** 2) return withUnit(wholeNumber(Math.ceil(size / 1024)), 'kB')
  return size < 1024 ** 3
    ? withUnit(written(size / 1024 ** 2, 1, 0), 'MB')
    : withUnit(written(size / 1024 ** 3, 1, 0), 'GB')
}

/** "12,35 km" */
export function distanceFormatMtoKm(metres: Amount): string {
  const distance = numberIn(metres)
  return distance === undefined ? '' : withUnit(number(distance / 1000), 'km')
}

/** Metres up to a kilometre, kilometres above. */
export function formatDistance(metres: Amount): string {
  const distance = numberIn(metres)
  return distance === undefined || Math.round(distance) >= 1000
    ? distanceFormatMtoKm(distance)
    : withUnit(wholeNumber(distance), 'm')
}

export const formatDateShort = (date: DateLike): string => writeDate(date)
/** "05.03.2021 07:30"; histories add the seconds. */
export const formatDateTime = (date: DateLike, withSeconds = false): string =>
  writeDate(date, withSeconds ? 'dd.MM.yyyy HH:mm:ss' : 'dd.MM.yyyy HH:mm')
export const formatDateTimeNS = (date: DateLike): string => formatDateTime(date)
/** As the names of exported files hold it; not every system takes a colon there. */
export const formatDateTimeFilename = (date: DateLike): string => writeDate(date, 'yyyy-MM-dd-HH-mm-ss')
export const formatHour = (date: DateLike): string => writeDate(date, 'HH:mm')
export const formatTime = (date: DateLike, withSeconds = false): string =>
  writeDate(date, withSeconds ? 'HH:mm:ss' : 'HH:mm')

const ages = [
  ['year', 365 * 24 * 60],
  ['month', 30 * 24 * 60],
  ['day', 24 * 60],
  ['hour', 60],
  ['minute', 1],
] as const

const agesIn = new Map<string, Intl.RelativeTimeFormat>()
function ageFormat(numeric: 'always' | 'auto'): Intl.RelativeTimeFormat {
  const name = `${language()} ${numeric}`
  const format = agesIn.get(name) ?? new Intl.RelativeTimeFormat(language(), { numeric })
  agesIn.set(name, format)
  return format
}

/** "před 5 minutami", "za 2 dny"; "nyní" within the minute. */
export function dateFrom(date: DateLike): string {
  const instant = toDate(date)
  if (!instant) return ''
  const minutes = (instant.getTime() - Date.now()) / 60_000
  const [unit, size] = ages.find(([, size]) => Math.abs(minutes) >= size) ?? ['second', Infinity]
  const count = Math.trunc(minutes / size) + 0
  return ageFormat(count ? 'always' : 'auto').format(count, unit)
}
export const lastUpdateBefore = dateFrom

/** "8 h 30 min" */
export function formatMinutes(minutes: Amount): string {
  const length = numberIn(minutes)
  if (length === undefined) return ''
  const whole = Math.round(Math.abs(length))
  const [hours, rest] = [Math.floor(whole / 60), whole % 60]
  const parts = [hours && withUnit(wholeNumber(hours), 'h'), (rest || !hours) && withUnit(String(rest), 'min')]
  return (length < 0 && whole ? '-' : '') + parts.filter(Boolean).join(' ')
}

/** Milliseconds, as tracks count them. */
export function formatDuration(milliseconds: Amount): string {
  const length = numberIn(milliseconds)
  return length === undefined ? '' : formatMinutes(length / 60_000)
}

/** The same as markup, in which the numbers stand out from their units. */
export const formatDuration2 = (milliseconds: Amount): string =>
  formatDuration(milliseconds).replace(/[a-z]+/g, unit => `<small>${unit}</small>`)

/** Trackers count their times in seconds. */
const instantOf = (time: DateLike | number) => (typeof time === 'number' ? new Date(time * 1000) : toDate(time))

/** Seconds that a report has added up, in hours even where they fill days: that is how work is paid. */
export const formatDurationDayDiff = (seconds: Amount): string => formatMinutes((numberIn(seconds) ?? NaN) / 60)

/** Time between two instants as "08:30"; a period that has no end yet, or ends before it starts, gives the third text. */
export function formatDurationFromRange(
  from: DateLike | number,
  to: DateLike | number,
  missing = '',
  roundDown = false,
): string {
  const length = ((instantOf(to)?.getTime() ?? NaN) - (instantOf(from)?.getTime() ?? NaN)) / 60_000
  if (!(length >= 0)) return missing
  const minutes = roundDown ? Math.floor(length) : Math.round(length)
  return [Math.floor(minutes / 60), minutes % 60].map(part => String(part).padStart(2, '0')).join(':')
}

/** "05.03. 07:30 - 11:00" of two times in seconds. */
export const formatDatesFromToSecNoYear = (from: number | null | undefined, to?: number | null): string =>
  from ? formatDatesFromToNoYear(instantOf(from), to ? instantOf(to) : undefined) : ''
