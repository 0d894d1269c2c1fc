import { addDays, dayOf, daysBetween, startOfDay } from '../../core/data/dates.ts'
import { clashBefore } from '../../fields/data/fieldCrops.ts'
import { Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { owned } from '../../platform/data.ts'
import { type Recorded, SOWN_TOGETHER } from './fateOfCrop.ts'
import type { CropChange } from './sownCrop.ts'

/**
 * What a sowing needs, on a field that had been another one until its crops were harvested. Nobody knows on which part of that they had
 * made way: barley that was sown there in spring, and is written down in autumn, is recorded behind the wheat. Undefined where that
 * leaves it no days.
 */
export function behindFormer<Change extends CropChange<object>>(
  change: Change,
  land_area_id: string,
  crop_id: string | undefined,
): Change | undefined {
  const { crop, days } = change
  const other = days && !crop ? clashBefore({ land_area_id, crop_id, ...days }) : undefined
  if (!days || !other) return change
  const valid_from = other.valid_to && startOfDay(addDays(other.valid_to, 1))
  const isLong = !!valid_from && (!days.valid_to || daysBetween(valid_from, days.valid_to) >= SOWN_TOGETHER)
  return isLong ? behindFormer({ ...change, days: { ...days, valid_from } }, land_area_id, crop_id) : undefined
}

/** A crop of such a sowing, which has begun with that wherever it is recorded; any other one as it is. */
export function begunBehind<Crop extends Recorded>(
  crop: Crop,
  land_area_id: string,
  sowing: { day: Date; crop_id: string } | undefined,
): Crop {
  const { crop_id, valid_from, valid_to } = crop
  if (!sowing || crop_id !== sowing.crop_id || valid_from <= sowing.day) return crop
  // what had made way for it on its part may not be there any more
  const began = Fields.findOne(owned(land_area_id), withoutOutline)?.valid_from
  const isOfFirstDays = !!began && began > sowing.day && valid_from >= began && daysBetween(began, valid_from) <= 1
  if (isOfFirstDays) return { ...crop, begun: sowing.day }
  const days = { valid_from: startOfDay(sowing.day), valid_to }
  const behind = behindFormer<CropChange<object>>({ days, ends: [] }, land_area_id, crop_id)
  return dayOf(behind?.days?.valid_from) === dayOf(valid_from) ? { ...crop, begun: sowing.day } : crop
}
