import { ActivityFilters } from '../../data/activities.ts'
import type { ActivityFilter } from '../../data/schemas/filters.ts'

/** What machines' tracks propose; with a field or a machine, what they propose for it alone. */
export const proposalsOf = ({ field, machine }: { field?: unknown; machine?: unknown }): ActivityFilter => ({
  activityConfirmed: ActivityFilters.NOT_CONFIRMED,
  ...(typeof field === 'string' && { activityFields: [field] }),
  ...(typeof machine === 'string' && { machines: [machine] }),
})
