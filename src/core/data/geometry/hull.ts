// @ts-expect-error the package describes no types
import concaveman from 'concaveman'
import type { Feature, Polygon, Position } from 'geojson'
import { type AnyGeometry, linesOf, polygonsOf } from './shapes.ts'

const hullOf = concaveman as (points: Position[], concavity: number) => Position[]

/** The outline around all positions; the smaller the concavity, the closer it follows them. */
export function convex(given: AnyGeometry, { concavity = Infinity } = {}): Feature<Polygon> | null {
  const positions = [...linesOf(given), ...polygonsOf(given).flat()].flat()
  const ring = positions.length ? hullOf(positions, concavity) : []
  // a closed triangle has four
  if (ring.length < 4) return null
  return { type: 'Feature', properties: {}, geometry: { type: 'Polygon', coordinates: [ring] } }
}
