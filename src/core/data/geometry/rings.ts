import type { Position } from 'geojson'
import type { Place } from './positions.ts'
import type { Land } from './shapes.ts'

/** Closes every ring and drops empty ones, in the given polygon itself. */
export function fixLinearRing<T extends Partial<Land>>(polygon: T): T {
  if (!polygon.coordinates) return polygon
  if (polygon.type === 'MultiPolygon') {
    polygon.coordinates = polygon.coordinates.map(closed).filter(rings => rings.length)
  } else polygon.coordinates = closed(polygon.coordinates as Position[][])
  return polygon
}

function closed(rings: Position[][]): Position[][] {
  const filled = rings.filter(ring => ring.length)
  for (const ring of filled) {
    const [first = [], last = []] = [ring[0], ring.at(-1)]
    if (!coordsEqual(first, last)) ring.push([...first])
  }
  return filled
}

export function coordsEqual(one: Position, other: Position): boolean {
  return one[0] === other[0] && one[1] === other[1]
}

/** Of a closed ring. */
export function isClockwise(ring: readonly Position[]): boolean {
  const doubled = ring.reduce((sum, [x = 0, y = 0], i) => {
    const [beforeX = 0, beforeY = 0] = ring[i - 1] ?? [x, y]
    return sum + (x - beforeX) * (y + beforeY)
  }, 0)
  return doubled > 0
}

export function isClockwiseLatLngLit(ring: readonly Place[]): boolean {
  return isClockwise(ring.map(({ lat, lng }) => [lng, lat]))
}

/** Where a parallel crosses the ring; a hole's border counts like any other. */
export function crossings(ring: readonly Position[], latitude: number): number[] {
  return ring.flatMap(([x = 0, y = 0], i) => {
    const [beforeX = 0, beforeY = 0] = ring.at(i - 1) ?? []
    return y > latitude === beforeY > latitude ? [] : [x + ((beforeX - x) * (latitude - y)) / (beforeY - y)]
  })
}

/**
 * Twice the area, which is negative where the corners run clockwise. Counted from the ring's own corner: products of whole
 * degrees would drown a garden.
 */
export function doubledArea(ring: readonly (readonly number[])[]): number {
  const [startX = 0, startY = 0] = ring[0] ?? []
  return ring.reduce((sum, [x = 0, y = 0], i) => {
    const [beforeX = 0, beforeY = 0] = ring.at(i - 1) ?? []
    return sum + (beforeX - startX) * (y - startY) - (x - startX) * (beforeY - startY)
  }, 0)
}
