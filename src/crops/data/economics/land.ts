import type { FieldCrop } from '../../../fields/data/fieldCrops.ts'
import { addUnder } from '../../../platform/data.ts'
import type { CropOfWorks } from '../../../reports/data/cropsOfWorks.ts'

/** A crop as it stood on one field, also where the record names a group of fields. */
export type GrownCrop = Pick<FieldCrop, '_id' | 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to'> & {
  land_area_id?: string | undefined
}

/** What a work was for on a field, and how much of it: crops may stand side by side. */
export type CropsOf = (workId: string, fieldId: string) => readonly { crop: GrownCrop; part: number }[]

/** One rule says to which crop a work belongs, that of the record books. */
export function cropsOnLand(crops: readonly CropOfWorks[]): CropsOf {
  const found = new Map<string, { crop: GrownCrop; part: number }[]>()
  for (const { works, ...crop } of crops)
    for (const [workId, part] of works) {
      const key = `${workId} ${crop.land_area_id}`
      addUnder(found, key, { crop, part })
    }
  return (workId, fieldId) => found.get(`${workId} ${fieldId}`) ?? []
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
