/*
 * Tells the platform whether two shapes meet: either one holds a part of the other, or their lines
 * cross.
 */
import type { Geometry, Position } from 'geojson'
import { setGeoIntersects } from '../../platform/server.ts'
import { oturf, partsOf } from '../data/geometry/index.ts'

type Shape = Exclude<Geometry, { type: 'GeometryCollection' }>
const isLand = (shape: Shape) => shape.type === 'Polygon' || shape.type === 'MultiPolygon'
const isPoint = (shape: Shape) => shape.type === 'Point' || shape.type === 'MultiPoint'

/** A position of each part: without a crossing a part lies in other land with all of it, or with nothing. */
function firsts(shape: Shape): Position[] {
  // The first ring of a polygon is its outer one, so holes are not looked at here.
  if (isLand(shape)) return partsOf(shape).map(({ coordinates }) => coordinates[0]![0]!)
  if (shape.type === 'Point') return [shape.coordinates]
  if (shape.type === 'MultiLineString') return shape.coordinates.map(line => line[0]!)
  return shape.type === 'MultiPoint' ? shape.coordinates : [shape.coordinates[0] as Position]
}
const holds = (land: Shape, other: Shape) =>
  isLand(land) && firsts(other).some(position => oturf.booleanPointInPolygon(position, land))

const feature = <S extends Shape>(geometry: S) => ({ type: 'Feature' as const, properties: {}, geometry })
/**
 * A point has no line to cross and is left to `holds`.
 */
const cross = (one: Shape, other: Shape) =>
  !isPoint(one) &&
  !isPoint(other) &&
  oturf.lineIntersect(feature(one) as never, feature(other) as never).features.length > 0

setGeoIntersects((value, shape) => {
  const [one, other] = [value, shape] as unknown as [Shape, Shape]
  // Both directions are needed: a field within a district holds none of the district's positions,
  // while the district holds the field's.
  return holds(one, other) || holds(other, one) || cross(one, other)
})
