import { endOfDay, readDate } from '../../../core/data/dates.ts'
import { ActivityFilters } from '../../data/activities.ts'
import type { ActivityFilter } from '../../data/schemas/filters.ts'

/** As an address names them. */
interface Narrowed {
  field?: unknown
  machine?: unknown
  /** First and last day, "yyyy-MM-dd". */
  from?: unknown
  to?: unknown
}
const dayIn = (value: unknown) => (typeof value === 'string' ? readDate(value, 'yyyy-MM-dd') : undefined)

/** What machines' tracks propose; with a field, a machine or days, what they propose for these alone. */
export function proposalsOf({ field, machine, ...days }: Narrowed): ActivityFilter {
  const [from, to] = [dayIn(days.from), dayIn(days.to)]
  return {
    activityConfirmed: ActivityFilters.NOT_CONFIRMED,
    ...(typeof field === 'string' && { activityFields: [field] }),
    ...(typeof machine === 'string' && { machines: [machine] }),
    ...(from && { from }),
    ...(to && { to: endOfDay(to) }),
  }
}
