import { ActivityFilters } from '../../../activities/data/tables/activityFilters.ts'
import { same } from '../../../platform/data.ts'
import { ALL } from '../../../widgets/data/activityFilters.ts'
import type { Filters } from '../../../widgets/data/filters.ts'

const listOf = (chosen: unknown) => (chosen === ALL ? [] : [chosen])

/** What a list of activities keeps in its state for these filters. It begins with its first page again. */
export const listState = (filters: Filters): Record<string, unknown> => ({
  activityTypeFilter: filters.activityType === ALL ? ActivityFilters.ALL_TYPES : filters.activityType,
  activityMachinesFilter: listOf(filters.machine),
  activityDriverFilter: listOf(filters.driver),
  activityFrom: filters.dateFrom,
  activityTo: filters.dateTo,
  activityPlannedFilter: filters.planned,
  activityAssignedFilter: filters.assigned,
  activityArchivedFilter: filters.archived,
  activityConfirmedFilter: filters.confirmed,
  activityFilter: filters.source,
  showTransportsFilter: filters.showTransports,
  activitiesLimit: 12,
})

/** Those that differ from the usual ones, as chips above the list tell them. */
export const chosenFilters = (filters: Filters, usual: Filters): { type: string; value: unknown }[] =>
  Object.entries(filters).flatMap(([type, value]) => (value && !same(value, usual[type]) ? [{ type, value }] : []))
