import { addDays } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { cameFrom } from '../../fields/data/lateCrops.ts'
import { ownedWhere } from '../../platform/data.ts'
import { partOfSowings } from '../../reports/data/sownPart.ts'
import { ENTERED_WITHIN } from '../../reports/data/sowings.ts'
import { Activities } from './activityRecords.ts'
import { all, live, onFields } from './filterQuery.ts'
import { confirmed, notPlanned } from './finderQueries.ts'

/** How much of its field a crop was sown on, if that was only a part, though it is recorded for all of it. */
export function shareSown(crop: FieldCrop, field: Readonly<Field>): number | undefined {
  // what came with its land was sown on what that was before, and has its hectares since then
  if (crop.covered_area || cameFrom(crop).length) return undefined
  const since = { activity_type: ActivityType.PLANTING, from_date: { $gte: addDays(crop.valid_from, -ENTERED_WITHIN) } }
  const sowings = all(since, onFields([field._id]), live, confirmed, notPlanned)
  return partOfSowings(crop, field, Activities.find(ownedWhere(sowings)).frozen())
}
