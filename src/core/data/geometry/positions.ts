import type { LineString, Point, Polygon, Position } from 'geojson'
import type { Land } from './shapes.ts'

export type LatLngLit = { lat: number; lng: number }
/** A position as the map holds it. */
export type LatLng = { lat(): number; lng(): number }
/** What the map calls an array of its own; a plain list does as well. */
export type MapList<T> = { getArray(): T[] } | readonly T[]
export type MapPath = MapList<LatLng | LatLngLit>

const listOf = <T>(list: MapList<T>): readonly T[] => ('getArray' in list ? list.getArray() : list)

const isPlain = (position: LatLng | LatLngLit): position is LatLngLit => typeof position.lat !== 'function'

export function googleLatLngToObject(position: LatLng | LatLngLit): LatLngLit {
  return isPlain(position) ? { lat: position.lat, lng: position.lng } : { lat: position.lat(), lng: position.lng() }
}

export function googleLatLngToArray(position: LatLng | LatLngLit): Position {
  const { lat, lng } = googleLatLngToObject(position)
  return [lng, lat]
}

export function googleLatLngCollectionToArray<T>(path: MapPath, convert: (position: LatLng | LatLngLit) => T): T[] {
  return listOf(path).map(position => convert(position))
}

export function googleLatLngsToArray(paths: MapList<MapPath>): Position[][]
export function googleLatLngsToArray<T>(paths: MapList<MapPath>, convert: (position: LatLng | LatLngLit) => T): T[][]
export function googleLatLngsToArray(
  paths: MapList<MapPath>,
  convert: (position: LatLng | LatLngLit) => unknown = googleLatLngToArray,
) {
  return listOf(paths).map(path => googleLatLngCollectionToArray(path, convert))
}

export const toLatLng = ([lng = NaN, lat = NaN]: Position): LatLngLit => ({ lat, lng })

/** Rings of positions as rings of {lat, lng}. */
export function polygonCoordinatesToGeometry(rings: readonly Position[][]): LatLngLit[][] {
  return rings.map(ring => ring.map(toLatLng))
}

export const GoogleGeoConvertor = {
  googleLatLngToArray,
  googleLatLngToObject,
  googleLatLngCollectionToArray,
  googleLatLngsToArray,
  polygonCoordinatesToGeometry,
}

/** Between GeoJSON and what the map holds. The map takes plain {lat, lng} wherever it takes positions of its own. */
export const mapConversions = {
  getGeoJsonFromPath: (path: MapPath): LineString => ({
    type: 'LineString',
    coordinates: googleLatLngCollectionToArray(path, googleLatLngToArray),
  }),
  getLatLngLitPathFromLatLngPath: (path: MapPath) => googleLatLngCollectionToArray(path, googleLatLngToObject),

  multiLatLngToCoords: (paths: MapList<MapPath>) => googleLatLngsToArray(paths),
  /** One outline with its holes, in spite of the name. */
  multiLatLngToGeoJsonMultiPolygon: (paths: MapList<MapPath>): Polygon => ({
    type: 'Polygon',
    coordinates: googleLatLngsToArray(paths),
  }),
  multiLatLngLitToCoords: (rings: readonly LatLngLit[][]) => googleLatLngsToArray(rings),
  /** Each ring becomes an outline of its own. */
  multiLatLngLitToCoords2: (rings: readonly LatLngLit[][]) => googleLatLngsToArray(rings).map(ring => [ring]),

  multiCoordsToPaths: polygonCoordinatesToGeometry,
  /** One path for each polygon, all its rings in a row. */
  multiCoordsToPaths2: (polygons: readonly Position[][][]) => polygons.map(rings => rings.flat().map(toLatLng)),
  geoJsonPointToGmapPoint: ({ coordinates }: Point) => toLatLng(coordinates),

  /** Rings for a Polygon, polygons of rings for a MultiPolygon. */
  geoJsonPolygonToLatLngLit,
  geoJsonMultiPolygonToLatLngLit: ({ coordinates }: { coordinates: Position[][][] }) =>
    coordinates.map(polygonCoordinatesToGeometry),

  polygonCoordsToMultipolygonCoords,
}

export function geoJsonPolygonToLatLngLit(geometry: Polygon): LatLngLit[][]
export function geoJsonPolygonToLatLngLit(geometry: Land): LatLngLit[][] | LatLngLit[][][]
export function geoJsonPolygonToLatLngLit(geometry: Land): LatLngLit[][] | LatLngLit[][][] {
  return geometry.type === 'Polygon'
    ? polygonCoordinatesToGeometry(geometry.coordinates)
    : geometry.coordinates.map(polygonCoordinatesToGeometry)
}

/** Cuts positions in a row into rings: a ring ends where its first position comes again. */
export function polygonCoordsToMultipolygonCoords<T extends LatLngLit | Position>(positions: readonly T[]): T[][] {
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

function samePlace(one: LatLngLit | Position, other: LatLngLit | Position): boolean {
  const [a, b] = [one, other].map(place => ('lat' in place ? place : toLatLng(place)))
  return a?.lat === b?.lat && a?.lng === b?.lng
}
