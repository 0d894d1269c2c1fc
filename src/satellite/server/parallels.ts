import type { Position } from 'geojson'
import { type Land, oturf, partsOf } from '../../core/data/geometry/index.ts'
import { boxOf } from '../data/box.ts'

/**
 * Where each of so many parallels, evenly spread from the north to the south of the land, enters and leaves it: longitudes
 * from the west to the east.
 */
export function bordersOn(land: Land, parallels: number): number[][] {
  const { north, south } = boxOf(land)
  const apart = (north - south) / parallels
  // corners that lie closer together than parallels would only cost time
  const rings = partsOf(oturf.simplify(land, { tolerance: apart / 4 })).flatMap(part => part.coordinates)
  return Array.from({ length: parallels }, (_, i) =>
    rings.flatMap(ring => crossings(ring, north - (i + 0.5) * apart)).sort((one, other) => one - other),
  )
}

/** Where a parallel crosses the ring; a hole's border counts like any other. */
function crossings(ring: readonly Position[], latitude: number): number[] {
  return ring.flatMap(([x = 0, y = 0], i) => {
    const [beforeX = 0, beforeY = 0] = ring.at(i - 1) ?? []
    return y > latitude === beforeY > latitude ? [] : [x + ((beforeX - x) * (latitude - y)) / (beforeY - y)]
  })
}
