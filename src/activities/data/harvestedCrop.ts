import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { Activity } from './activityRecords.ts'
import type { CropThere } from './questions.ts'

const MONTH = 30 * 86_400_000
const YEAR = 366 * 86_400_000
/** Clover stays and is harvested again and again; rape sown in August is entered up to the end of the next year. */
const isOfOneYear = ({ valid_from, valid_to }: FieldCrop) =>
  !!valid_to && valid_to.getTime() - valid_from.getTime() < 1.5 * YEAR

/** A crop of this field with its harvest, if it was among these; the latest harvest comes first. */
export function withHarvest(
  crop: FieldCrop,
  fieldId: string,
  harvests: readonly Readonly<Pick<Activity, 'from_date' | 'land_areas'>>[],
): CropThere {
  // entries are dated roughly: what was harvested in their first month had grown there before
  const grown = crop.valid_from.getTime() + MONTH
  const harvest = harvests.find(
    ({ land_areas, from_date }) =>
      from_date.getTime() > grown && land_areas?.some(area => area.land_area_id === fieldId),
  )
  return harvest && isOfOneYear(crop) ? { ...crop, harvested: harvest.from_date } : crop
}
