import type { Geometry, GeometryCollection } from 'geojson'

/** A geometry with coordinates of its own. */
export type Shape = Exclude<Geometry, GeometryCollection>

/** How deep the positions lie in `coordinates`. */
const nesting: Record<Shape['type'], number> = {
  Point: 0,
  MultiPoint: 1,
  LineString: 1,
  MultiLineString: 2,
  Polygon: 2,
  MultiPolygon: 3,
}

export function isShape(value: unknown, taken?: readonly string[]): boolean {
  if (typeof value !== 'object' || value === null) return false
  const { type, coordinates } = value as { type?: unknown; coordinates?: unknown }
  if (typeof type !== 'string' || !Object.hasOwn(nesting, type) || (taken && !taken.includes(type))) return false
  return isNested(coordinates, nesting[type as Shape['type']])
}

function isNested(value: unknown, levels: number): boolean {
  if (!Array.isArray(value)) return false
  if (levels) return value.length > 0 && value.every(part => isNested(part, levels - 1))
  return value.length >= 2 && value.length <= 4 && value.every(Number.isFinite)
}
