import { type DateLike, toDate } from '../../core/data/dates.ts'

/** A bound that was moved is a number of milliseconds; the others are as the server sent them. */
type Moment = DateLike | number
export interface Stretch {
  from_date?: Moment
  to_date?: Moment
}

const at = (moment: Moment): number => (typeof moment === 'number' ? moment : (toDate(moment)?.getTime() ?? NaN))
const SECOND = 1000

/**
 * One machine does one thing at a time: of two works that overlap the longer one stays, and the other ends before it,
 * begins after it, or goes if nothing is left of it. Takes the newest first, as they stand on a time line.
 */
export function withoutOverlaps<Work extends Stretch>(newestFirst: readonly Work[]): Work[] {
  const works = [...newestFirst]
  for (let i = works.length - 2; i >= 0; i--) {
    const [newer, older] = [works[i]!, works[i + 1]!]
    const [from, to] = [at(newer.from_date), at(newer.to_date)]
    const [olderFrom, olderTo] = [at(older.from_date), at(older.to_date)]
    if (from >= olderTo) continue
    if (to - from >= olderTo - olderFrom) {
      if (olderFrom >= from && olderTo <= to) works.splice(i + 1, 1)
      else if (olderFrom <= from) works[i + 1] = { ...older, to_date: from - SECOND }
    } else if (from >= olderFrom && to <= olderTo) works.splice(i, 1)
    else if (from <= olderFrom) works[i] = { ...newer, from_date: olderTo + SECOND }
  }
  return works
}
