import type { Dated, OneOrMany, Overlapping } from '../../core/data/registry.ts'
import { validOn } from '../../core/data/registry.ts'
import { latinise } from '../../platform/data.ts'

/** A cadastral area that a soil block reaches into. */
export interface DistrictOverlap extends Dated, Overlapping {
  KUKOD?: string
  KUNAZEV?: string
  KUNAZEV_na?: string
}

/** The cadastral area that most of a block lies in on the day; the first one given where none is larger. */
export function findMainDistrict<D extends DistrictOverlap>(
  overlaps: OneOrMany<D>,
  day = new Date(),
): (D & DistrictOverlap) | null {
  if (!overlaps) return null
  const [first, ...others] = Array.isArray(overlaps) ? (overlaps as readonly D[]) : [overlaps as D]
  if (!first) return null
  const size = ({ VYMPREKRYV }: D) => Number(VYMPREKRYV) || 0
  const main = others.reduce((best, next) => (size(next) > size(best) && validOn(next, day) ? next : best), first)
  return { ...main, ...(main.KUNAZEV && { KUNAZEV_na: latinise(main.KUNAZEV) }) }
}
