import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live, onFields } from '../../activities/data/filterQuery.ts'
import { confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { addDays, localInstant } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import type { Reaping } from '../../crops/data/whoseHarvest.ts'
import type { Harvest } from '../../crops/data/harvests.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { matcher, ownedWhere, type Selector } from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { shareWorked } from '../data/whoseWork.ts'
import { inPortions } from './activitiesByMonth.ts'

/** The farm's confirmed works of a time. */
export interface Works {
  readonly asked: readonly Activity[]
  on(fieldId: string): readonly Activity[]
  /** When the field was harvested, mown or grazed, whichever works were asked for. */
  harvestsOn(fieldId: string): readonly Reaping[]
  /** What was sown or planted there, in the same way. */
  sowingsOn(fieldId: string): readonly Activity[]
}

const reapings: readonly unknown[] = [ActivityType.HARVESTING, ActivityType.CUTTING, ActivityType.PASTURING]
const sowingOrReaping = { activity_type: { $in: [...reapings, ActivityType.PLANTING] } }

/** Reads them once, however many fields there are. */
export async function worksDuring(time: Harvest, fields: readonly Readonly<Field>[], which: Selector): Promise<Works> {
  // asked in this order, as looking for a text is the quickest
  const query = ownedWhere(all({ $or: [which, sowingOrReaping] }, live, confirmed, notPlanned))
  const isAsked = matcher(which)
  const asked: Activity[] = []
  const fieldIds = fields.map(field => field._id)
  const byField = new Map(
    fields.map(field => [
      field._id,
      { field, works: [] as Activity[], harvests: [] as Reaping[], sowings: [] as Activity[] },
    ]),
  )
  const cropOf = cropsOfCards()
  for await (const portion of fieldIds.length <= FEW ? [onFew(fieldIds, time, query)] : inPortions(query, time))
    for (const read of portion) {
      const activity = withCropOfCard(read, cropOf)
      const isWanted = isAsked(activity)
      if (isWanted) asked.push(activity)
      for (const id of new Set(activity.land_areas?.map(area => area.land_area_id))) {
        const on = byField.get(id)
        if (isWanted) on?.works.push(activity)
        if (activity.activity_type === ActivityType.PLANTING) on?.sowings.push(activity)
        if (on && reapings.includes(activity.activity_type))
          on.harvests.push(reapingOf(activity, shareWorked(on, activity)))
      }
    }
  return {
    asked,
    on: id => byField.get(id)?.works ?? [],
    harvestsOn: id => byField.get(id)?.harvests ?? [],
    sowingsOn: id => byField.get(id)?.sowings ?? [],
  }
}

/** What was harvested goes to the card of its crop. */
function cropsOfCards(): (card: string | undefined) => string | undefined {
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP }), { fields: { crop_id: 1 } }).frozen()
  const crops = new Map(cards.map(({ _id, crop_id }) => [_id, crop_id]))
  return card => (card ? crops.get(card) : undefined)
}

/** Whoever brings something to the card of a crop has said what it is. */
function withCropOfCard(work: Activity, cropOf: ReturnType<typeof cropsOfCards>): Activity {
  const crop_id = cropOf(work.activity_data?.store_item_id)
  return crop_id ? { ...work, activity_data: { ...work.activity_data, crop_id } } : work
}

const reapingOf = ({ activity_type, from_date, to_date, activity_data }: Activity, share: number): Reaping => ({
  from_date,
  to_date,
  isCut: activity_type !== ActivityType.HARVESTING,
  cropId: activity_data?.crop_id,
  product: activity_data?.product_name,
  share: share || undefined,
})

/** Of so many fields the database finds the works by itself; those of more are sorted out here. */
const FEW = 3

function onFew(fieldIds: readonly string[], { from, to }: Harvest, query: Selector): readonly Activity[] {
  const begun = { from_date: { $gte: localInstant(from), $lt: addDays(localInstant(to), 1) } }
  return Activities.find(all(begun, onFields(fieldIds), query)).frozen()
}
