import { addDays, dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { usualEnd } from '../../crops/data/season.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'

type Recorded = Pick<FieldCrop, 'crop_id' | 'valid_from' | 'valid_to'>
interface Sowing {
  day: Date
  crop_id: string
  crop_name?: string | undefined
}
/** Also one that is still being written. */
interface Work {
  done?: boolean | undefined
  from_date?: Date | null | undefined
  land_areas?: readonly { land_area_id?: string | null | undefined }[] | undefined
  inputs?: readonly {
    input_type: string
    input_id?: string | null | undefined
    input_name?: string | null | undefined
    seed?: { varieties?: { variety?: string; share?: number }[] | undefined } | undefined
  }[]
}
interface Days {
  valid_from: Date
  valid_to: Date
}

/** What a work has sown and not merely planned; of several crops a mixture, which the fields know by the first. */
export function sowingIn({ done, from_date: day, inputs = [], land_areas = [] }: Work) {
  const seeds = inputs.filter(({ input_type, input_id }) => input_type === 'crop' && input_id)
  const fieldIds = [...new Set(land_areas.flatMap(({ land_area_id }) => land_area_id || []))]
  if (!done || !day || !seeds.length || !fieldIds.length) return undefined
  const [first, ...crops] = [...new Set(seeds.map(({ input_id }) => input_id!))].map(crop_id => {
    const ofCrop = seeds.filter(({ input_id }) => input_id === crop_id)
    return {
      crop_id,
      crop_name: ofCrop[0]!.input_name ?? '',
      varieties: ofCrop.flatMap(({ seed }) => seed?.varieties ?? []),
    }
  })
  return { day, ...first!, crops, fieldIds }
}

/** When the crop that is sown on a day would usually leave the field. */
export const leavesField = (day: Date, cropName?: string): Date => endOfDay(usualEnd(day, cropName))

/**
 * How long a sown crop is to be recorded on its field: from the day of sowing, or once the crop before it has ended.
 * Nothing when it is recorded already, or when others hold the field.
 */
export function daysOfSown({ day, crop_id, crop_name }: Sowing, recorded: readonly Recorded[]): Days | undefined {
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

/** The crop that was recorded with a sowing: it begins on the same day, or lasts just as it would have been recorded. */
function foundedBy<C extends Recorded>(sowing: Sowing, recorded: readonly C[]): C | undefined {
  const span = ({ valid_from, valid_to }: Pick<Recorded, 'valid_from' | 'valid_to'>) =>
    dayOf(valid_from) + dayOf(valid_to)
  return recorded.find(crop => {
    if (crop.crop_id !== sowing.crop_id) return false
    const others = recorded.filter(other => other !== crop)
    const days = daysOfSown(sowing, others)
    return dayOf(crop.valid_from) === dayOf(sowing.day) || (!!days && span(days) === span(crop))
  })
}

/**
 * What a field's crops need once a sowing is put right: days for a crop that is still to be recorded, other days for the
 * one that the sowing had founded, or none for one that was never sown there.
 */
export function correctedCrop<C extends Recorded>(
  before: Sowing | undefined,
  after: Sowing | undefined,
  recorded: readonly C[],
): { crop?: C | undefined; days?: Days | undefined } | undefined {
  const crop = before && foundedBy(before, recorded)
  const others = recorded.filter(other => other !== crop)
  const days = after && daysOfSown(after, others)
  if (!crop) return days && { days }
  if (!after) return { crop }
  if (!days) return undefined
  // an end that somebody has put right since stays
  const { valid_to } = crop
  const isUsual = !valid_to || dayOf(valid_to) === dayOf(leavesField(before.day, before.crop_name))
  return { crop, days: isUsual || valid_to <= days.valid_from ? days : { ...days, valid_to } }
}
