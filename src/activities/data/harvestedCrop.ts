import { addDays, dayOf } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { isReapedInAutumn, LATE, ripeFrom, VERY_LATE } from '../../reports/data/cropEnds.ts'
import type { Activity } from './activityRecords.ts'
import type { CropThere } from './questions.ts'

const YEAR = 366 * 86_400_000
/** Clover stays and is harvested again and again; rape sown in August is entered up to the end of the next year. */
const isOfOneYear = ({ valid_from, valid_to }: FieldCrop) =>
  !!valid_to && valid_to.getTime() - valid_from.getTime() < 1.5 * YEAR

type Timed = Pick<Activity, 'from_date' | 'to_date'> & { activity_type?: string | null | undefined }

/** Work that takes from a field what has grown there, which may be after its entry has ended. */
export const takesCrop = (type: string | null | undefined): boolean =>
  type === ActivityType.HARVESTING || type === ActivityType.MOVING

/** Whether it can be ripe on that day. */
export const isGrown = ({ valid_from, valid_to }: FieldCrop, day: Date): boolean =>
  ripeFrom({ sown: dayOf(valid_from), end: valid_to ? dayOf(valid_to) : undefined }) <= dayOf(day)

/**
 * The crop that a field has during a work. Crops are entered up to a day and harvested when they are ripe: on bare land, and
 * where the next one has hardly been sown, a harvest is that of the crop which ended lately. In young wheat it is that of
 * the beet or maize before it, though their entry may have been ended for the wheat.
 */
export function cropDuring(work: Timed, fieldId: string, userId?: string): FieldCrop | undefined {
  const since = (day: Date) => FieldCrops.findByLandAreaIdWithGroups(fieldId, day, work.to_date, userId).fetch()
  const standing = since(work.from_date)
  if (!takesCrop(work.activity_type)) return standing[0]
  const isOther = ({ crop_id }: FieldCrop) => standing.every(crop => crop.crop_id !== crop_id)
  const isOfAutumn = (crop: FieldCrop) => isOther(crop) && isReapedInAutumn(crop.crop_id)
  return (
    standing.find(crop => isGrown(crop, work.from_date)) ??
    since(addDays(work.from_date, -LATE)).find(isOther) ??
    (standing[0] && since(addDays(work.from_date, -VERY_LATE)).find(isOfAutumn)) ??
    standing[0]
  )
}

/** A crop of this field with its harvest, if it was among these; the latest harvest comes first. */
export function withHarvest(
  crop: FieldCrop,
  fieldId: string,
  harvests: readonly Readonly<Pick<Activity, 'from_date' | 'land_areas'>>[],
): CropThere {
  const harvest = harvests.find(
    ({ land_areas, from_date }) => isGrown(crop, from_date) && land_areas?.some(area => area.land_area_id === fieldId),
  )
  return harvest && isOfOneYear(crop) ? { ...crop, harvested: harvest.from_date } : crop
}
