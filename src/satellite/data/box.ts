import { metresPerDegree } from '../../core/data/geometry/ellipsoid.ts'
import { type Land, partsOf } from '../../core/data/geometry/index.ts'

export interface Box {
  north: number
  south: number
  east: number
  west: number
}

/** The box around a field; its pictures fill it from edge to edge. */
export function boxOf(land: Land): Box {
  const corners = partsOf(land).flatMap(part => part.coordinates[0] ?? [])
  const [longitudes, latitudes] = [0, 1].map(axis => corners.map(corner => corner[axis] ?? 0)) as [number[], number[]]
  return {
    north: Math.max(...latitudes),
    south: Math.min(...latitudes),
    east: Math.max(...longitudes),
    west: Math.min(...longitudes),
  }
}

/** Its metres from the west to the east, and from the north to the south. */
export function sidesOf({ north, south, east, west }: Box): [across: number, along: number] {
  const [perEast, perNorth] = metresPerDegree((north + south) / 2)
  return [(east - west) * perEast, (north - south) * perNorth]
}

/** Pixels of a picture from a satellite, which sees squares of ten metres. */
export function pixelsOf(box: Box): { width: number; height: number } {
  const [width, height] = sidesOf(box).map(side => Math.min(2500, Math.max(1, Math.round(side / 10)))) as [
    number,
    number,
  ]
  return { width, height }
}
