import type { LineString, Point, Polygon, Position } from 'geojson'
import type { Land } from './shapes.ts'

/** A position on earth. */
export type Place = { lat: number; lng: number }
/** A position as the map holds it. */
export type LatLng = { lat(): number; lng(): number }
/** What the map calls an array of its own; a plain list does as well. */
export type MapList<T> = { getArray(): T[] } | readonly T[]
export type MapPath = MapList<LatLng | Place>

const listOf = <T>(list: MapList<T>): readonly T[] => ('getArray' in list ? list.getArray() : list)

const isPlain = (position: LatLng | Place): position is Place => typeof position.lat !== 'function'

export function googleLatLngToObject(position: LatLng | Place): Place {
  return isPlain(position) ? { lat: position.lat, lng: position.lng } : { lat: position.lat(), lng: position.lng() }
}

export function googleLatLngToArray(position: LatLng | Place): Position {
  const { lat, lng } = googleLatLngToObject(position)
  return [lng, lat]
}

export function googleLatLngCollectionToArray<T>(path: MapPath, convert: (position: LatLng | Place) => T): T[] {
  return listOf(path).map(position => convert(position))
}

export function googleLatLngsToArray(paths: MapList<MapPath>): Position[][]
export function googleLatLngsToArray<T>(paths: MapList<MapPath>, convert: (position: LatLng | Place) => T): T[][]
export function googleLatLngsToArray(
  paths: MapList<MapPath>,
  convert: (position: LatLng | Place) => unknown = googleLatLngToArray,
) {
  return listOf(paths).map(path => googleLatLngCollectionToArray(path, convert))
}

export const toLatLng = ([lng = NaN, lat = NaN]: Position): Place => ({ lat, lng })

/** Rings of positions as rings of {lat, lng}. */
export function polygonCoordinatesToGeometry(rings: readonly Position[][]): Place[][] {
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
  multiLatLngLitToCoords: (rings: readonly Place[][]) => googleLatLngsToArray(rings),
  /** Each ring becomes an outline of its own. */
  multiLatLngLitToCoords2: (rings: readonly Place[][]) => googleLatLngsToArray(rings).map(ring => [ring]),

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

export function geoJsonPolygonToLatLngLit(geometry: Polygon): Place[][]
export function geoJsonPolygonToLatLngLit(geometry: Land): Place[][] | Place[][][]
export function geoJsonPolygonToLatLngLit(geometry: Land): Place[][] | Place[][][] {
  return geometry.type === 'Polygon'
    ? polygonCoordinatesToGeometry(geometry.coordinates)
    : geometry.coordinates.map(polygonCoordinatesToGeometry)
}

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
