import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live, onFields } from '../../activities/data/filterQuery.ts'
import { confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { addDays, dayOf, type Day, localInstant } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { matcher, ownedWhere, type Selector } from '../../platform/data.ts'
import type { Harvest } from '../data/harvests.ts'

/** The farm's confirmed works of a time. */
export interface Works {
  readonly asked: readonly Activity[]
  on(fieldId: string): readonly Activity[]
  /** When the field was harvested, whichever works were asked for. */
  harvestDays(fieldId: string): readonly Day[]
}

const reaping = { activity_type: ActivityType.HARVESTING }

/** Reads them in one question, however many fields there are. */
export function worksDuring({ from, to }: Harvest, fieldIds: readonly string[], which: Selector): Works {
  const begun = { from_date: { $gte: localInstant(from), $lt: addDays(localInstant(to), 1) } }
  // of a few fields the database finds the works by itself; many are sorted out here
  const there = fieldIds.length <= 3 && onFields(fieldIds)
  // asked in this order, as looking for a text is the quickest
  const query = ownedWhere(all(begun, there, { $or: [which, reaping] }, live, confirmed, notPlanned))
  const isAsked = matcher(which)
  const asked: Activity[] = []
  const byField = new Map(fieldIds.map(id => [id, { works: [] as Activity[], harvests: [] as Day[] }]))
  for (const activity of Activities.find(query).frozen()) {
    const isWanted = isAsked(activity)
    if (isWanted) asked.push(activity)
    for (const id of new Set(activity.land_areas?.map(area => area.land_area_id))) {
      const field = byField.get(id)
      if (isWanted) field?.works.push(activity)
      if (activity.activity_type === ActivityType.HARVESTING) field?.harvests.push(dayOf(activity.to_date))
    }
  }
  return {
    asked,
    on: id => byField.get(id)?.works ?? [],
    harvestDays: id => byField.get(id)?.harvests ?? [],
  }
}
