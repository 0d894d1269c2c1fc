import { owned } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import { CurrentActivities } from './currentActivities.ts'

/** A plan isn't carried out yet, and what a GPS unit is still writing goes on: neither can be merged. */
function isOpen({ _id, done }: Partial<Pick<Activity, '_id' | 'done'>>): boolean {
  return (
    done === false || (!!_id && CurrentActivities.find({ $and: [owned(_id), { closed: { $ne: true } }] }).count() > 0)
  )
}

/** Since when a record that is being saved has been closed; null while it is open. */
export const closedSince = (work: Parameters<typeof isOpen>[0] & { closed?: Date | null | undefined }): Date | null =>
  isOpen(work) ? null : (work.closed ?? new Date())
