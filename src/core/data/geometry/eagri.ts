import type { Position } from 'geojson'
import { jtsk_to_wgs, orProj4 } from './national.ts'
import { type Place } from './positions.ts'
import { coordsEqual, isClockwiseLatLngLit } from './rings.ts'
import type { Land } from './shapes.ts'

/** Outlines as the land registry sends them, in national coordinates, and as fields keep them. */
export const EagriGeometry = {
  jstskWktToWgs84GeoJson: (wkt: string): Land => EagriGeometry.sjtskGeoJsonToWgs84GeoJson(readWkt(wkt)),

  /** Changes the given geometry itself. */
  sjtskGeoJsonToWgs84GeoJson<T extends Land>(geometry: T): T {
    const polygons = geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates
    for (const ring of polygons.flat()) ring.forEach((position, i) => (ring[i] = toWgs84(position)))
    return geometry
  },

  /** Turns holes clockwise, in the list itself, so that the map draws them as holes. */
  checkDirection(rings: Place[][]): Place[][] {
    for (const hole of rings.slice(1)) if (!isClockwiseLatLngLit(hole)) hole.reverse()
    return rings
  },

  createPolygon,
  coordsEqual,
  jtsk_to_wgs,
}

function createPolygon(ring: readonly Place[]): Position[] {
  const positions = ring.map(({ lat, lng }): Position => [lng, lat])
  const [first, last] = [positions[0], positions.at(-1)]
  return first && last && !coordsEqual(first, last) ? [...positions, [...first]] : positions
}

function toWgs84([first = NaN, second = NaN]: Position): Position {
  const { lat, lng } = orProj4.jstskToWgs84(second, first)
  return [lng, lat]
}

/** "POLYGON ((x y, …), (…))" or "MULTIPOLYGON (((…)))"; anything else fails, so that no field loses its land silently. */
function readWkt(wkt: string): Land {
  const [, type, body = ''] = /^\s*(MULTIPOLYGON|POLYGON)\s*Z?\s*(\(.*\)|EMPTY)\s*$/is.exec(wkt) ?? []
  if (!type) throw new Error(`Not an outline: ${wkt.slice(0, 40)}`)
  const json = body
    .replace(/EMPTY/i, '[]')
    .replace(/[^(),]+/g, values => (values.trim() ? `[${values.trim().split(/\s+/).join(',')}]` : ''))
    .replace(/\(/g, '[')
    .replace(/\)/g, ']')
  const coordinates = JSON.parse(json) as never
  return { type: type.toUpperCase() === 'POLYGON' ? 'Polygon' : 'MultiPolygon', coordinates }
}
