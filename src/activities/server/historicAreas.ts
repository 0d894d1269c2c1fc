/*
 * Finds the area that a soil block or a field's parcel had on the day of a work, from the dated
 * versions kept with it. Where several versions fit, the last in the list counts.
 */
import { endOfDay, startOfDay, toDate } from '../../core/data/dates.ts'
import { type Dated, asList, type OneOrMany, validOn } from '../../core/data/registry.ts'

type Began = { from_date: Date }
type Area = number | string | null | undefined

/**
 * Text becomes a number; nothing, zero and what is no number become undefined.
 */
const hectares = (area: Area): number | undefined => (Number(area) ? Number(area) : undefined)

/** Hectares that a soil block had on the day of the work. */
export function findProperHistoryArea(
  block: { land_area_hist?: readonly (Dated & { VYMERA?: Area })[] | undefined },
  { from_date }: Began,
): number | undefined {
  return hectares(block.land_area_hist?.findLast(version => validOn(version, from_date))?.VYMERA)
}

interface ParcelVersion {
  PARCELAVERZEOD?: string | null
  PARCELAVERZEDO?: string | null
  VYMERA?: Area
}

/** Hectares that a field's parcel had on the day of the work. */
export function findFieldHistoryArea(
  field: { parcel?: OneOrMany<{ PARCELAVERZE?: OneOrMany<ParcelVersion> }> },
  { from_date }: Began,
): number | undefined {
  const versions = asList(field.parcel).flatMap(parcel => asList(parcel.PARCELAVERZE))
  const held = versions.findLast(({ PARCELAVERZEOD, PARCELAVERZEDO }) => {
    // Both bounds count as whole days. A version without a start never fits, one without an end
    // still holds.
    const [from, to] = [toDate(PARCELAVERZEOD), toDate(PARCELAVERZEDO)]
    return !!from && startOfDay(from) <= from_date && (!to || endOfDay(to) >= from_date)
  })
  return hectares(held?.VYMERA)
}
