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

export function isShape(value: unknown, taken?: readonly string[], most = Infinity): boolean {
  if (typeof value !== 'object' || value === null) return false
  const { type, coordinates } = value as { type?: unknown; coordinates?: unknown }
  if (typeof type !== 'string' || !Object.hasOwn(nesting, type) || (taken && !taken.includes(type))) return false
  const levels = nesting[type as Shape['type']]
  return isNested(coordinates, levels) && countOf(coordinates as unknown[], levels) <= most
}

export const cornersOf = (shape: Shape | null | undefined): number =>
  shape ? countOf(shape.coordinates, nesting[shape.type]) : 0

const countOf = (coordinates: unknown[], levels: number): number =>
  levels > 1
    ? coordinates.reduce<number>((sum, part) => sum + countOf(part as unknown[], levels - 1), 0)
    : levels
      ? coordinates.length
      : 1

/** The same shape on the ground: what a device adds of heights would be taken for a place by whoever looks for bounds. */
export function withoutHeights(shape: unknown): unknown {
  const { coordinates } = (shape ?? {}) as { coordinates?: unknown }
  if (!Array.isArray(coordinates) || !hasHeights(coordinates)) return shape
  return { ...(shape as object), coordinates: flat(coordinates) }
}

const isPosition = (part: unknown[]) => typeof part[0] === 'number'
const hasHeights = (part: unknown): boolean =>
  Array.isArray(part) && (isPosition(part) ? part.length > 2 : part.some(hasHeights))
const flat = (part: unknown): unknown =>
  Array.isArray(part) ? (isPosition(part) ? part.slice(0, 2) : part.map(flat)) : part

function isNested(value: unknown, levels: number): boolean {
  if (!Array.isArray(value)) return false
  if (levels) return value.length > 0 && value.every(part => isNested(part, levels - 1))
  const [longitude, latitude] = value as number[]
  // whoever swaps the two lands in Africa, which no rule can see; metres of a national grid lie outside the world
  return (
    value.length >= 2 &&
    value.length <= 4 &&
    value.every(Number.isFinite) &&
    Math.abs(longitude!) <= 180 &&
    Math.abs(latitude!) <= 90
  )
}
