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
