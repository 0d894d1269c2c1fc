/*
 * Finds the crops growing on a day that share their field with others for part of their time, and
 * counts those others. It reads the crops of the day first, then the crops without a parent on the
 * same fields, and compares them field by field by their dates alone: hectares are not read.
 */
import { securityQueryWrapper } from '../../platform/data.ts'
import { type FieldCrop, FieldCrops } from '../data/cropRecords.ts'
import { alive } from '../data/validity.ts'

export interface Overlap {
  /** The crop's. */
  _id: string
  land_area_id: string
  /** How many other crops of the field hold at the same time. */
  number_of_fields: number
}

type Held = Pick<FieldCrop, '_id' | 'land_area_id' | 'valid_from' | 'valid_to'>

const isWithin = (instant: Date | null | undefined, { valid_from, valid_to }: Held) =>
  !!instant && !!valid_to && instant >= valid_from && instant <= valid_to

function overlaps(crop: Held, other: Held): boolean {
  // Two open crops meet whatever their starts. With a crop that ends on 31 July, an open one from
  // 1 July meets it, one from 1 August does not.
  if (!other.valid_to && (!crop.valid_to || other.valid_from <= crop.valid_to)) return true
  return isWithin(other.valid_from, crop) || isWithin(other.valid_to, crop)
}

/** Crops of the day that share their field and a part of their time with others. */
export function overlappingCrops(day: Date, userId: string | undefined): Overlap[] {
  const crops = { ...alive, parent_id: null }
  const fields = { land_area_id: 1, valid_from: 1, valid_to: 1 } as const
  const held = FieldCrops.growing(day, { parent_id: null }, userId, fields)
  const onFields = [...new Set(held.flatMap(crop => crop.land_area_id ?? []))]
  const byField = new Map<string, Held[]>()
  // Not limited to the day, so a crop that starts after it can count too.
  const all = securityQueryWrapper({ ...crops, land_area_id: { $in: onFields } }, userId)
  for (const crop of FieldCrops.find(all, { fields }).frozen())
    byField.set(crop.land_area_id!, [...(byField.get(crop.land_area_id!) ?? []), crop])
  return held.flatMap(crop => {
    const { _id, land_area_id } = crop
    if (!land_area_id) return []
    const others = byField.get(land_area_id)?.filter(other => other._id !== _id && overlaps(crop, other)) ?? []
    return others.length ? [{ _id, land_area_id, number_of_fields: others.length }] : []
  })
}
