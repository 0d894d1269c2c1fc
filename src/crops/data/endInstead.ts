import { addDays, dayOf, endOfDay } from '../../core/data/dates.ts'
import { clashLater, clashOf, type FieldCrop } from '../../fields/data/fieldCrops.ts'
import type { Selector } from '../../platform/data.ts'
import { isReapedInAutumn, lastHarvestBy, leavesBy } from './annualCrops.ts'
import { usualEnd } from './season.ts'

interface Chosen {
  cropId: string | undefined
  cropName: string | undefined
}

/** An end that is neither the usual one nor the registry's was typed by somebody, and stays. */
function meantFor({ cropId, cropName }: Chosen, former: FieldCrop): Date | null | undefined {
  const { crop_id, crop_name, valid_from, valid_to, eagri_crop_record } = former
  if (!valid_to || !cropId || cropId === crop_id) return valid_to
  const isUsual = dayOf(valid_to) === dayOf(usualEnd(valid_from, crop_name))
  const isDeclared = dayOf(valid_to) === dayOf((eagri_crop_record as { to?: Date } | undefined)?.to)
  // maize still stands when wheat is reaped
  if ((isUsual || isDeclared) && isReapedInAutumn({ cropId }) && !isReapedInAutumn({ cropId: crop_id })) {
    const end = endOfDay(leavesBy(lastHarvestBy(dayOf(valid_to)), { cropId }))
    return end > valid_to ? end : valid_to
  }
  return isUsual ? endOfDay(usualEnd(valid_from, cropName)) : valid_to
}

/**
 * When another crop ends that is chosen in place of a stored one: at the latest before the next sowing, which nobody has to
 * move for it. Crops that aren't among `others` stand beside it.
 */
export function endInstead(former: FieldCrop, chosen: Chosen, others: Selector = {}): Date | null | undefined {
  const { valid_to } = former
  const end = meantFor(chosen, former)
  if (!valid_to || !end || end <= valid_to) return end
  const longer = { ...former, valid_from: addDays(valid_to, 1), valid_to: end }
  const next = clashOf(longer, others) ?? clashLater(longer, others)
  if (!next) return end
  const eve = endOfDay(addDays(next.valid_from, -1))
  return eve > valid_to ? eve : valid_to
}
