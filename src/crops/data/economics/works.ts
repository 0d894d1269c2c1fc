import { isWithHerd } from '../../../activities/data/workTime.ts'
import type { ActivityToPrice } from './activityCosts.ts'

interface Period {
  dateFrom: Date
  dateTo: Date
}

/**
 * The works that a period pays for: those that begin in it, as one that goes on over New Year would cost the farm twice.
 * Beside them stand those that begin while the last ones still go on, since whoever does both is paid for one.
 */
export async function worksOf<W extends Pick<ActivityToPrice, 'from_date' | 'to_date' | 'activity_type'>>(
  { dateFrom, dateTo }: Period,
  find: (period: Period) => Promise<readonly W[]>,
): Promise<{ works: W[]; beside: W[] }> {
  const works = (await find({ dateFrom, dateTo })).filter(({ from_date }) => from_date >= dateFrom)
  const end = works
    .filter(({ activity_type }) => !isWithHerd(activity_type))
    .reduce((latest, { to_date }) => (to_date > latest ? to_date : latest), dateTo)
  const later = end > dateTo ? await find({ dateFrom: dateTo, dateTo: end }) : []
  return { works, beside: later.filter(({ from_date }) => from_date > dateTo) }
}
