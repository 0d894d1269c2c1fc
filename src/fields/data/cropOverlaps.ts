import { addUnder } from '../../platform/data.ts'

/** A crop, as far as its place and time go. */
interface Held extends Times {
  _id: string
  land_area_id?: string | undefined
}
interface Times {
  valid_from: Date
  valid_to?: Date | null | undefined
}

export interface CropOverlay {
  /** The crop's. */
  _id: string
  land_area_id: string
  /** How many other crops the field has at the same time. */
  number_of_fields: number
}

/** Whether both are there on one day at least. What has no end goes on. */
export const overlaps = (one: Times, other: Times): boolean =>
  (!other.valid_to || one.valid_from <= other.valid_to) && (!one.valid_to || other.valid_from <= one.valid_to)

/** Those of the crops that overlap others of their fields, and don't stand beside them. */
export function overlaysOf<H extends Held>(
  crops: readonly H[],
  onFields: readonly H[],
  standBeside: (one: H, other: H) => boolean,
): CropOverlay[] {
  const byField = new Map<string | undefined, H[]>()
  for (const crop of onFields) addUnder(byField, crop.land_area_id, crop)
  return crops.flatMap(crop => {
    const { _id, land_area_id } = crop
    const isOverlapping = (other: H) => other._id !== _id && overlaps(crop, other) && !standBeside(crop, other)
    const others = byField.get(land_area_id)?.filter(isOverlapping) ?? []
    return land_area_id && others.length ? [{ _id, land_area_id, number_of_fields: others.length }] : []
  })
}
