import type { Feature, GeoJSON, MultiPolygon, Polygon, Position } from 'geojson'

/** Land: one outline or several, each with its holes. Without coordinates it is empty. */
export type Land = Polygon | MultiPolygon

/** What the geometry functions take: a geometry or a feature around it; nothing counts as empty. */
export type AnyGeometry = GeoJSON | null | undefined

export const noLand = (): Polygon => ({ type: 'Polygon', coordinates: [] })

/** The outlines in any GeoJSON, each as its list of rings; points and lines have none. */
export function polygonsOf(given: AnyGeometry): Position[][][] {
  switch (given?.type) {
    case 'Polygon':
      return given.coordinates.length ? [given.coordinates] : []
    case 'MultiPolygon':
      return given.coordinates.filter(rings => rings.length)
    case 'Feature':
      return polygonsOf(given.geometry)
    case 'FeatureCollection':
      return given.features.flatMap(polygonsOf)
    case 'GeometryCollection':
      return given.geometries.flatMap(polygonsOf)
    default:
      return []
  }
}

/** The lines in any GeoJSON; a point is a line of one position. */
export function linesOf(given: AnyGeometry): Position[][] {
  switch (given?.type) {
    case 'Point':
      return [[given.coordinates]]
    case 'MultiPoint':
      return given.coordinates.map(position => [position])
    case 'LineString':
      return [given.coordinates]
    case 'MultiLineString':
      return given.coordinates
    case 'Feature':
      return linesOf(given.geometry)
    case 'FeatureCollection':
      return given.features.flatMap(linesOf)
    case 'GeometryCollection':
      return given.geometries.flatMap(linesOf)
    default:
      return []
  }
}

export function landOf(polygons: Position[][][]): Land {
  const [first, ...others] = polygons
  if (!first) return noLand()
  return others.length ? { type: 'MultiPolygon', coordinates: polygons } : { type: 'Polygon', coordinates: first }
}

/** Each part of the land as an outline of its own. */
export function partsOf(given: AnyGeometry): Polygon[] {
  return polygonsOf(given).map(coordinates => ({ type: 'Polygon', coordinates }))
}

/** Empty land becomes null, as the callers of the facade test for it. */
export function featureOf(land: Land): Feature<Land> | null {
  return land.coordinates.length ? { type: 'Feature', properties: {}, geometry: land } : null
}
