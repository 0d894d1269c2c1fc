import { type DateLike, endOfDay, toDate } from '../../core/data/dates.ts'

const DAY = 86_400_000
/** How many days ahead people are warned until they say otherwise. */
const USUAL_DAYS = 90

export type InspectionState = 'unknown' | 'fine' | 'near' | 'overdue'

/** How it stands with a machine's next inspection; it is valid through its last day. */
export function inspectionState(due: DateLike, daysAhead?: number | null, now = Date.now()): InspectionState {
  const date = toDate(due)
  if (!date) return 'unknown'
  if (endOfDay(date).getTime() < now) return 'overdue'
  return date.getTime() - (daysAhead ?? USUAL_DAYS) * DAY < now ? 'near' : 'fine'
}
