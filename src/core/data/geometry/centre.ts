import { booleanPointInPolygon } from '@turf/boolean-point-in-polygon'
import { centerOfMass } from '@turf/center-of-mass'
import type { Point, Position } from 'geojson'
import { union } from './clip.ts'
import { squareMetres } from './ellipsoid.ts'
import { crossings } from './rings.ts'
import { type AnyGeometry, partsOf } from './shapes.ts'

/** Where a field's label goes: its centre of mass, or the widest place of a field that bends around its centre. */
export function findFieldLabelPosition(given: AnyGeometry): Point | null {
  const land = union(given) // the map leaves its rings open
  if (!land.coordinates.length) return null
  const centre = centerOfMass(land).geometry
  if (booleanPointInPolygon(centre, land, { ignoreBoundary: true })) return centre
  const inside = widestPlace(land)
  return inside && { type: 'Point', coordinates: inside }
}

/** The middle of the longest run from west to east, on a few parallels through the largest part. */
function widestPlace(land: AnyGeometry): Position | null {
  const [largest] = partsOf(land).sort((one, other) => squareMetres(other) - squareMetres(one))
  const rings = largest?.coordinates ?? []
  const latitudes = (rings[0] ?? []).map(([, latitude = 0]) => latitude)
  const [south, north] = [Math.min(...latitudes), Math.max(...latitudes)]
  const runs = [1, 2, 3, 4, 5, 6, 7].flatMap(eighth => {
    const latitude = south + ((north - south) * eighth) / 8
    const borders = rings.flatMap(ring => crossings(ring, latitude)).sort((a, b) => a - b)
    return borders.flatMap((west, i) => {
      const east = borders[i + 1]
      return i % 2 || east === undefined ? [] : [{ width: east - west, place: [(west + east) / 2, latitude] }]
    })
  })
  const widest = runs.reduce((best, run) => (run.width > best.width ? run : best), { width: 0, place: [] as Position })
  return widest.width ? widest.place : null
}
