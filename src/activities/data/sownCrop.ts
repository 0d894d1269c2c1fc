import { addDays, dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { usualEnd } from '../../crops/data/season.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'

type Recorded = Pick<FieldCrop, 'crop_id' | 'valid_from' | 'valid_to'>

/** When the crop that is sown on a day would usually leave the field. */
export const leavesField = (day: Date, cropName?: string): Date => endOfDay(usualEnd(day, cropName))

/**
 * How long a sown crop is to be recorded on its field: from the day of sowing, or once the crop before it has ended.
 * Nothing when it is recorded already, or when others hold the field.
 */
export function daysOfSown(
  { day, crop_id, crop_name }: { day: Date; crop_id: string; crop_name?: string | undefined },
  recorded: readonly Recorded[],
): { valid_from: Date; valid_to: Date } | undefined {
  const valid_to = leavesField(day, crop_name)
  const held = recorded.filter(
    crop => crop.valid_from <= valid_to && (!crop.valid_to || crop.valid_to >= startOfDay(day)),
  )
  // the same crop may have been there before: what is sown now is harvested in another year
  const isSown = (crop: Recorded) =>
    crop.crop_id === crop_id && dayOf(crop.valid_to).slice(0, 4) >= dayOf(valid_to).slice(0, 4)
  if (held.some(crop => !crop.valid_to || dayOf(crop.valid_from) > dayOf(day) || isSown(crop))) return undefined
  const free = held.map(crop => startOfDay(addDays(crop.valid_to!, 1)))
  const valid_from = new Date(Math.max(+startOfDay(day), ...free.map(Number)))
  return valid_from < valid_to ? { valid_from, valid_to } : undefined
}
