import { formatDate, formatDatesFromTo, formatDateTimeNS, formatHour } from '../../core/data/formatting.ts'
import { isHourUntold } from './toldTime.ts'

// When a work was done, as lists and books have it. They state no hour that nobody has told.

type Moment = Date | null | undefined
const isUntold = (from_date: Moment, to_date: Moment) => isHourUntold({ from_date, to_date })

/** "05.03.2021 07:30 - 11:00", or its day alone. */
export const whenWorked = (from: Moment, to: Moment): string =>
  isUntold(from, to) ? formatDate(from) : formatDatesFromTo(from, to)

/** "05.03.2021 07:30" and "05.03.2021 11:00", or its day twice. */
export function endsWorked(from: Moment, to: Moment): [begin: string, end: string] {
  const write = isUntold(from, to) ? formatDate : formatDateTimeNS
  return [write(from), write(to)]
}

/** "07:30" and "11:00". */
export const hoursWorked = (from: Moment, to: Moment): [begin: string, end: string] =>
  isUntold(from, to) ? ['', ''] : [formatHour(from), formatHour(to)]
