import type { LineString, Polygon, Position } from 'geojson'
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

/** Between GeoJSON and what the map holds. The map takes plain {lat, lng} wherever it takes positions of its own. */
export const mapConversions = {
  getGeoJsonFromPath: (path: MapPath): LineString => ({
    type: 'LineString',
    coordinates: googleLatLngCollectionToArray(path, googleLatLngToArray),
  }),

  /** Rings for a Polygon, polygons of rings for a MultiPolygon. */
  geoJsonPolygonToLatLngLit,
}

export function geoJsonPolygonToLatLngLit(geometry: Polygon): Place[][]
export function geoJsonPolygonToLatLngLit(geometry: Land): Place[][] | Place[][][]
export function geoJsonPolygonToLatLngLit(geometry: Land): Place[][] | Place[][][] {
  return geometry.type === 'Polygon'
    ? polygonCoordinatesToGeometry(geometry.coordinates)
    : geometry.coordinates.map(polygonCoordinatesToGeometry)
}
