import { ALL } from '../../../widgets/data/activityFilters.ts'

/** The kinds of work as a filter, which is empty while it filters nothing. */
export const activityTypesList = (types: readonly { label: string; value: string }[]) => ({
  key: 'activityType',
  type: 'activity_type',
  single: true,
  items: types.flatMap(({ label, value }) => (value === ALL ? [] : [{ title: label, value }])),
})
