/*
 * Takes one confirmed planting that was carried out, reads its sowing, and works out that crop's
 * days against what is recorded on the field; the records are fetched only if the sowing still
 * matters at `from`.
 */
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { ActivitiesApi, ActivityFilters } from './activities.ts'
import { sowingIn } from './sowingIn.ts'
import { daysOfSown, mattersUntil } from './daysOfSown.ts'

/** The crop that was sown last on a field for this time, if nobody has recorded it there. */
export async function cropSownOn(fieldId: string, { from, to }: { from: Date; to: Date }) {
  const [work] = await ActivitiesApi.getTimeline.call({
    activityFields: [fieldId],
    activityType: ActivityType.PLANTING,
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
    to,
    limit: 1,
  })
  const sowing = work && sowingIn(work)
  const toDate = sowing && mattersUntil(sowing)
  if (!toDate || toDate < from) return undefined
  const { day: fromDate, crop_id, varieties, crops } = sowing
  const recorded = await FieldCropsApi.getFieldCropsByDateAndField.call({ fieldId, fromDate, toDate })
  const days = daysOfSown(sowing, recorded)
  // Days without an end go on, so they pass. A crop that ended on 1 May is nothing to a time from
  // 2 May on.
  if (!days || (days.valid_to && days.valid_to < from)) return undefined
  return { crop_id, varieties, mixture: crops.length > 0, crops, ...days }
}
