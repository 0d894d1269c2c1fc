import type { GeoJSON, Position } from 'geojson'
import { compressLine, computeAngle } from '../tracks/thin.ts'
import { difference, intersect, union } from './clip.ts'
import {
  googleLatLngToArray,
  type LatLng,
  type Place,
  mapConversions,
  type MapPath,
  polygonCoordinatesToGeometry,
} from './positions.ts'
import { fixLinearRing } from './rings.ts'
import { type AnyGeometry, type Land, polygonsOf } from './shapes.ts'
import { widen } from './widen.ts'

/** Strips of a field that are left out of its cropped area, by their ids. */
export type Buffers = Record<string, { polygon?: AnyGeometry; active?: boolean }>

/**
 * Strips around lines and along borders, and what they leave of a field. What "width" means differs: around a track it
 * reaches to each side, around a drawn line it is the whole strip, and along a border it is negative to lie inside.
 */
export const JstsFieldHelpers = {
  /** The width lies on each side of the line. */
  getBufferGeoJsonFromLineCoords: trackStrip,
  getBufferGeoJsonFromLineLatLngLit: (points: readonly (Place | null | undefined)[], width?: number) =>
    trackStrip(
      points.flatMap(point => (point ? [[point.lng, point.lat]] : [])),
      width,
    ),

  /** The width is that of the whole strip. */
  getBufferGeoJsonFromLineCoordsTurf: lineStrip,
  getBufferGeoJsonFromLineCoordsTurfSplit: lineStrip,
  getBufferGeoJsonFromLinePath: (path: MapPath, width?: number) =>
    lineStrip(mapConversions.getGeoJsonFromPath(path).coordinates, width),

  getBufferGeoJsonFromFieldShape: borderStrip,

  createJstsPolygonFromFieldWithoutBuffers: withoutBuffers,
  calculateFieldGeometryWithoutBuffers3: withoutBuffers,
  calculateFieldGeometryWithoutBuffers: (field: { polygon?: AnyGeometry }, buffers: Buffers, onlyActive?: boolean) =>
    polygonsOf(withoutBuffers(field.polygon, buffers, onlyActive)).flatMap(polygonCoordinatesToGeometry),
  calculateFieldGeometryWithoutBuffers2: (polygon: AnyGeometry, strips: readonly AnyGeometry[]): Place[] =>
    polygonsOf(difference(polygon, ...strips)).flatMap(rings => polygonCoordinatesToGeometry(rings).flat()),

  union: (one: AnyGeometry, other: AnyGeometry): Land => union(one, other),
  getFieldBufferPolygon2: intersect,
  getFieldBufferPolygon: (land: AnyGeometry, rings: readonly (readonly (LatLng | Place)[])[]): Land =>
    intersect(land, { type: 'Polygon', coordinates: rings.map(ring => ring.map(googleLatLngToArray)) }),
  /** All geometry here is GeoJSON already. */
  createJstsObject: <T extends GeoJSON>(geometry: T): T => geometry,
  getArea: squareDegrees,

  compressLine,
  computeAngle,
  fixLinearRing,
  ...mapConversions,
}

function trackStrip(positions: readonly Position[], width = 3): Land {
  return widen({ type: 'LineString', coordinates: [...positions] }, width, 5)
}

function lineStrip(positions: readonly Position[], width = 3): Land | null {
  return positions.length < 2 ? null : widen({ type: 'LineString', coordinates: [...positions] }, width / 2)
}

/** A field narrower than two strips is all strip. */
function borderStrip(field: AnyGeometry, width = 3): Land {
  return difference(field, widen(field, width))
}

function withoutBuffers(field: AnyGeometry, buffers: Buffers, onlyActive = true): Land {
  const cutOut = Object.values(buffers).filter(({ active }) => active || !onlyActive)
  return difference(field, ...cutOut.map(({ polygon }) => polygon))
}

/** For comparing shapes with one another; land is measured in hectares. */
function squareDegrees(land: AnyGeometry): number {
  const ringArea = (ring: Position[]) => {
    const [startX = 0, startY = 0] = ring[0] ?? []
    const doubled = ring.reduce((sum, [x = 0, y = 0], i) => {
      const [beforeX = 0, beforeY = 0] = ring.at(i - 1) ?? []
      return sum + (beforeX - startX) * (y - startY) - (x - startX) * (beforeY - startY)
    }, 0)
    return Math.abs(doubled) / 2
  }
  return polygonsOf(land).reduce(
    (sum, [outline = [], ...holes]) => sum + ringArea(outline) - holes.reduce((cut, hole) => cut + ringArea(hole), 0),
    0,
  )
}
