import type { Activity } from '../../data/activities.ts'
import { getActivityTypeLabel } from '../../data/typeLooks.ts'

/** What a colleague has made of a work meanwhile. */
export default ({ activity_type }: Pick<Activity, 'activity_type'>): string => getActivityTypeLabel(activity_type)
