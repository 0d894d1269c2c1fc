import { laterOf, type Lineage, sharesOfLand } from '../../fields/data/lineage.ts'
import type { PlacedWork } from '../data/whoseWork.ts'

/**
 * How much of a work belongs to the chosen fields, or to all where none were: also what was done on their land before they
 * began, and what stands with later fields since.
 */
export function shareAsked(
  fieldIds: readonly string[] | undefined,
  lineage: Lineage,
): (standing: Pick<PlacedWork, 'land' | 'on'>) => number {
  if (!fieldIds?.length) return () => 1
  const shares = sharesOfLand(fieldIds, lineage)
  const later = laterOf(fieldIds, lineage)
  return ({ land, on }) => {
    const share = shares.get(on._id)
    if (share === undefined) return later.has(on._id) ? (shares.get(land._id) ?? 0) : 0
    // what was written down late names the part of the field that it was done on
    const isOfPart = share < 1 && land.valid_from > on.valid_from
    return isOfPart ? (shares.get(land._id) ?? (later.has(land._id) ? 1 : 0)) : share
  }
}
