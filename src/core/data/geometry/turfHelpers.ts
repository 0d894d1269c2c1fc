import { findFieldLabelPosition } from './centre.ts'
import { splitPolygon } from './cut.ts'
import { hectares } from './ellipsoid.ts'
import { convex } from './hull.ts'
import { type Place, mapConversions, type MapList, type MapPath } from './positions.ts'
import { isClockwise, isClockwiseLatLngLit } from './rings.ts'
import type { AnyGeometry } from './shapes.ts'

type MapPolygon = { getPaths(): MapList<MapPath> }
type MapPolyline = { getPath(): MapPath }

/** Decimals of a stored area: a square metre. */
const areaStoreDigits = 4

export const TurfHelpers = {
  /** Hectares, rounded as they are stored. */
  area(land: AnyGeometry, digits = areaStoreDigits): number {
    return Math.round(hectares(land) * 10 ** digits) / 10 ** digits
  },

  createPolygonFromPoints(points: readonly Place[], concavity?: number) {
    return convex({ type: 'MultiPoint', coordinates: points.map(({ lat, lng }) => [lng, lat]) }, { concavity })
  },

  splitPolygon,
  splitGmapPolygon(polygon: MapPolygon, polyline: MapPolyline) {
    return splitPolygon(
      mapConversions.multiLatLngToGeoJsonMultiPolygon(polygon.getPaths()),
      mapConversions.getGeoJsonFromPath(polyline.getPath()),
    )
  },

  isClockwise,
  isClockwiseLatLngLit,

  /** Its sign tells on which side of the line from `a` to `b` the point lies. */
  pointToLineSide(p: Place, a: Place, b: Place): number {
    return (b.lat - a.lat) * (p.lng - a.lng) - (p.lat - a.lat) * (b.lng - a.lng)
  },

  findFieldLabelPosition,
}
