// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { bezierSpline } from '@turf/bezier-spline'
import { lineString } from '@turf/helpers'
import { getType } from '@turf/invariant'
import { lineOffset } from '@turf/line-offset'
import { nearestPointOnLine } from '@turf/nearest-point-on-line'
import { pointsWithinPolygon } from '@turf/points-within-polygon'
import { polygonToLine } from '@turf/polygon-to-line'
import { rhumbBearing } from '@turf/rhumb-bearing'
import { transformScale } from '@turf/transform-scale'
import { transformTranslate } from '@turf/transform-translate'
import type { GeoJSON, Point, Polygon, Position } from 'geojson'
import { difference, intersect } from './clip.ts'
import { splitPolygon } from './cut.ts'
import { EagriGeometry as theEagriGeometry } from './eagri.ts'
import { oturf as theOturf } from './oturf.ts'
import {
  geoJsonPolygonToLatLngLit,
  googleLatLngCollectionToArray,
  googleLatLngsToArray,
  googleLatLngToArray,
  googleLatLngToObject,
  type LatLng,
  mapConversions,
  type MapList,
  type MapPath,
  type Place,
  polygonCoordinatesToGeometry,
  toLatLng,
} from './positions.ts'
import { type AnyGeometry, type Land, polygonsOf } from './shapes.ts'
import { JstsFieldHelpers as theJstsFieldHelpers, lineStrip } from './strips.ts'
import { TurfHelpers as theTurfHelpers } from './turfHelpers.ts'

export const EagriGeometry = Object.assign(theEagriGeometry, {
  wgs84GeoJsonToLatLngGeometry: geoJsonPolygonToLatLngLit,

  /** Rings of a single polygon. */
  geometryToWgsGeometryOld(wkt: string): Place[][] {
    const land = EagriGeometry.jstskWktToWgs84GeoJson(wkt)
    return land.type === 'Polygon' ? geoJsonPolygonToLatLngLit(land) : []
  },

  /** One outline with its holes, in spite of the name. */
  wgsGeometryToMultiPolygon2(rings: unknown): Polygon | undefined {
    if (!Array.isArray(rings)) return undefined
    return { type: 'Polygon', coordinates: (rings as Place[][]).map(theEagriGeometry.createPolygon) }
  },
})

export const oturf = Object.assign(theOturf, {
  buffer2: theOturf.buffer,
  /** The outline with the most corners. */
  pickCoords: (polygons: readonly Position[][][]): Position[] =>
    polygons.reduce<Position[]>((most, [outline = []]) => (outline.length > most.length ? outline : most), []),

  bezierSpline,
  getType,
  lineOffset,
  lineString,
  nearestPointOnLine,
  pointsWithinPolygon,
  polygonToLine,
  rhumbBearing,
  transformScale,
  transformTranslate,
})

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

export const JstsFieldHelpers = Object.assign(theJstsFieldHelpers, {
  /** One outline with its holes, in spite of the name. */
  multiLatLngToGeoJsonMultiPolygon: (paths: MapList<MapPath>): Polygon => ({
    type: 'Polygon',
    coordinates: googleLatLngsToArray(paths),
  }),

  getBufferGeoJsonFromLineLatLngLit: (points: readonly (Place | null | undefined)[], width?: number) =>
    theJstsFieldHelpers.getBufferGeoJsonFromLineCoords(
      points.flatMap(point => (point ? [[point.lng, point.lat]] : [])),
      width,
    ),

  /** The width is that of the whole strip. */
  getBufferGeoJsonFromLineCoordsTurf: lineStrip,
  getBufferGeoJsonFromLineCoordsTurfSplit: lineStrip,

  createJstsPolygonFromFieldWithoutBuffers: theJstsFieldHelpers.calculateFieldGeometryWithoutBuffers3,
  calculateFieldGeometryWithoutBuffers2: (polygon: AnyGeometry, strips: readonly AnyGeometry[]): Place[] =>
    polygonsOf(difference(polygon, ...strips)).flatMap(rings => polygonCoordinatesToGeometry(rings).flat()),
  getFieldBufferPolygon2: intersect,
  getFieldBufferPolygon: (land: AnyGeometry, rings: readonly (readonly (LatLng | Place)[])[]): Land =>
    intersect(land, { type: 'Polygon', coordinates: rings.map(ring => ring.map(googleLatLngToArray)) }),
  /** All geometry here is GeoJSON already. */
  createJstsObject: <T extends GeoJSON>(geometry: T): T => geometry,
  getArea: squareDegrees,

  getLatLngLitPathFromLatLngPath: (path: MapPath) => googleLatLngCollectionToArray(path, googleLatLngToObject),

  multiLatLngToCoords: (paths: MapList<MapPath>) => googleLatLngsToArray(paths),
  multiLatLngLitToCoords: (rings: readonly Place[][]) => googleLatLngsToArray(rings),
  /** Each ring becomes an outline of its own. */
  multiLatLngLitToCoords2: (rings: readonly Place[][]) => googleLatLngsToArray(rings).map(ring => [ring]),

  multiCoordsToPaths: polygonCoordinatesToGeometry,
  /** One path for each polygon, all its rings in a row. */
  multiCoordsToPaths2: (polygons: readonly Position[][][]) => polygons.map(rings => rings.flat().map(toLatLng)),
  geoJsonPointToGmapPoint: ({ coordinates }: Point) => toLatLng(coordinates),
  geoJsonMultiPolygonToLatLngLit: ({ coordinates }: { coordinates: Position[][][] }) =>
    coordinates.map(polygonCoordinatesToGeometry),

  polygonCoordsToMultipolygonCoords,
})

type MapPolygon = { getPaths(): MapList<MapPath> }
type MapPolyline = { getPath(): MapPath }

export const TurfHelpers = Object.assign(theTurfHelpers, {
  splitGmapPolygon(polygon: MapPolygon, polyline: MapPolyline) {
    return splitPolygon(
      JstsFieldHelpers.multiLatLngToGeoJsonMultiPolygon(polygon.getPaths()),
      mapConversions.getGeoJsonFromPath(polyline.getPath()),
    )
  },

  /** Its sign tells on which side of the line from `a` to `b` the point lies. */
  pointToLineSide(p: Place, a: Place, b: Place): number {
    return (b.lat - a.lat) * (p.lng - a.lng) - (p.lat - a.lat) * (b.lng - a.lng)
  },
})

/** Cuts positions in a row into rings: a ring ends where its first position comes again. */
export function polygonCoordsToMultipolygonCoords<T extends Place | Position>(positions: readonly T[]): T[][] {
  const rings: T[][] = []
  let ring: T[] = []
  for (const position of positions) {
    ring.push(position)
    if (ring.length > 1 && samePlace(ring[0]!, position)) {
      rings.push(ring)
      ring = []
    }
  }
  return ring.length ? [...rings, ring] : rings
}

function samePlace(one: Place | Position, other: Place | Position): boolean {
  const [a, b] = [one, other].map(place => ('lat' in place ? place : toLatLng(place)))
  return a?.lat === b?.lat && a?.lng === b?.lng
}

export const GoogleGeoConvertor = {
  googleLatLngToArray,
  googleLatLngToObject,
  googleLatLngCollectionToArray,
  googleLatLngsToArray,
  polygonCoordinatesToGeometry,
}
