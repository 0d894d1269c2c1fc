/*
 * Writes a period as one short text through `writeDate`, so days and times are those of the farm's
 * clock. The range functions return '' without a start and leave out of the second half what would
 * repeat the first. They differ in which ends they treat as missing.
 */
import { type DateLike, dayOf, toDate, writeDate } from './dates.ts'
import { isOpenEnd } from './registry.ts'

const DATE = 'dd.MM.yyyy'
const DATE_TIME = 'dd.MM.yyyy HH:mm'
const DAY_TIME = 'dd.MM. HH:mm'

/**
 * Two missing or unreadable dates count as equal, since both sides are then undefined.
 */
const sameInstant = (a: DateLike, b: DateLike) => toDate(a)?.getTime() === toDate(b)?.getTime()

export const formatDate = (date: DateLike, pattern = DATE): string => writeDate(date, pattern)

/** "05.03.2021 07:30 - 11:00"; without an end "od 05.03.2021 07:30". */
export function formatDatesFromTo(from: DateLike, to?: DateLike): string {
  if (!from) return ''
  const start = writeDate(from, DATE_TIME)
  if (!to) return `od ${start}`
  if (sameInstant(from, to)) return start
  return `${start} - ${writeDate(to, dayOf(from) === dayOf(to) ? 'HH:mm' : DATE_TIME)}`
}

/** "05.03.2021 - 07.03.2021", or one date where there is no other end. */
export function formatDatesFromToShort(from: DateLike, to?: DateLike, withTime = false): string {
  if (!from) return ''
  const pattern = withTime ? DATE_TIME : DATE
  const start = writeDate(from, pattern)
  const single = isOpenEnd(to) || (withTime ? sameInstant(from, to) : dayOf(from) === dayOf(to))
  return single ? start : `${start} - ${writeDate(to, pattern)}`
}

/** "05.03. 07:30 - 11:00", for lists of one season. */
export function formatDatesFromToNoYear(from: DateLike, to?: DateLike): string {
  if (!from) return ''
  const start = writeDate(from, DAY_TIME)
  // An end equal to the start is written like a missing one here, whereas `formatDatesFromTo`
  // gives the bare start.
  if (!to || sameInstant(from, to)) return `od ${start}`
  return `${start} - ${writeDate(to, dayOf(from) === dayOf(to) ? 'HH:mm' : DAY_TIME)}`
}
