import { addDays, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import type { FieldCrop } from '../../../fields/data/fieldCrops.ts'
import { isNamedBy, LATE, type Reaping } from '../../../reports/data/cropEnds.ts'

/** A crop as it stood on one field, also where the record names a group of fields. */
export type GrownCrop = Pick<FieldCrop, '_id' | 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to'> & {
  land_area_id?: string | undefined
}

/** What a harvest says that it brought. */
export type Reaped = Pick<Reaping, 'cropId' | 'product'>

/** What a work was for on a field: what grew there from its beginning to its end, or what it harvested. */
export type CropOf = (from: Date, to: Date, fieldId: string, reaped?: Reaped) => GrownCrop | undefined

/** Since when a crop must have ended to bear nothing of a day's work any more. */
export const bearingSince = (day: Date): Date => addDays(day, -LATE)

/**
 * Crops hold from the first to the last of their days. Of several that cover the work the first that came is meant. A harvest
 * is for the crop that it names, as in the record books, also a little after the day on which that was to end. One that names
 * none is for what has stood there long enough to be ripe.
 */
export function cropsOnLand(crops: readonly GrownCrop[]): CropOf {
  const fields = new Map<string, { crop: GrownCrop; from: Date; to: Date | undefined }[]>()
  for (const crop of crops) {
    const { land_area_id, valid_from, valid_to } = crop
    if (!land_area_id) continue
    const grown = fields.get(land_area_id) ?? []
    fields.set(land_area_id, grown)
    grown.push({ crop, from: startOfDay(valid_from), to: valid_to && endOfDay(valid_to) })
  }
  return (start, end, fieldId, reaped) => {
    const grown = (fields.get(fieldId) ?? []).filter(({ from }) => from <= start)
    const there = grown.filter(({ to }) => !to || to >= end)
    const isNamed = ({ crop: { crop_id: cropId, crop_name: cropName } }: (typeof grown)[number]) =>
      !!reaped && isNamedBy(reaped, { cropId, cropName })
    const lately = grown.filter(({ to }) => !to || to >= bearingSince(end))
    const isRipe = ({ from }: (typeof grown)[number]) => !!reaped && from < bearingSince(start)
    const named = there.find(isNamed) ?? lately.find(isNamed)
    return (named ?? there.find(isRipe) ?? lately.find(isRipe) ?? there[0])?.crop
  }
}

/** Those of them that had not ended before a day. */
export const grownSince = (day: Date, crops: readonly GrownCrop[]): GrownCrop[] =>
  crops.filter(({ valid_to }) => !valid_to || endOfDay(valid_to) >= day)

interface Worked {
  covered_area?: number | undefined
}
const areaOf = ({ covered_area }: Worked) => covered_area || 0

/** Hectares of a work on all its land. */
export const workedArea = (land: readonly Worked[] = []): number => land.reduce((sum, each) => sum + areaOf(each), 0)

/** The work with the part of it that falls on each piece of its land; together they make it up, also where nobody has measured. */
export function onItsLand<L extends Worked, W extends object>(work: W & { land_areas?: readonly L[] | undefined }) {
  const { land_areas = [], ...rest } = work
  const all = workedArea(land_areas)
  const partOf = (land: L) => (all && land_areas.length > 1 ? areaOf(land) / all : 1 / land_areas.length)
  return { ...rest, land_areas: land_areas.map(land => ({ ...land, divider_coefficient: partOf(land) })) }
}
