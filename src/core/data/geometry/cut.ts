import { booleanPointInPolygon } from '@turf/boolean-point-in-polygon'
import type { LineString, Polygon, Position } from 'geojson'
import { difference, union } from './clip.ts'
import { pointToLineDistance } from './distances.ts'
import { type AnyGeometry, partsOf, polygonsOf } from './shapes.ts'
import { widen } from './widen.ts'

/** Metres on each side of a cutting line that belong to neither part. */
export const cutWidth = 0.1

/** The parts that a line divides land into; parts that it misses stay whole. */
export function cutByLine(land: AnyGeometry, line: LineString): Polygon[] {
  return partsOf(difference(land, widen(line, cutWidth)))
}

/** The text key of why a line cannot divide the land yet, for whoever is drawing it. */
export function cutLineFault(land: AnyGeometry, line: LineString): string | undefined {
  if (line.coordinates.length < 2) return 'common.outline.lineTooShort'
  return endsInside(land, line) ? 'common.outline.lineEndsInside' : undefined
}

export function splitPolygon(polygon: Polygon, line: LineString): Polygon[] | null {
  // both may come from a drawing that is not finished
  if ((polygon as AnyGeometry)?.type !== 'Polygon') throw new Error('The polygon must be a Polygon geometry')
  if ((line as AnyGeometry)?.type !== 'LineString') throw new Error('The polyline must be a LineString geometry')
  if (endsInside(polygon, line))
    throw new Error('Both first and last points of the polyline must be outside of the polygon')
  return line.coordinates.length < 2 ? null : cutByLine(polygon, line)
}

function endsInside(land: AnyGeometry, { coordinates }: LineString): boolean {
  return [coordinates[0], coordinates.at(-1)].some(end => end && isWellInside(end, land))
}

/** An end that has snapped to the outline lies on it only as well as numbers allow, and cuts it all the same. */
function isWellInside(end: Position, land: AnyGeometry): boolean {
  const closed = union(land) // the map leaves its rings open
  if (!closed.coordinates.length || !booleanPointInPolygon(end, closed)) return false
  return polygonsOf(closed)
    .flat()
    .every(ring => pointToLineDistance(end, ring) * 1000 > cutWidth / 2)
}
