import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { MImplements } from '../../../machines/data/implementRecords.ts'
import type { Activity } from '../../data/activities.ts'

/** The kind of work that a proposal most likely is: what the implements on the machine are for, if they agree. */
export function usualKind({ activity_type, implements: used = [] }: Activity): string | undefined {
  if (activity_type !== ActivityType.SCOUT_UNDECIDED) return activity_type
  const [kind, ...others] = new Set(MImplements.find({ _id: { $in: [...used] } }).map(each => each.activity_type))
  return others.length ? undefined : kind
}
