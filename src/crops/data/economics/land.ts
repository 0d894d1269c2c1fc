import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import type { FieldCrop } from '../../../fields/data/fieldCrops.ts'

/** A crop as it stood on one field, also where the record names a group of fields. */
export type GrownCrop = Pick<FieldCrop, '_id' | 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to'> & {
  land_area_id?: string | undefined
}

/** What grew on a field from the beginning of a work to its end. */
export type CropOf = (from: Date, to: Date, fieldId: string) => GrownCrop | undefined

/** Crops hold from the first to the last of their days. Of several that cover the work the first that came is meant. */
export function cropsOnLand(crops: readonly GrownCrop[]): CropOf {
  const fields = new Map<string, { crop: GrownCrop; from: Date; to: Date | undefined }[]>()
  for (const crop of crops) {
    const { land_area_id, valid_from, valid_to } = crop
    if (!land_area_id) continue
    const grown = fields.get(land_area_id) ?? []
    fields.set(land_area_id, grown)
    grown.push({ crop, from: startOfDay(valid_from), to: valid_to && endOfDay(valid_to) })
  }
  return (start, end, fieldId) => fields.get(fieldId)?.find(({ from, to }) => from <= start && (!to || to >= end))?.crop
}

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
