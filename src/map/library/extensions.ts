import type { Position } from 'geojson'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { type Land, oturf, outlineFault } from '../../core/data/geometry/index.ts'
import { landOf, noLand, polygonsOf } from '../../core/data/geometry/shapes.ts'
import { round } from '../../core/data/numbers.ts'
import { publicSettings } from '../../platform/data.ts'
import { type LatLng, maps } from './maps.ts'

/** Whatever can be put on a map and taken off. */
export interface MapObject {
  setMap(map: google.maps.Map | null): void
}
type WithPaths = { getPaths(): { getArray(): { getArray(): LatLng[] }[] }; get(name: string): unknown }

const ringsOf = (polygon: WithPaths): Position[][] =>
  polygon
    .getPaths()
    .getArray()
    .map(path => path.getArray().map(place => [place.lng(), place.lat()]))
const isRing = (corners: Position[]) => corners.length > 2

export function orv_getBounds(polygon: WithPaths): google.maps.LatLngBounds {
  const bounds = new maps.LatLngBounds()
  for (const path of polygon.getPaths().getArray()) for (const place of path.getArray()) bounds.extend(place)
  return bounds
}

/** The land that a map polygon shows: its paths are outlines of one or several parts with their holes. */
export function orv_getGeoJson(polygon: WithPaths): Land {
  if (polygon.get('parts')) return landOf(orv_getParts(polygon).flatMap(polygonsOf))
  return landOfRings(ringsOf(polygon).filter(isRing))
}

/**
 * The land of each part of a shape that is being changed. Its `parts` have the number of each path's part: the first path
 * of a part is its outline, and the others stay cut out of it wherever their corners are moved.
 */
export function orv_getParts(polygon: WithPaths): Land[] {
  const parts = polygon.get('parts') as readonly number[]
  const rings = ringsOf(polygon)
  return [...new Set(parts)].map(part => {
    const [outline = [], ...holes] = rings.filter((_, i) => parts[i] === part)
    return isRing(outline) ? cutOut([outline, ...holes.filter(isRing)].map(close)) : noLand()
  })
}

/** Rings stay as they were drawn, unless a hole reaches over the border or another hole. */
function cutOut(coordinates: Position[][]): Land {
  const part: Land = { type: 'Polygon', coordinates }
  const reachesOver = coordinates.length > 1 && outlineFault(part) === 'common.outline.holeOutside'
  return reachesOver ? (oturf.union(part, null)?.geometry ?? noLand()) : part
}

/** Hectares, rounded as they are stored. */
export function orv_getArea(polygon: WithPaths): number {
  return round(hectares(orv_getGeoJson(polygon)), publicSettings.ui.areaStoreDigits)
}

/** What belongs to a shape and leaves the map with it, such as its label. */
const companions = new WeakMap<object, MapObject[]>()

export function orv_addMapObject(shape: object, companion: MapObject): void {
  companions.set(shape, [...orv_mapObjects(shape), companion])
}

export const orv_mapObjects = (shape: object): MapObject[] => companions.get(shape) ?? []

/** A ring is a hole where an odd number of others lie around it. */
export function landOfRings(rings: Position[][]): Land {
  const closed = rings.map(close)
  const around = closed.map(ring => closed.filter(other => other !== ring && liesIn(ring, other)))
  const outlines = closed.filter((_, i) => around[i]!.length % 2 === 0)
  const parts = outlines.map(outline => {
    const depth = around[closed.indexOf(outline)]!.length
    const holes = closed.filter((_, i) => around[i]!.length === depth + 1 && around[i]!.includes(outline))
    return [outline, ...holes]
  })
  return parts.length > 1
    ? { type: 'MultiPolygon', coordinates: parts }
    : { type: 'Polygon', coordinates: parts[0] ?? [] }
}

function close(ring: Position[]): Position[] {
  const [first = [], last = []] = [ring[0], ring.at(-1)]
  return first[0] === last[0] && first[1] === last[1] ? ring : [...ring, [...first]]
}

/** By most of its corners: a hole may touch the outline around it. */
function liesIn(ring: Position[], other: Position[]): boolean {
  const corners = ring.slice(1)
  return corners.filter(corner => contains(other, corner)).length * 2 > corners.length
}

function contains(ring: Position[], [x = 0, y = 0]: Position): boolean {
  return ring.reduce((inside, [toX = 0, toY = 0], i) => {
    const [fromX = 0, fromY = 0] = ring.at(i - 1) ?? []
    return toY > y !== fromY > y && x < toX + ((fromX - toX) * (y - toY)) / (fromY - toY) ? !inside : inside
  }, false)
}
