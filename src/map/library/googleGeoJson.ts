/*
 * Turns GeoJSON into markers, polylines and polygons, and flattens such results into a plain list.
 * The result is nested like the input: a collection gives an array with one entry per member, a
 * geometry of several parts an array of shapes. `ofGeometry` finds the maker by the type's name,
 * and a member it cannot read becomes an error object while the others are still converted.
 */
import type { Feature, GeoJSON, Position } from 'geojson'
import type { Place } from '../../core/data/geometry/index.ts'
import { doubledArea } from '../../core/data/geometry/rings.ts'
import { maps } from './maps.ts'

export type MapShape = google.maps.Marker | google.maps.Polyline | google.maps.Polygon
export interface GeoJsonError {
  type: 'Error'
  message: string
}
export type Converted = MapShape | GeoJsonError | Converted[]
type Options = Record<string, unknown> | null

/** A line given as the first member of its coordinates. */
interface OldPolyline {
  type: 'Polyline'
  coordinates: Position[][]
}

const missing = (type: string, members: string): GeoJsonError => ({
  type: 'Error',
  message: `Invalid GeoJSON object: ${type} object missing ${members} member.`,
})
const unknownTop: GeoJsonError = {
  type: 'Error',
  message:
    'Invalid GeoJSON object: GeoJSON object must be one of "Point", "LineString", "Polygon", "MultiPolygon", "Polyline", "Feature", "FeatureCollection" or "GeometryCollection".',
}
const unknownInside: GeoJsonError = {
  type: 'Error',
  message: 'Invalid GeoJSON object: Geometry object must be one of "Point", "LineString", "Polygon" or "MultiPolygon".',
}

/** Map objects out of GeoJSON; what cannot be read becomes an error in its place. */
export function GoogleGeoJson(given: GeoJSON | OldPolyline, options?: Options): Converted {
  switch (given.type) {
    case 'FeatureCollection':
      // Typed as present, but data read at run time may lack it, and `map` would then throw.
      if (!(given.features as unknown)) return missing('FeatureCollection', '"features"')
      return given.features.map(feature => ofGeometry(feature.geometry, options, feature.properties))
    case 'GeometryCollection':
      if (!(given.geometries as unknown)) return missing('GeometryCollection', '"geometries"')
      return given.geometries.map(geometry => ofGeometry(geometry, options))
    case 'Feature':
      return ofFeature(given, options)
    default:
      // Only here may the input be of any type, so the error lists the collections too.
      return ofGeometry(given, options, undefined, unknownTop)
  }
}

function ofFeature({ geometry, properties }: Feature, options?: Options): Converted {
  // A feature given alone needs both; inside a collection one without properties is still
  // converted.
  if (!(geometry as unknown) || !properties) return missing('Feature', '"properties" or "geometry"')
  return ofGeometry(geometry, options, properties)
}

function ofGeometry(
  geometry: GeoJSON | OldPolyline | null | undefined,
  options?: Options,
  properties?: Feature['properties'],
  unknownType = unknownInside,
): Converted {
  // Collections may be nested; the feature's properties go down to every member.
  if (geometry?.type === 'GeometryCollection')
    return geometry.geometries.map(member => ofGeometry(member, options, properties))
  const makers = geometry && shapesOf[geometry.type as keyof typeof shapesOf]
  if (!makers) return unknownType
  const { coordinates } = geometry as { coordinates?: unknown }
  if (!coordinates) return missing('Geometry', '"coordinates"')
  const made = makers(coordinates as never, { ...options })
  // Each part of a multiple geometry gets the same properties object, to be read with
  // `get('geojsonProperties')`.
  if (properties) for (const shape of [made].flat()) shape.set('geojsonProperties', properties)
  return made
}

/**
 * GeoJSON puts longitude first. A missing number becomes NaN, and a height is dropped.
 */
const place = ([lng = NaN, lat = NaN]: Position): Place => ({ lat, lng })
const marker = (position: Position, options: object) => new maps.Marker({ ...options, position: place(position) })
const polyline = (line: Position[], options: object) => new maps.Polyline({ ...options, path: line.map(place) })
const polygon = (rings: Position[][], options: object) => new maps.Polygon({ ...options, paths: woundPaths([rings]) })

const shapesOf = {
  Point: marker,
  MultiPoint: (positions: Position[], options: object) => positions.map(position => marker(position, options)),
  LineString: polyline,
  MultiLineString: (lines: Position[][], options: object) => lines.map(line => polyline(line, options)),
  Polygon: polygon,
  MultiPolygon: (parts: Position[][][], options: object) => parts.map(rings => polygon(rings, options)),
  // Only the first line is drawn; without one the path is empty.
  Polyline: ([line = []]: Position[][], options: object) => polyline(line, options),
} satisfies Record<string, (coordinates: never, options: object) => MapShape | MapShape[]>

/** The rings of all parts, outlines one way round and holes the other: only so does the map draw holes as holes. */
export function woundPaths(parts: Position[][][]): Place[][] {
  // The first ring of the first part sets the direction for all. If it and its hole both have a
  // positive area, the hole is reversed; a second part's outline is turned to match the first.
  let first: boolean | undefined
  return parts.flatMap(rings =>
    rings.map((ring, i) => {
      const direction = doubledArea(ring) > 0
      first ??= direction
      const wanted = i === 0 ? first : !first
      const path = ring.map(place)
      // `path` is a new array, so reversing it leaves the given coordinates as they were.
      return direction === wanted ? path : path.reverse()
    }),
  )
}

/** All shapes of a result; errors are left out. */
export function shapesIn(converted: Converted): MapShape[] {
  // `Infinity` flattens every level; the cast only satisfies the type. Errors have no `setMap`,
  // which tells them from shapes.
  return [converted].flat(Infinity as 1).filter((shape): shape is MapShape => 'setMap' in shape)
}
