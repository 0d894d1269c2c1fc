import type { Activity } from '../../activities/data/activities.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { ClientFertilizers } from '../../shell/data/clientFertilizers.ts'
import { areasOnDay, type FieldInBook } from './areas.ts'
import { createReportRow, type FertilizerReportRow, mergeReports } from './fertilizerRows.ts'
import { registersFor } from './registers.ts'

interface Written {
  landArea: FieldInBook
  fieldCrop: FieldCrop | undefined
  activity: Activity
  /** The balance of the crop without it, which tells what of it counts there. */
  balance?: FertilizerReportRow | null | undefined
}

/** What a work that is being written brings to a field. Fertilisers count that the form has asked the server for. */
function getReportForActivity({ landArea, fieldCrop, activity, balance }: Written): FertilizerReportRow {
  const registers = registersFor(
    [activity],
    ids => ClientFertilizers.find({ _id: { $in: ids } }).fetch() as Fertilizer[],
  )
  const works = [{ activity, land: landArea, part: 1, ...balance?.ofWork }]
  const isSowing = activity.activity_type === ActivityType.PLANTING
  // the work may be for another crop than the one that the form shows on the field
  const crop = !balance || balance.field_crop_id === fieldCrop?._id ? fieldCrop : undefined
  return createReportRow({ field: landArea, crop, isSowing }, works, areasOnDay([landArea]), registers)
}

/** The nutrient balance of a crop beside the form of an activity: the server's, without this one, and its own. */
export const CropFertilizerReport = {
  getReportForActivity,
  mergeReports,
}
