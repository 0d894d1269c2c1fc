import { type Land, oturf, partsOf } from '../../core/data/geometry/index.ts'
import { crossings } from '../../core/data/geometry/rings.ts'
import { same } from '../../platform/data.ts'
import { boxOf } from '../data/box.ts'

/** Corners that are left of a field in its pictures; a comb has thousands, and is shown with some of its teeth. */
const most = 1000

/** A field's pictures of all days are measured one after another. */
let last: { land: Land; borders: number[][] } | undefined

/**
 * Where each of so many parallels, evenly spread from the north to the south of the land, enters and leaves it: longitudes
 * from the west to the east.
 */
export function bordersOn(land: Land, parallels: number): number[][] {
  if (last?.borders.length === parallels && same(last.land, land)) return last.borders
  const { north, south } = boxOf(land)
  const apart = (north - south) / parallels
  // corners that lie closer together than parallels would only cost time
  const simple = partsOf(oturf.simplify(land, { tolerance: apart / 4 })).flatMap(part => part.coordinates)
  const corners = simple.reduce((sum, ring) => sum + ring.length, 0)
  // an odd step takes both ends of the teeth
  const step = Math.ceil(corners / most) | 1
  const rings = simple.map(ring => ring.filter((_, i) => i % step === 0))
  const borders = Array.from({ length: parallels }, (_, i) =>
    rings.flatMap(ring => crossings(ring, north - (i + 0.5) * apart)).sort((one, other) => one - other),
  )
  last = { land, borders }
  return borders
}
