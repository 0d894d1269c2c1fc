import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live, onFields } from '../../activities/data/filterQuery.ts'
import { confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { addDays, localInstant } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { matcher, ownedWhere, type Selector } from '../../platform/data.ts'
import type { Reaping } from '../data/cropEnds.ts'
import type { Harvest } from '../data/harvests.ts'
import { inPortions } from './portions.ts'

/** The farm's confirmed works of a time. */
export interface Works {
  readonly asked: readonly Activity[]
  on(fieldId: string): readonly Activity[]
  /** When the field was harvested, whichever works were asked for. */
  harvestsOn(fieldId: string): readonly Reaping[]
}

const reaping = { activity_type: ActivityType.HARVESTING }

/** Reads them once, however many fields there are. */
export async function worksDuring(time: Harvest, fieldIds: readonly string[], which: Selector): Promise<Works> {
  // asked in this order, as looking for a text is the quickest
  const query = ownedWhere(all({ $or: [which, reaping] }, live, confirmed, notPlanned))
  const isAsked = matcher(which)
  const asked: Activity[] = []
  const byField = new Map(fieldIds.map(id => [id, { works: [] as Activity[], harvests: [] as Activity[] }]))
  for await (const portion of fieldIds.length <= FEW ? [onFew(fieldIds, time, query)] : inPortions(query, time))
    for (const activity of portion) {
      const isWanted = isAsked(activity)
      if (isWanted) asked.push(activity)
      for (const id of new Set(activity.land_areas?.map(area => area.land_area_id))) {
        const field = byField.get(id)
        if (isWanted) field?.works.push(activity)
        if (activity.activity_type === ActivityType.HARVESTING) field?.harvests.push(activity)
      }
    }
  return {
    asked,
    on: id => byField.get(id)?.works ?? [],
    harvestsOn: id => byField.get(id)?.harvests ?? [],
  }
}

/** Of so many fields the database finds the works by itself; those of more are sorted out here. */
const FEW = 3

function onFew(fieldIds: readonly string[], { from, to }: Harvest, query: Selector): readonly Activity[] {
  const begun = { from_date: { $gte: localInstant(from), $lt: addDays(localInstant(to), 1) } }
  return Activities.find(all(begun, onFields(fieldIds), query)).frozen()
}
