import { toDate } from '../../../core/data/dates.ts'
import type { Period } from '../../../widgets/data/period.ts'

const time = (date: Period['dateFrom']) => toDate(date)?.getTime()

/**
 * The period of a list after somebody has changed it. Sums need a beginning and an end, so an emptied day is the usual one
 * again. With `keepsEnd` another first day leaves the last one where it is, unless that would come before it.
 */
export function periodAfter(before: Period, next: Period, usual: Period, keepsEnd = false): Period {
  const [from, to] = [next.dateFrom ?? usual.dateFrom, next.dateTo ?? usual.dateTo]
  const isNewStart = next.presetDate === 'custom' && time(from) !== time(before.dateFrom)
  const stays = keepsEnd && isNewStart && (time(from) ?? 0) <= (time(before.dateTo) ?? 0)
  return { ...next, dateFrom: from, dateTo: stays ? before.dateTo : to }
}
