import { dayOf } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { lastDayOf } from '../../reports/data/cropEnds.ts'

/**
 * Whether a crop was off the land before this day. Its entry goes on to the end of the year, but record books put what is
 * sprayed on stubble under the next crop, and that is the one a product must be approved for.
 */
export function hasLeft(
  { crop_id, valid_from, valid_to }: Pick<FieldCrop, 'crop_id' | 'valid_from' | 'valid_to'>,
  day: Date,
): boolean {
  const end = valid_to ? dayOf(valid_to) : undefined
  const last = lastDayOf({ cropId: crop_id, sown: dayOf(valid_from), end }, [], [])
  return !!last && last < dayOf(day)
}
